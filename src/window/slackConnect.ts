import type { ChannelReplies } from '../bridge/contract.ts';
import type { MessageRouter } from '../bridge/router.ts';
import type { SlackValidation } from '../core/connectors/clients/slackAuthTest.ts';
import type { SecureKeyStore } from '../data/secureStore/keyStore.ts';
import { errorText } from '../shared/errors.ts';
import { createQueue } from '../shared/queue.ts';
import { CANCELLED, type CapturedSlackSession } from './slackSignIn.ts';

type SlackConnectReply = ChannelReplies['slack-connect'];

export interface SlackConnectDeps {
  /** Returns undefined if the key store couldn't be started. */
  getKeyStore(): Pick<SecureKeyStore, 'set'> | undefined;
  /** Gives up when the signal is aborted. */
  capture(signal: AbortSignal): Promise<CapturedSlackSession>;
  validate(xoxc: string, xoxd: string): Promise<SlackValidation>;
  clearCaptureSession(): Promise<void>;
}

/**
 * Connects the team chat through a sign-in in a separate window. Stores nothing once the signal is
 * aborted. Rejects only if the key store can't be written. The window's storage is always wiped.
 */
export async function connectSlackLocally(
  deps: SlackConnectDeps,
  signal: AbortSignal,
): Promise<SlackConnectReply> {
  try {
    return await connect(deps, signal);
  } finally {
    await deps.clearCaptureSession().catch(warnNotCleared);
  }
}

export function registerSlackConnectIpc(router: MessageRouter, deps: SlackConnectDeps): void {
  // All attempts share one partition, and the end of each signs the window out.
  const inTurn = createQueue();
  let latest = new AbortController();
  router.handle('slack-connect', () => {
    // Whoever requested the last one isn't waiting for it any more: the page was reloaded.
    latest.abort();
    const { signal } = (latest = new AbortController());
    return inTurn(() => connectSlackLocally(deps, signal));
  });
  router.handle('slack-connect:cancel', () => {
    latest.abort();
    return { ok: true };
  });
}

export function warnNotCleared(error: unknown): void {
  console.warn('[KELVO Desktop] Could not clear the Slack capture partition:', errorText(error));
}

async function connect(deps: SlackConnectDeps, signal: AbortSignal): Promise<SlackConnectReply> {
  const keyStore = deps.getKeyStore();
  if (!keyStore) return { ok: false, error: 'The secure key store is unavailable on this Mac' };
  let captured: CapturedSlackSession;
  try {
    captured = await deps.capture(signal);
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : 'Slack connection failed' };
  }
  const { xoxc, xoxd, teamId, teamUrl } = captured;
  const validation = await deps.validate(xoxc, xoxd);
  if (!validation.ok) return validation;
  if (signal.aborted) return { ok: false, error: CANCELLED };
  await keyStore.set('slack_session', JSON.stringify({ xoxc, xoxd }));
  return { ok: true, teamId: validation.teamId ?? teamId, teamName: validation.teamName, teamUrl };
}
