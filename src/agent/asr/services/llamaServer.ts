import { discreetFetch } from '../../../core/providers/discreetFetch.ts';
import { type FetchFn, httpRequest } from '../../../shared/http.ts';
import { asRecord, textField, type UnknownRecord } from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import { MissingTool } from './missingTool.ts';

/** The resident llama-server, without a path. */
export const DEFAULT_LOCAL_SERVER_URL = 'http://127.0.0.1:8080';

/**
 * The server may be busy with a run of the chat. One that needs longer for a window never catches up
 * with the meeting.
 */
const CALL_TIMEOUT_MS = 120_000;

/** One chat completion; the reply's JSON. `label` says in failures whose call it was. */
export async function postChat(
  serverUrl: string,
  body: unknown,
  label: string,
  fetchFn: FetchFn = fetch,
  timeoutMs = CALL_TIMEOUT_MS,
): Promise<unknown> {
  const reply = await httpRequest(discreetFetch(fetchFn), {
    url: `${serverUrl.replace(/\/+$/, '')}/v1/chat/completions`,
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

/** The answer's text. */
export function extractChatContent(response: unknown, label: string): string {
  const content = textField(firstChoice(response)['message'], 'content');
  if (content === undefined) throw new Error(`${label}: response had no string message content`);
  return content;
}

export function firstChoice(response: unknown): UnknownRecord {
  const { choices } = asRecord(response);
  return asRecord(Array.isArray(choices) ? choices[0] : undefined);
}
