import type { ProviderId } from '../../models/providerIds.ts';

/**
 * The engineer can see chats and briefings in progress, and each of their many requests may take a
 * while. Providers that aren't listed here use their normal limit for runs.
 */
export const CHAT_TIME_LIMIT_MS: Readonly<Partial<Record<ProviderId, number>>> = {
  openai: 600_000,
  anthropic: 600_000,
};
