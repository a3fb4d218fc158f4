import { cutText, escapePattern } from '../../shared/text.ts';

/** What is known of the engineer's internal names. */
export interface EgressPolicy {
  /** Keys of the issue tracker's projects; their tickets are never searched for in public. */
  readonly projectKeys?: readonly string[] | undefined;
  /** The tracker couldn't say which projects there are: whatever looks like a ticket counts as one. */
  readonly projectsUnknown?: boolean | undefined;
  readonly internalDomains?: readonly string[] | undefined;
}

type ScrubVerdict =
  | { readonly allowed: true; readonly query: string }
  | {
      readonly allowed: false;
      /** Written for the model, so that it can ask again as a public question. */
      readonly reason: string;
      readonly matched: string;
    };

const PRIVATE_ADDRESS =
  /\b(?:(?:10|127)\.\d{1,3}|192\.168|172\.(?:1[6-9]|2\d|3[01]))\.\d{1,3}\.\d{1,3}\b/;
const TICKET_LIKE = /\b[a-z][a-z\d_]*-\d+\b/i;
const INTERNAL_HOST = /\b[a-z\d][a-z\d-]*\.(?:internal|corp|local|lan|intranet)\b/i;

/** The service takes 400; a model that repeats itself without end would keep the rules busy for seconds. */
const MAX_QUERY_CHARS = 1_000;

/**
 * Whether a web query may leave the machine. Plain rules in code: no instruction to a model can talk
 * its way past them.
 */
export function scrubWebSearchQuery(
  query: string | undefined,
  policy: EgressPolicy = {},
): ScrubVerdict {
  const text = cutText((query ?? '').trim(), MAX_QUERY_CHARS);
  if (text === '') {
    return { allowed: false, reason: 'empty query — nothing to search', matched: '' };
  }
  const rules: [RegExp, string][] = [
    [
      PRIVATE_ADDRESS,
      'query contains a private/internal IP address — web search is public-only, remove it',
    ],
    [INTERNAL_HOST, 'query contains an internal hostname — web search is public-only, remove it'],
    ...literals(policy.projectKeys).map((key): [RegExp, string] => [
      new RegExp(`\\b${key}-\\d+\\b`, 'i'),
      'query contains an internal ticket reference — web search is public-only; rephrase without the ticket ID',
    ]),
    ...(policy.projectsUnknown
      ? [
          [
            TICKET_LIKE,
            'query may contain an internal ticket reference, which cannot be checked right now — leave it out, and write public ids with a blank ("CVE 2024-3094")',
          ] satisfies [RegExp, string],
        ]
      : []),
    ...literals(policy.internalDomains).map((domain): [RegExp, string] => [
      new RegExp(`\\b[\\w.+-]*${domain}\\b`, 'i'),
      'query contains an internal domain/email — web search is public-only, remove it',
    ]),
  ];
  const plain = inPlainCharacters(text);
  for (const [rule, reason] of rules) {
    const matched = rule.exec(plain)?.[0];
    if (matched !== undefined) return { allowed: false, reason, matched };
  }
  return { allowed: true, query: text };
}

/** Models write other dashes into a ticket's id, and invisible characters: search engines read them alike. */
function inPlainCharacters(text: string): string {
  return text
    .normalize('NFKC')
    .replace(/\p{Cf}/gu, '')
    .replace(/[\p{Pd}\u2212]/gu, '-');
}

/** The filled entries as patterns that match just these texts. */
function literals(texts: readonly string[] = []): string[] {
  return texts.map((text) => escapePattern(text.trim())).filter((text) => text !== '');
}
