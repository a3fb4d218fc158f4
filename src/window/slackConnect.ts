import type { ChannelReplies } from '../bridge/contract.ts';
import type { MessageRouter } from '../bridge/router.ts';
import type { SlackValidation } from '../core/connectors/clients/slackAuthTest.ts';
import type { SecureKeyStore } from '../data/secureStore/keyStore.ts';
import { errorText } from '../shared/errors.ts';
import type { CapturedSlackSession } from './slackSignIn.ts';

type SlackConnectReply = ChannelReplies['slack-connect'];

export interface SlackConnectDeps {
  /** Returns undefined if the key store couldn't be started. */
  getKeyStore(): Pick<SecureKeyStore, 'set'> | undefined;
  capture(): Promise<CapturedSlackSession>;
  validate(xoxc: string, xoxd: string): Promise<SlackValidation>;
  clearCaptureSession(): Promise<void>;
}

/**
 * Connects the team chat through a sign-in in a separate window. Rejects only if the key store can't be
 * written. The window's storage is always wiped.
 */
export async function connectSlackLocally(deps: SlackConnectDeps): Promise<SlackConnectReply> {
  try {
    return await connect(deps);
  } finally {
    await deps.clearCaptureSession().catch(warnNotCleared);
  }
}

export function registerSlackConnectIpc(router: MessageRouter, deps: SlackConnectDeps): void {
  // Two attempts would share one partition, and the first to finish would sign the other out.
  let running: Promise<SlackConnectReply> | undefined;
  router.handle('slack-connect', () => {
    running ??= connectSlackLocally(deps).finally(() => (running = undefined));
    return running;
  });
}

export function warnNotCleared(error: unknown): void {
  console.warn('[KELVO Desktop] Could not clear the Slack capture partition:', errorText(error));
}

async function connect(deps: SlackConnectDeps): Promise<SlackConnectReply> {
  const keyStore = deps.getKeyStore();
  if (!keyStore) return { ok: false, error: 'The secure key store is unavailable on this Mac' };
  let captured: CapturedSlackSession;
  try {
    captured = await deps.capture();
  } catch (error) {
    return { ok: false, error: error instanceof Error ? error.message : 'Slack connection failed' };
  }
  const { xoxc, xoxd, teamId, teamUrl } = captured;
  const validation = await deps.validate(xoxc, xoxd);
  if (!validation.ok) return validation;
  await keyStore.set('slack_session', JSON.stringify({ xoxc, xoxd }));
  return { ok: true, teamId: validation.teamId ?? teamId, teamName: validation.teamName, teamUrl };
}
