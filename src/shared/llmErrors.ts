import { failureText } from './failureText.ts';
import { isTransientNetworkError } from './transientNetworkError.ts';

/** What a failed model call amounts to. Reveals nothing about the message, the prompt or the key. */
export type LlmErrorCode =
  /** No credit or quota left, or another payment problem. */
  | 'CREDITS'
  /** The key was rejected. */
  | 'AUTH'
  | 'RATE_LIMIT'
  /** The provider doesn't know the model. */
  | 'MODEL'
  | 'OVERLOADED'
  /** One of our own deadlines passed. */
  | 'TIMEOUT'
  | 'ERROR';

/**
 * These can only be recognised from the response itself, never from words. Everywhere except on the
 * page they count as "ERROR".
 */
type ResponseClass =
  /**
   * A proxy, a firewall or a network's sign-in page answered instead of the provider, or the provider
   * doesn't serve this country.
   */
  | 'BLOCKED'
  /** The provider's servers failed. */
  | 'SERVER'
  /** The provider refuses what was sent for its content, and would do so again. */
  | 'REFUSED';

/** What a response reveals about a failure. */
export type KnownClass = LlmErrorCode | ResponseClass;

/** Why there is no answer, as reported to the page. */
export type FailureClass = KnownClass | 'NETWORK' | 'NO_KEY';

/** An error whose class comes from more than its words. */
export interface ClassedError extends Error {
  readonly errorClass?: KnownClass | undefined;
  /** How long the vendor wants the next attempt to wait. */
  readonly retryAfterMs?: number | undefined;
  /** The run had received answers before it failed. They are lost, and would cost the same again. */
  readonly hasCost?: true;
}

export function withClass(error: Error, errorClass: KnownClass | undefined): ClassedError {
  return errorClass ? Object.assign(error, { errorClass }) : error;
}

export const withCost = (error: Error): ClassedError =>
  Object.assign(error, { hasCost: true as const });

interface ErrorWords {
  /** Any one of these decides, compared with the message in lower case. */
  readonly words: readonly string[];
  readonly pattern?: RegExp;
  /** A line that contains a word of each group, in this order, also decides. */
  readonly inOrder?: readonly (readonly string[])[];
}

/** The first match counts. */
const CLASSES: Readonly<Record<Exclude<LlmErrorCode, 'ERROR'>, ErrorWords>> = {
  CREDITS: {
    words: ['credit balance', 'billing', 'payment'],
    inOrder: [['insufficient'], ['quota', 'credit']],
  },
  AUTH: {
    words: [
      'authentication',
      'invalid x-api-key',
      'invalid api key',
      'unauthorized',
      // The key has a character that can't be sent.
      'bytestring',
      'invalid header value',
      'another invalid character',
    ],
  },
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
 * Returns the class of anything that a model call threw. Every provider's normaliser sets it if the
 * HTTP status or the vendor's code determines it. Otherwise the keywords in the message decide.
 */
export function classifyLlmError(failure: unknown): LlmErrorCode {
  const known = knownClass(failure) ?? classByWords(failure);
  return known === 'BLOCKED' || known === 'SERVER' || known === 'REFUSED' ? 'ERROR' : known;
}

/**
 * Returns the class of a failure like `classifyLlmError`, but with a separate class for failed
 * connections.
 */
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

/**
 * Uses plain searches, because a regular expression with several gaps takes seconds on a long message.
 */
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
