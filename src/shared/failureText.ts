import type { ClassedError } from './llmErrors.ts';
import { maskSecrets } from './maskSecrets.ts';
import { cutText } from './text.ts';

/**
 * The failure's own words, to be searched for keywords. They may quote a key: what is logged, shown
 * or thrown on goes through `errorText` or `maskedError`.
 */
export function failureText(failure: unknown): string {
  try {
    return withoutWebPage(failure instanceof Error ? failure.message : String(failure));
  } catch {
    return '';
  }
}

/**
 * A proxy or a firewall answers with a page of its own, and clients take it into their message whole.
 * Its "unauthorized" or "billing" must not read as the provider's. Of a long one, a parser quotes only the
 * first characters.
 */
function withoutWebPage(text: string): string {
  return text.replace(/<(?:!doctype|html)\b[^]*/i, `(${WEB_PAGE_CAME})`);
}

export const WEB_PAGE_CAME =
  'a web page came instead of an answer: a VPN or proxy may be in the way';

const MAX_TOLD = 2000;

/** What of a text can be logged and shown: vendors answer with megabytes, and quote keys. */
export function tellable(text: string, known: readonly string[] = []): string {
  return cutText(maskSecrets(text, known), MAX_TOLD);
}

/**
 * The failure as an error that quotes no key, `known` ones included. An error without any comes back
 * as it is. Otherwise a plain one stands for it: its stack and its cause repeat the message. A
 * provider's normaliser goes first, since only message, cause and class are kept.
 */
export function maskedError(failure: unknown, known: readonly string[] = []): Error {
  const text = failureText(failure);
  const masked = tellable(text, known);
  if (!(failure instanceof Error)) return new Error(masked);
  const cause = failure.cause instanceof Error ? maskedError(failure.cause, known) : failure.cause;
  const isAsItWas = masked === failure.message && cause === failure.cause;
  if (isAsItWas) return failure;
  const { errorClass } = failure as ClassedError;
  return Object.assign(new Error(masked, { cause }), errorClass && { errorClass });
}
