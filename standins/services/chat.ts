/*
 * Answers the chat's web API from the sample threads and keeps no state between requests. A path
 * outside `/api/` gives undefined instead of a reply. Everything else gets status 200, even a
 * wrong token or an unknown method, so callers have to look at `ok` in the body. Search results
 * and thread replies are built by the same helper, so the `thread_ts` of a found message can be
 * sent back as `ts` to fetch its thread.
 */
import type { HttpReply, SeenRequest } from '../models/scriptedServer.ts';
import { hasWords } from './queries.ts';
import { SAMPLE_TOKENS } from './sampleKeys.ts';
import { type ChatMessage, type ChatThread, THREADS } from './threads.ts';

const ROOT = '/api/';

/** The team chat: message search, threads, and the owner of a token. */
export function answerChat({ path, query, headers }: SeenRequest): HttpReply | undefined {
  if (!path.startsWith(ROOT)) return undefined;
  if (headers.authorization !== `Bearer ${SAMPLE_TOKENS.slack}`) return failed('invalid_auth');
  switch (path.slice(ROOT.length)) {
    case 'auth.test':
      return succeeded({ team: 'Kelvo sample', team_id: 'T0SAMPLE', user: 'mira' });
    case 'search.messages': {
      const matches = search(query.get('query') ?? '').slice(0, Number(query.get('count') ?? 20));
      return succeeded({ messages: { total: matches.length, matches } });
    }
    case 'conversations.replies': {
      // Looks for the channel first, so that an unknown channel and an unknown thread give
      // different errors. Only the `ts` of a thread's first message finds it, not that of a reply.
      const inChannel = THREADS.filter(({ channel }) => channel.id === query.get('channel'));
      if (inChannel.length === 0) return failed('channel_not_found');
      const thread = inChannel.find(({ messages }) => idOf(messages[0]) === query.get('ts'));
      if (!thread) return failed('thread_not_found');
      return succeeded({ messages: thread.messages.map((message) => asSent(thread, message)) });
    }
    default:
      return failed('unknown_method');
  }
}

/** Accepts words, and modifiers for the channel and the author. Returns the newest message first. */
function search(query: string) {
  const terms = query.match(/\S+/g) ?? [];
  const modifier = (name: string) =>
    terms
      .find((term) => term.startsWith(name))
      ?.slice(name.length)
      .replace(/^[#@]/, '');
  const [channel, author] = [modifier('in:'), modifier('from:')?.toLowerCase()];
  // Leaves out unknown modifiers too: `has:link` is neither searched for nor used as a filter. A
  // term that ends with its colon, like `note:`, stays a word.
  const words = terms.filter((term) => !/^\w+:\S/.test(term)).join(' ');
  return THREADS.flatMap((thread) => thread.messages.map((message) => ({ thread, message })))
    .filter(({ thread }) => !channel || thread.channel.name === channel)
    .filter(({ message }) => !author || message.from.name.toLowerCase().startsWith(author))
    .filter(({ message }) => words === '' || hasWords(message.text, words))
    .toSorted((a, b) => b.message.at.getTime() - a.message.at.getTime())
    .map(({ thread, message }) => ({
      ...asSent(thread, message),
      username: message.from.name,
      channel: thread.channel,
      permalink: `https://kelvo-sample.slack.com/archives/${thread.channel.id}/p${idOf(message).replace('.', '')}`,
    }));
}

function asSent({ messages }: ChatThread, message: ChatMessage) {
  const { from, text } = message;
  const thread = { thread_ts: idOf(messages[0]), reply_count: messages.length - 1 };
  return { type: 'message', user: from.chatId, text, ts: idOf(message), ...thread };
}

/** The chat identifies a message by its second. */
function idOf({ at }: ChatMessage): string {
  // A message sent at 1700000000900 ms becomes `1700000000.000100`, and `p1700000000000100` in its
  // permalink. Two messages of a channel must therefore not share a second.
  return `${Math.floor(at.getTime() / 1000)}.000100`;
}

function succeeded(body: object): HttpReply {
  return { status: 200, body: { ok: true, ...body } };
}

function failed(error: string): HttpReply {
  return { status: 200, body: { ok: false, error } };
}
