import { maskSecrets } from '../../shared/maskSecrets.ts';
import { cutText, escapePattern } from '../../shared/text.ts';
import { isTicketPrefix } from '../../shared/ticketPrefix.ts';

/** What is known about the engineer's internal names. */
export interface EgressPolicy {
  /** Keys of the issue tracker's projects. Their tickets are never searched for in public. */
  readonly projectKeys?: readonly string[] | undefined;
  /** The tracker couldn't list its projects, so anything that looks like a ticket counts as one. */
  readonly projectsUnknown?: boolean | undefined;
  readonly internalDomains?: readonly string[] | undefined;
}

type ScrubVerdict =
  | { readonly allowed: true; readonly query: string }
  | {
      readonly allowed: false;
      /** Written for the model, so that it can try again with a public question. */
      readonly reason: string;
      readonly matched: string;
    };

const PRIVATE_ADDRESS =
  /\b(?:(?:10|127)\.\d{1,3}|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d{1,3}\.\d{1,3}\b/;
const INTERNAL_HOST = /\b[a-z\d][a-z\d-]{0,62}\.(?:internal|corp|local|lan|intranet)\b/i;

/**
 * The service accepts 400. A model that repeats itself endlessly would keep the rules busy for seconds.
 */
const MAX_QUERY_CHARS = 1_000;

/**
 * Decides whether a web query may leave the machine. These are plain rules in code, so no prompt can
 * talk its way past them.
 */
export function scrubWebSearchQuery(
  query: string | undefined,
  policy: EgressPolicy = {},
): ScrubVerdict {
  const text = cutText((query ?? '').trim(), MAX_QUERY_CHARS);
  if (text === '') {
    return { allowed: false, reason: 'empty query — nothing to search', matched: '' };
  }
  const plain = inPlainCharacters(text);
  const first = (rule: RegExp) => rule.exec(plain)?.[0];
  const found: [string | undefined, string][] = [
    [
      first(PRIVATE_ADDRESS),
      'query contains a private/internal IP address — web search is public-only, remove it',
    ],
    [
      first(INTERNAL_HOST),
      'query contains an internal hostname — web search is public-only, remove it',
    ],
    ...literals(policy.projectKeys).map((key): [string | undefined, string] => [
      first(new RegExp(`\\b${key}-\\d+\\b`, 'i')),
      'query contains an internal ticket reference — web search is public-only; rephrase without the ticket ID',
    ]),
    [
      policy.projectsUnknown ? possibleTicket(plain) : undefined,
      'query may contain an internal ticket reference, which cannot be checked right now — leave it out, and write public names with a blank ("Python 3")',
    ],
    ...literals(policy.internalDomains).map((domain): [string | undefined, string] => [
      first(new RegExp(`\\b[\\w.+-]*${domain}\\b`, 'i')),
      'query contains an internal domain/email — web search is public-only, remove it',
    ]),
  ];
  for (const [matched, reason] of found) {
    if (matched !== undefined) return { allowed: false, reason, matched };
  }
  // A model may search for a whole error message, with the key that it quotes.
  return { allowed: true, query: maskSecrets(text) };
}

/** Returns the first word that looks like a ticket's id and isn't known to be public, as "UTF-8" is. */
function possibleTicket(text: string): string | undefined {
  const ids = [...text.matchAll(/\b([a-z][a-z\d_]*)-\d+\b/gi)];
  return ids.find(([, prefix = '']) => isTicketPrefix(prefix))?.[0];
}

/**
 * Models sometimes write ticket ids with other dashes or invisible characters, and search engines treat
 * them alike.
 */
function inPlainCharacters(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replace(/[\p{Pd}\u2212]/gu, '-');
}

/** Returns the non-empty entries as patterns that match exactly these strings. */
function literals(texts: readonly string[] = []): string[] {
  return texts.map((text) => escapePattern(text.trim())).filter((text) => text !== '');
}
