import { maskSecrets } from './maskSecrets.ts';
import { cutText } from './text.ts';

/**
 * Returns the failure's own words, to search them for keywords. They may quote a key, so use
 * `errorText` or `maskedError` for anything that is logged, shown or thrown again.
 */
export function failureText(failure: unknown): string {
  try {
    return withoutWebPage(failure instanceof Error ? failure.message : String(failure));
  } catch {
    return '';
  }
}

/**
 * A proxy or a firewall answers with a web page, and clients put all of it into their message. Its
 * "unauthorized" or "billing" must not be taken for the provider's. If the page is long, a parser
 * quotes only its first characters.
 */
function withoutWebPage(text: string): string {
  return text.replace(/<(?:!doctype|html)\b[^]*/i, `(${WEB_PAGE_INSTEAD})`);
}

export const WEB_PAGE_INSTEAD = 'the answer was a web page: a VPN or proxy may be in the way';

const MAX_SHOWN = 2000;

/**
 * Returns the part of a message that can be logged and shown: vendors answer with megabytes, and quote
 * keys.
 */
export function safeToShow(text: string, known: readonly string[] = []): string {
  return cutText(maskSecrets(text, known), MAX_SHOWN);
}

/**
 * Returns the failure as an error that quotes no key, including those in `known`. An error without any
 * is returned unchanged. Otherwise it is replaced by a plain one, because its stack and its cause
 * repeat the message. Call a provider's normaliser first, since only the message, the cause and the
 * class are kept.
 */
export function maskedError(failure: unknown, known: readonly string[] = []): Error {
  const text = failureText(failure);
  const masked = safeToShow(text, known);
  if (!(failure instanceof Error)) return new Error(masked);
  const cause = failure.cause instanceof Error ? maskedError(failure.cause, known) : failure.cause;
  const isUnchanged = masked === failure.message && cause === failure.cause;
  if (isUnchanged) return failure;
  const { errorClass } = failure as { readonly errorClass?: unknown };
  return Object.assign(new Error(masked, { cause }), errorClass && { errorClass });
}
