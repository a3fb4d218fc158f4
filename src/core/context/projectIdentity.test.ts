/*
 * These tests cover the path from raw text to a project identity: finding ticket keys, choosing
 * the current board from dated texts, and reading a line that the engineer wrote instead. All ages
 * are counted back from one fixed moment, so the results don't depend on the day of the run.
 */
import { describe, expect, it } from 'vitest';

import {
  deriveProjectIdentity,
  extractTicketKeys,
  type IdentityEvidenceDoc,
  parseIdentityOverride,
} from './projectIdentity.ts';

const NOW = Date.parse('2026-08-10T00:00:00Z');
const daysAgo = (days: number) => new Date(NOW - days * 86_400_000).toISOString();

/** Each text has its own source, unless one is given. */
const docs = (...given: [text: string, days: number, sourceId?: string][]): IdentityEvidenceDoc[] =>
  given.map(([text, days, sourceId], n) => ({
    text,
    date: daysAgo(days),
    sourceId: sourceId ?? `source-${n}`,
  }));

it('finds ticket keys, and nothing that only looks like one', () => {
  // In the first line, the rejected keys break the pattern: a letter or digit too many, a single
  // letter, lower case, an underscore, or a word character right next to the key. Those in the
  // second line fit the pattern and are dropped by the prefix check.
  const text = `(QPX-12), QPX-012 and AB-123456; xQPX-1 QPX-1a QPX_12 qpx-3 AB-1234567 ABCDEFGHIJK-1 A-1
    SHA-1 SHA-256 UTF-8 UTF-16`;
  expect(extractTicketKeys(text)).toEqual([
    { prefix: 'QPX', number: 12 },
    { prefix: 'QPX', number: 12 },
    { prefix: 'AB', number: 123456 },
  ]);
});

describe('the project identity', () => {
  const dominantOf = (...given: Parameters<typeof docs>) =>
    deriveProjectIdentity({ docs: docs(...given), now: NOW })?.dominant;

  it('counts tickets, and each meeting only once', () => {
    // QPX-7 and QPX-07 are the same number, so the tickets are 7, 8 and 9. The two texts of
    // meeting m are one source, and the text without a given source is the second.
    const identity = deriveProjectIdentity({
      docs: docs(['QPX-7 QPX-07 QPX-8', 1, 'm'], ['QPX-9', 3, 'm'], ['QPX-9', 5]),
      now: NOW,
    });
    expect(identity).toEqual({
      origin: 'derived',
      dominant: { prefix: 'QPX', tickets: 3, sources: 2, lastSeen: '2026-08-09' },
      historical: [],
    });
  });

  it('needs two tickets that were mentioned within ninety days', () => {
    expect(dominantOf(['QPX-1 QPX-1', 1], ['QPX-01', 2])).toBeUndefined();
    expect(dominantOf(['QPX-1 QPX-2', 91])).toBeUndefined();
    // The limit is inclusive. NOW is midnight UTC, so the bare day of 90 days ago parses to
    // exactly the oldest moment allowed.
    expect(dominantOf(['QPX-1 QPX-2', 90])).toMatchObject({ prefix: 'QPX' });
    // An empty date parses to NaN, which fails the comparison, so the board never counts as
    // current.
    const undated = [{ text: 'QPX-1 QPX-2', date: '', sourceId: 's' }];
    expect(deriveProjectIdentity({ docs: undated, now: NOW })).toBeNull();
  });

  // Each row ties on the criteria of the rows before it, so it shows the next one deciding. In the
  // last row everything is equal, and the stable sort keeps the order of first mention.
  it.each([
    [
      'more tickets',
      [
        ['AB-1 AB-2', 1],
        ['CD-1 CD-2 CD-3', 9],
      ],
      'CD',
    ],
    [
      'more sources',
      [
        ['AB-1 AB-2', 1],
        ['CD-1 CD-2', 8],
        ['CD-1', 9],
      ],
      'CD',
    ],
    [
      'the later day',
      [
        ['AB-1 AB-2', 3],
        ['CD-1 CD-2', 2],
      ],
      'CD',
    ],
    ['the first mention', [['AB-1 AB-2 CD-1 CD-2', 1]], 'AB'],
  ] as [string, Parameters<typeof docs>, string][])(
    'picks the current board by %s',
    (_by, given, prefix) => {
      expect(dominantOf(...given)).toMatchObject({ prefix });
    },
  );

  it('lists the last three boards that have gone quiet, but no second current one', () => {
    // The boards were last seen 400, 350, 300 and 250 days ago, so VA is the oldest and falls out
    // at the limit of three. CD is recent but has fewer tickets than AB, so it appears nowhere.
    const old = ['VA', 'VB', 'VC', 'VD'].map((prefix, n): [string, number] => [
      `${prefix}-1 ${prefix}-2`,
      400 - n * 50,
    ]);
    const given = docs(['AB-1 AB-2 AB-3 CD-1 CD-2', 1], ...old);
    const identity = deriveProjectIdentity({ docs: given, now: NOW });
    expect(identity?.historical.map(({ prefix }) => prefix)).toEqual(['VD', 'VC', 'VB']);
  });
});

// A hyphen also separates the prefix from the name, so QPX-17 gives a board named 17. A line that
// doesn't fit the pattern still yields an identity, with the text but no board.
it.each([
  ['  QPX ', 'QPX', undefined],
  ['QPX — Storefront', 'QPX', 'Storefront'],
  ['Q2X: Storefront ', 'Q2X', 'Storefront'],
  ['QPX-17', 'QPX', '17'],
  ['qpx', undefined, undefined],
  ['We are on the storefront board', undefined, undefined],
])('reads the line %j as the engineer wrote it', (line, prefix, boardName) => {
  const identity = parseIdentityOverride(line);
  expect(identity).toMatchObject({ origin: 'override', overrideText: line.trim(), historical: [] });
  expect(identity?.dominant?.prefix).toBe(prefix);
  expect(identity?.boardName).toBe(boardName);
  expect(parseIdentityOverride('  ')).toBeNull();
});
