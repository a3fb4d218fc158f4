import type { ProviderId } from '../../models/providerIds.ts';

/**
 * The engineer sees a chat at work, and its dozen requests may each take their time. Where there is no
 * limit here, the one of every run on that provider holds.
 */
export const CHAT_TIME_LIMIT_MS: Readonly<Partial<Record<ProviderId, number>>> = {
  openai: 600_000,
  anthropic: 600_000,
};
