import { discreetFetch } from '../../../core/providers/discreetFetch.ts';
import { type FetchFn, httpRequest } from '../../../shared/http.ts';
import { asRecord, textField, type UnknownRecord } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import { MissingTool } from './missingTool.ts';

/** The llama-server that keeps running, without a path. */
export const DEFAULT_LOCAL_SERVER_URL = 'http://127.0.0.1:8080';

/**
 * The server may be busy with a chat. If it needs longer than this for a window, it will never catch up
 * with the meeting.
 */
const CALL_TIMEOUT_MS = 120_000;

/**
 * Requests one chat completion and returns the reply's JSON. Error messages use `label` to say whose
 * call it was.
 */
export async function postChat(
  serverUrl: string,
  body: unknown,
  label: string,
  fetchFn: FetchFn = fetch,
  timeoutMs = CALL_TIMEOUT_MS,
): Promise<unknown> {
  const reply = await httpRequest(discreetFetch(fetchFn), {
    url: `${serverUrl.replace(/(?<!\/)\/+$/, '')}/v1/chat/completions`,
    method: 'POST',
    json: body,
    timeoutMs,
  });
  if ('reason' in reply) {
    const why = `${label}: ${reply.reason}: ${reply.error}`;
    if (reply.reason !== 'network') throw new Error(why);
    throw new MissingTool(`${why}; is the server of KELVO_LLAMA_SERVER_URL running?`);
  }
  if (!reply.ok) throw new Error(`${label} ${reply.status}: ${cutText(reply.text, 300)}`);
  return reply.json;
}

/** Returns the text of the answer. */
export function extractChatContent(response: unknown, label: string): string {
  const content = textField(firstChoice(response)['message'], 'content');
  if (content === undefined) throw new Error(`${label}: response had no string message content`);
  return content;
}

export function firstChoice(response: unknown): UnknownRecord {
  const { choices } = asRecord(response);
  return asRecord(Array.isArray(choices) ? choices[0] : undefined);
}
