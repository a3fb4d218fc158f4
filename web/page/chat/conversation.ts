import type { UserId } from '../../../src/shared/ids.ts';
import { parseJson, recordsOf, textField, textsOf } from '../../../src/shared/input.ts';

/** One question and its result. */
export interface Exchange {
  readonly question: string;
  /** Short names of the tools that were called for it, without duplicates. */
  readonly lookups: string[];
  answer?: string;
  /** Why there is no answer. */
  failure?: string;
  /** Whether this can be fixed in the settings. */
  isInSettings?: boolean;
}

/**
 * How much of a conversation a question is sent with. Each of the model's turns reads and pays for all of
 * it, and a conversation that nobody ends would at some point be too long for the model.
 */
const SENT_CHARS = 60_000;

/** How much is stored. Everything on this page shares 5 million characters. */
const STORED_CHARS = 1_000_000;

/** The program remembers no conversation, so this page keeps the current one and sends its end. */
export interface Conversation {
  readonly exchanges: Exchange[];
  save(): void;
  clear(): void;
}

export function openConversation(userId: UserId): Conversation {
  const key = `kelvo.chat.${userId}`;
  const exchanges = recordsOf(parseJson(localStorage.getItem(key) ?? '')).map(
    (stored): Exchange => {
      const answer = textField(stored, 'answer');
      const { failure = 'This page was closed before the answer arrived.' } = stored;
      return {
        question: textField(stored, 'question') ?? '',
        lookups: textsOf(stored['lookups']),
        ...(answer === undefined ? { failure: String(failure) } : { answer }),
        isInSettings: stored['isInSettings'] === true,
      };
    },
  );
  return {
    exchanges,
    save() {
      try {
        localStorage.setItem(key, JSON.stringify(newest(exchanges, STORED_CHARS)));
      } catch {
        // The storage is full, so the conversation lasts only as long as this page.
      }
    },
    clear() {
      exchanges.length = 0;
      localStorage.removeItem(key);
    },
  };
}

/** Returns what to send to the program: the latest answered exchanges, followed by the last question. */
export function messagesOf(
  exchanges: readonly Exchange[],
): { role: 'user' | 'assistant'; text: string }[] {
  const last = exchanges.at(-1);
  const sent = exchanges.filter((each) => each.answer !== undefined || each === last);
  return newest(sent, SENT_CHARS).flatMap(({ question, answer }) => {
    const asked = { role: 'user' as const, text: question };
    return answer === undefined ? [asked] : [asked, { role: 'assistant' as const, text: answer }];
  });
}

/** Returns the last exchanges that fit, and always the very last one. */
function newest(exchanges: readonly Exchange[], maxChars: number): readonly Exchange[] {
  let chars = 0;
  const firstKept = exchanges.findLastIndex(({ question, answer = '' }) => {
    chars += question.length + answer.length;
    return chars > maxChars;
  });
  return exchanges.slice(Math.min(firstKept + 1, exchanges.length - 1));
}
