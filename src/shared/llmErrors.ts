import { failureText } from './failureText.ts';
import { isTransientNetworkError } from './transientRetry.ts';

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

/** Known only from the response itself, never from words. Everywhere but on the page they are "ERROR". */
type ResponseClass =
  /** A proxy, a firewall or a network's sign-in page answered in the provider's place. */
  | 'WEB_PAGE'
  /** The provider's servers failed. */
  | 'SERVER';

/** What a response tells of a failure. */
export type KnownClass = LlmErrorCode | ResponseClass;

/** Why there is no answer, as the page is told it. */
export type FailureClass = KnownClass | 'NETWORK' | 'NO_KEY';

/** An error that knows its class from more than its words. */
export interface ClassedError extends Error {
  readonly errorClass?: KnownClass | undefined;
}

export function withClass(error: Error, errorClass: KnownClass | undefined): ClassedError {
  return errorClass ? Object.assign(error, { errorClass }) : error;
}

interface ErrorWords {
  /** Any of these decides, on the message in lower case. */
  readonly words: readonly string[];
  readonly pattern?: RegExp;
  /** So does one line with a word of each group, in this order. */
  readonly inOrder?: readonly (readonly string[])[];
}

/** The first that fits holds. */
const CLASSES: Readonly<Record<Exclude<LlmErrorCode, 'ERROR'>, ErrorWords>> = {
  CREDITS: {
    words: ['credit balance', 'billing', 'payment'],
    inOrder: [['insufficient'], ['quota', 'credit']],
  },
  AUTH: { words: ['authentication', 'invalid x-api-key', 'invalid api key', 'unauthorized'] },
  RATE_LIMIT: { words: ['too many requests'], pattern: /\b429\b|rate.?limit/ },
  MODEL: {
    words: ['not_found', 'unknown model'],
    pattern: /\b404\b/,
    inOrder: [['model'], ['not'], ['found', 'exist']],
  },
  OVERLOADED: { words: ['overloaded'], pattern: /\b529\b/ },
  TIMEOUT: { words: ['hard deadline', 'timed out after'], pattern: /\baborted\b/ },
};
const CODES = Object.keys(CLASSES) as (keyof typeof CLASSES)[];

/**
 * The class of whatever a model call threw. Every provider's normaliser says it where the HTTP status
 * or the vendor's code tells it. Otherwise the keywords of the message decide.
 */
export function classifyLlmError(failure: unknown): LlmErrorCode {
  const known = knownClass(failure) ?? classByWords(failure);
  return known === 'WEB_PAGE' || known === 'SERVER' ? 'ERROR' : known;
}

/** The same, with a class of its own for a connection that failed. */
export function failureClassOf(failure: unknown): Exclude<FailureClass, 'NO_KEY'> {
  const known = knownClass(failure);
  if (known) return known;
  const code = classByWords(failure);
  return code === 'ERROR' && isTransientNetworkError(failure) ? 'NETWORK' : code;
}

function knownClass(failure: unknown): KnownClass | undefined {
  return failure instanceof Error ? (failure as ClassedError).errorClass : undefined;
}

function classByWords(failure: unknown): LlmErrorCode {
  const message = failureText(failure).toLowerCase();
  const fits = ({ words, pattern, inOrder }: ErrorWords): boolean =>
    words.some((word) => message.includes(word)) ||
    pattern?.test(message) === true ||
    (inOrder !== undefined && hasLineWith(message, inOrder));
  return CODES.find((code) => fits(CLASSES[code])) ?? 'ERROR';
}

/** Plain searches: a pattern with several gaps takes seconds on a long message. */
function hasLineWith(message: string, groups: readonly (readonly string[])[]): boolean {
  return message.split(/[\n\r\u2028\u2029]/).some((line) => {
    let end = 0;
    for (const words of groups) {
      const ends = words
        .map((word) => [line.indexOf(word, end), word.length] as const)
        .flatMap(([at, length]) => (at < 0 ? [] : at + length));
      if (ends.length === 0) return false;
      end = Math.min(...ends);
    }
    return true;
  });
}
