import {
  asRecord,
  isRecord,
  recordsOf,
  textField,
  type UnknownRecord,
} from '../../../shared/input.ts';
import { cutText } from '../../../shared/text.ts';
import type { HttpFetch } from './http.ts';

/** The web client's own session, or the token of an installed app. */
export type SlackAuth =
  | { readonly mode: 'session'; readonly xoxc: string; readonly xoxd: string }
  | { readonly mode: 'oauth'; readonly token: string };

/** One search result. Fields without a type here are passed on as the service sent them. */
interface SlackMessageHit {
  readonly ts: unknown;
  readonly text: unknown;
  readonly user: unknown;
  readonly channel: UnknownRecord;
  readonly permalink: unknown;
}

/** Reads an engineer's team chat. It never writes, and stores nothing between calls. */
export interface SlackService {
  searchMessages(
    auth: SlackAuth,
    query: string,
    count: number,
  ): Promise<readonly SlackMessageHit[]>;
  /** Returns the thread's messages as the service sends them. */
  readThread(auth: SlackAuth, channel: string, ts: string): Promise<readonly UnknownRecord[]>;
}

const ERROR_BODY_CHARS = 200;

export function createSlackService(fetchImpl: HttpFetch): SlackService {
  const call = async (
    auth: SlackAuth,
    method: string,
    parameters: Readonly<Record<string, string>>,
  ): Promise<UnknownRecord> => {
    const query = new URLSearchParams(parameters);
    const response = await fetchImpl(`https://slack.com/api/${method}?${query}`, {
      headers: slackHeaders(auth),
    });
    if (!response.ok) {
      const body = cutText(await response.text().catch(() => ''), ERROR_BODY_CHARS);
      throw new Error(`Slack ${method} HTTP ${response.status}: ${body}`);
    }
    const answer = asRecord(await response.json());
    if (answer['ok'] !== true) {
      throw new Error(`Slack ${method}: ${textField(answer, 'error') ?? 'ok=false'}`);
    }
    return answer;
  };

  return {
    async searchMessages(auth, query, count) {
      const { messages } = await call(auth, 'search.messages', { query, count: String(count) });
      return recordsOf(asRecord(messages)['matches']).map((match) => ({
        ts: match['ts'],
        text: match['text'],
        user: match['user'],
        channel: isRecord(match['channel']) ? match['channel'] : { id: 'unknown' },
        permalink: match['permalink'],
      }));
    },

    async readThread(auth, channel, ts) {
      const { messages } = await call(auth, 'conversations.replies', { channel, ts });
      return recordsOf(messages);
    },
  };
}

export function slackHeaders(auth: SlackAuth): Readonly<Record<string, string>> {
  if (auth.mode === 'oauth') return { Authorization: `Bearer ${auth.token}` };
  return { Authorization: `Bearer ${auth.xoxc}`, Cookie: `d=${auth.xoxd}` };
}
