import type {
  CodingAgentEvent,
  PhoneEventType,
} from '../../../src/agent/codingAgent/record/relayContract.ts';
import type { MobileBundleV1 } from '../../../src/agent/mobile/relay/bundle.ts';
import type { MobileQuestionV1 } from '../../../src/agent/mobile/relay/protocol.ts';
import type { ShownQuestion } from '../../../standins/backEnd/phone/phoneSide.ts';

const TOKEN_KEY = 'kelvo.phone';
const CODE_KEY = 'kelvo.phone.code';

/** The back end no longer knows this phone. */
export class NotPaired extends Error {}

/** Kelvo has started again since, and will never answer this address. */
export class OldAddress extends Error {}

const tokenNow = (): string | null => localStorage.getItem(TOKEN_KEY);

export const isPaired = (): boolean => tokenNow() !== null;

/** A link may be opened twice, but its code works only once. */
export const isPairedBy = (pairingCode: string): boolean =>
  isPaired() && localStorage.getItem(CODE_KEY) === pairingCode;

/** Replaces an earlier pairing. Rejects with a reason for the user of the phone. */
export async function pair(pairingCode: string): Promise<void> {
  const { token } = (await send('POST', 'pair', { pairingCode })) as { token: string };
  localStorage.setItem(CODE_KEY, pairingCode);
  localStorage.setItem(TOKEN_KEY, token);
}

/** Also works without a connection, because the back end may no longer know this phone. */
export async function unpair(): Promise<void> {
  const notified = send('POST', 'unpair').catch(() => undefined);
  localStorage.removeItem(TOKEN_KEY);
  await notified;
}

/** Calls back when another page in this browser pairs it or ends the pairing. */
export function onPairingChanged(listener: () => void): void {
  addEventListener('storage', ({ key }) => {
    if (key === TOKEN_KEY) listener();
  });
}

/** The newest day, and whose it is. */
export interface PhoneDay {
  readonly name: string;
  readonly bundle: MobileBundleV1 | null;
}

export async function readDay(): Promise<PhoneDay> {
  return (await send('GET', 'bundle')) as PhoneDay;
}

export async function readQuestions(): Promise<ShownQuestion[]> {
  return ((await send('GET', 'questions')) as { questions: ShownQuestion[] }).questions;
}

export async function ask(question: MobileQuestionV1): Promise<void> {
  await send('POST', 'questions', question);
}

export async function readCoding(): Promise<CodingAgentEvent[]> {
  return ((await send('GET', 'coding')) as { events: CodingAgentEvent[] }).events;
}

/** Writes a row of the phone's own. */
export async function postCodingEvent(
  sessionRef: string,
  type: PhoneEventType,
  data: object,
): Promise<void> {
  await send('POST', 'coding', { sessionRef, type, data });
}

/** Answers a row that the desktop wrote. */
export async function respondToCoding(id: string, response: object): Promise<void> {
  await send('POST', 'coding/respond', { id, response });
}

async function send(method: string, route: string, body?: unknown): Promise<unknown> {
  const token = tokenNow();
  const reply = await fetch(`api/phone/${route}`, {
    method,
    headers: { authorization: `Bearer ${token ?? ''}` },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  }).catch(() => undefined);
  // Until somebody has signed in to a guest network, it answers everything with its own page.
  const json = (await reply?.json().catch(() => undefined)) as { error?: string } | undefined;
  if (!reply || !json) throw new Error('No connection. Try again in a moment.');
  // A late answer about an earlier pairing says nothing about the current one.
  if (reply.status === 401 && token === tokenNow()) {
    throw new NotPaired('This phone needs to be paired again.');
  }
  if (reply.status === 403) throw new OldAddress(json.error);
  if (!reply.ok) throw new Error(json.error ?? 'That didn’t work. Try again in a moment.');
  return json;
}
