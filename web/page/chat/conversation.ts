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

/** The program remembers no conversation, so this page keeps the current one and sends all of it. */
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
        localStorage.setItem(key, JSON.stringify(exchanges));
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

/** Returns what to send to the program: everything that was answered, followed by the last question. */
export function messagesOf(
  exchanges: readonly Exchange[],
): { role: 'user' | 'assistant'; text: string }[] {
  return exchanges.flatMap(({ question, answer }, index) => {
    const asked = { role: 'user' as const, text: question };
    if (answer !== undefined) return [asked, { role: 'assistant' as const, text: answer }];
    return index === exchanges.length - 1 ? [asked] : [];
  });
}
