import { isRecord, type UnknownRecord } from '../../src/shared/input.ts';
import { note } from '../../src/ui/messages.ts';
import type { Account } from '../../standins/backEnd/accounts.ts';
import type { StandinsInfo } from '../server.ts';

/** Returns what replaces real services around the program. */
export async function standinsInfo(): Promise<StandinsInfo> {
  const reply = await fetch('api/standins');
  return (await reply.json()) as StandinsInfo;
}

export async function printInTerminal(text: string): Promise<void> {
  await fetch('api/standins/transcript', { method: 'POST', body: text });
}

/** Opens a browser with Kelvo's extension and a business tool for questions. */
export async function openSampleBrowser(): Promise<void> {
  const reply = await fetch('api/standins/browser', { method: 'POST' });
  if (!reply.ok) throw new Error('The sample browser could not be opened.');
}

/** Returns a new one-time code for pairing the engineer's phone. */
export async function newPairingCode(account: Account): Promise<string> {
  const { pairingCode } = await ask(account, 'pairing-code', {});
  return pairingCode as string;
}

const CODE_LIFETIME_MS = 10 * 60_000;
const CHECK_MS = 2000;

/** Resolves with true once a phone was paired with the new code, or with false once it has expired. */
export async function waitForPairing(account: Account, pairingCode: string): Promise<boolean> {
  const expiresAt = Date.now() + CODE_LIFETIME_MS;
  while (Date.now() < expiresAt) {
    await new Promise((resolve) => setTimeout(resolve, CHECK_MS));
    // Without an answer, the next attempt may succeed.
    const state = await ask(account, 'used-code', { pairingCode }).catch(note);
    if (state?.['isUsed'] === true) return true;
  }
  return false;
}

/** Returns whether people other than the engineer may read questions to Kelvo. */
export async function getQuestionConsent(account: Account): Promise<boolean> {
  return (await ask(account, 'question-consent'))['optedIn'] === true;
}

export async function setQuestionConsent(account: Account, optedIn: boolean): Promise<void> {
  await ask(account, 'question-consent', { optedIn });
}

/** Returns the web app's answer to its own page. */
async function ask(account: Account, what: string, content?: object): Promise<UnknownRecord> {
  const reply = await fetch(`api/web/${what}`, {
    method: content ? 'POST' : 'GET',
    headers: { authorization: `Bearer ${account.token}` },
    ...(content ? { body: JSON.stringify(content) } : {}),
  }).catch(() => undefined);
  // Until somebody has signed in to a guest network, it answers everything with its own page.
  const answer: unknown = reply?.ok ? await reply.json().catch(() => undefined) : undefined;
  if (!isRecord(answer)) throw new Error('The web app didn’t answer. Try again in a moment.');
  return answer;
}
