/** The providers that can serve a model run, in the order in which people see them. */
export const PROVIDER_IDS = ['anthropic', 'openai', 'google', 'local'] as const;

export type ProviderId = (typeof PROVIDER_IDS)[number];

export function isProviderId(value: unknown): value is ProviderId {
  return PROVIDER_IDS.some((id) => id === value);
}

/** Maps each slot of the key store to the provider whose key it holds. */
const PROVIDER_OF_KEY_SLOT: ReadonlyMap<string, ProviderId> = new Map([
  ['claude', 'anthropic'],
  ['openai', 'openai'],
  ['google', 'google'],
]);

/** Returns the provider whose key is in the slot, or undefined for the slots of work tools. */
export function providerForKeyService(service: string): ProviderId | undefined {
  return PROVIDER_OF_KEY_SLOT.get(service);
}

/** Returns the slot for the provider's key, or undefined for the local provider, which needs none. */
export function keyServiceForProvider(provider: ProviderId): string | undefined {
  for (const [service, owner] of PROVIDER_OF_KEY_SLOT) if (owner === provider) return service;
  return undefined;
}
