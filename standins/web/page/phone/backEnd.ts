/*
 * Sends the phone page's requests to the back end under `/api/phone/`. They share one state, the
 * token in `localStorage`: `pair` stores it, `send` reads it anew for each request, and `unpair`
 * removes it. Failures reach the caller as rejections, and a 401 has its own class, so that a page
 * can tell a lost pairing from trouble that may pass.
 */
import type {
  CodingAgentEvent,
  PHONE_EVENT_TYPES,
} from '../../../../src/agent/codingAgent/relayContract.ts';
import type { MobileBundleV1 } from '../../../../src/agent/mobile/relay/bundle.ts';
import type { MobileQuestionV1 } from '../../../../src/agent/mobile/relay/protocol.ts';
import type { ShownQuestion } from '../../phone/phoneSide.ts';

const TOKEN_KEY = 'kelvo.phone';

/** The back end no longer knows this phone. */
export class NotPaired extends Error {}

/**
 * Looks only at the stored token and asks nobody. A 401 doesn't remove the token, so this stays
 * true after `NotPaired` until `unpair` has run.
 */
export const isPaired = (): boolean => localStorage.getItem(TOKEN_KEY) !== null;

/** Rejects with the reason, for whoever holds the phone. */
export async function pair(pairingCode: string): Promise<void> {
  const { token } = (await send('POST', 'pair', { pairingCode })) as { token: string };
  // Stored only once the back end has accepted the code; a failed attempt leaves an earlier token
  // in place.
  localStorage.setItem(TOKEN_KEY, token);
}

/** Also without a connection: the back end may know this phone no more. */
export async function unpair(): Promise<void> {
  // Has to come before the removal, since `send` takes the token from storage to say which phone
  // is meant.
  await send('POST', 'unpair').catch(() => undefined);
  localStorage.removeItem(TOKEN_KEY);
}

export async function readBundle(): Promise<MobileBundleV1 | null> {
  return ((await send('GET', 'bundle')) as { bundle: MobileBundleV1 | null }).bundle;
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
export async function tellCoding(
  sessionRef: string,
  type: (typeof PHONE_EVENT_TYPES)[number],
  data: object,
): Promise<void> {
  await send('POST', 'coding', { sessionRef, type, data });
}

/** Answers on a row that the desktop wrote. */
export async function respondToCoding(id: string, response: object): Promise<void> {
  await send('POST', 'coding/respond', { id, response });
}

async function send(method: string, route: string, body?: unknown): Promise<unknown> {
  const reply = await fetch(`/api/phone/${route}`, {
    method,
    headers: { authorization: `Bearer ${localStorage.getItem(TOKEN_KEY) ?? ''}` },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  }).catch(() => undefined);
  // `fetch` rejects when no reply came at all; an error status still arrives as a reply and is
  // handled below.
  if (!reply) throw new Error('No connection. Try again in a moment.');
  // Checked before the body is read, so a 401 needs no JSON. Other replies must carry it, even
  // when the caller ignores the result.
  if (reply.status === 401) throw new NotPaired('This phone has to be paired again.');
  const json = (await reply.json()) as { error?: string };
  if (!reply.ok) throw new Error(json.error ?? 'That didn\u2019t work. Try again in a moment.');
  return json;
}
