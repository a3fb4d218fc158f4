/** The providers that can serve a model run, in the order in which they are listed to people. */
export const PROVIDER_IDS = ['anthropic', 'openai', 'google', 'local'] as const;

export type ProviderId = (typeof PROVIDER_IDS)[number];

export function isProviderId(value: unknown): value is ProviderId {
  return PROVIDER_IDS.some((id) => id === value);
}

/** Slot of the key store to the provider whose key it holds. */
const PROVIDER_OF_KEY_SLOT: ReadonlyMap<string, ProviderId> = new Map([
  ['claude', 'anthropic'],
  ['openai', 'openai'],
  ['google', 'google'],
]);

/** The provider whose key the slot holds, or none for the slots of work tools. */
export function providerForKeyService(service: string): ProviderId | undefined {
  return PROVIDER_OF_KEY_SLOT.get(service);
}

/** The slot that holds the provider's key; the local provider needs none. */
export function keyServiceForProvider(provider: ProviderId): string | undefined {
  for (const [service, owner] of PROVIDER_OF_KEY_SLOT) if (owner === provider) return service;
  return undefined;
}
