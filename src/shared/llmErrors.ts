import { failureText } from './failureText.ts';

/** What a failed model call comes down to. Says nothing of the message, the prompt or the key. */
export type LlmErrorCode =
  /** Out of credit or quota, or a matter of payment. */
  | 'CREDITS'
  /** The key was refused. */
  | 'AUTH'
  | 'RATE_LIMIT'
  /** The provider doesn't know the model. */
  | 'MODEL'
  | 'OVERLOADED'
  /** A deadline of our own fired. */
  | 'TIMEOUT'
  | 'ERROR';

/** Tried in order, on the message in lower case. */
const CLASSES: readonly (readonly [LlmErrorCode, (message: string) => boolean])[] = [
  [
    'CREDITS',
    (message) =>
      /credit balance|billing|payment/.test(message) ||
      hasLineWith(message, 'insufficient', ['quota', 'credit']),
  ],
  [
    'AUTH',
    (message) => /authentication|invalid x-api-key|invalid api key|unauthorized/.test(message),
  ],
  ['RATE_LIMIT', (message) => /\b429\b|rate.?limit|too many requests/.test(message)],
  [
    'MODEL',
    (message) =>
      /\b404\b|not_found|unknown model/.test(message) ||
      hasLineWith(message, 'model', ['not'], ['found', 'exist']),
  ],
  ['OVERLOADED', (message) => /\b529\b|overloaded/.test(message)],
  [
    'TIMEOUT',
    (message) => /hard deadline|timed out after|operation was aborted|\baborted\b/.test(message),
  ],
];

/**
 * The class of whatever a model call threw, by the keywords of its message. Every provider's
 * normaliser puts them there.
 */
export function classifyLlmError(failure: unknown): LlmErrorCode {
  const message = failureText(failure).toLowerCase();
  return CLASSES.find(([, matches]) => matches(message))?.[0] ?? 'ERROR';
}

/**
 * Whether one line has the first word and after it, in order, one word of each further group.
 * Plain searches, since patterns with several gaps take seconds on a long message.
 */
function hasLineWith(message: string, first: string, ...then: readonly string[][]): boolean {
  if (!message.includes(first)) return false;
  return message.split(/[\n\r\u2028\u2029]/).some((line) => {
    let end = endOfFirst(line, [first], 0);
    for (const words of then) end = end < 0 ? end : endOfFirst(line, words, end);
    return end >= 0;
  });
}

/** Where the earliest of the words ends, or -1. */
function endOfFirst(line: string, words: readonly string[], from: number): number {
  const ends = words
    .map((word) => ({ at: line.indexOf(word, from), length: word.length }))
    .filter(({ at }) => at >= 0)
    .map(({ at, length }) => at + length);
  return ends.length === 0 ? -1 : Math.min(...ends);
}
