import type { Account } from '../accounts.ts';
import type { StandinsInfo } from '../server.ts';

/** What stands in for the real thing around the program. */
export async function standinsInfo(): Promise<StandinsInfo> {
  const reply = await fetch('/api/standins');
  return (await reply.json()) as StandinsInfo;
}

export async function tellTerminal(text: string): Promise<void> {
  await fetch('/api/standins/transcript', { method: 'POST', body: text });
}

/** A fresh one-time code under which the engineer's phone can be paired. */
export async function newPairingCode(account: Account): Promise<string> {
  const reply = await fetch('/api/web/pairing-code', {
    method: 'POST',
    headers: { authorization: `Bearer ${account.token}` },
  });
  if (!reply.ok) throw new Error('The web app gave no pairing code. Try again in a moment.');
  return ((await reply.json()) as { pairingCode: string }).pairingCode;
}
