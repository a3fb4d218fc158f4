/*
 * Checks the lines that renderProjectIdentityBlock gives for a derived board, for the engineer's
 * own line and for the case without a current board.
 */
import { expect, test } from 'vitest';

import { type ProjectIdentity, renderProjectIdentityBlock } from './projectIdentityBlock.ts';

const BOARD = { prefix: 'QPX', tickets: 12, sources: 5, lastSeen: '2026-08-10' };
const QUIET = { prefix: 'OLD', tickets: 4, sources: 2, lastSeen: '2025-11-02' };

// Both cases have a board with counts. With the origin override, only the engineer's text may
// appear, so the 12 tickets must not show up.
test.each<[string, ProjectIdentity, string[]]>([
  [
    'a derived board with its evidence and the quiet ones',
    { origin: 'derived', dominant: BOARD, historical: [QUIET], boardName: 'Storefront' },
    [
      'Current board: QPX (Storefront) — 12 distinct tickets across 5 of their recent meetings, most recently 2026-08-10.',
      'Ticket prefixes from their older meetings, quiet since: OLD (last seen 2025-11-02).',
    ],
  ],
  [
    "the engineer's own line, without counts",
    { origin: 'override', dominant: BOARD, historical: [], overrideText: 'QPX: Storefront' },
    ['QPX: Storefront'],
  ],
])('%s', (_name, identity, body) => {
  const lines = renderProjectIdentityBlock(identity);
  // Compares only what stands between the quote lines, so the heading and the rules after the
  // block can be reworded without breaking this.
  expect(lines.slice(lines.indexOf('"""') + 1, lines.lastIndexOf('"""'))).toEqual(body);
  expect(lines.at(-1)).toBe('');
});

test('returns nothing without a board', () => {
  expect(renderProjectIdentityBlock(undefined)).toEqual([]);
  const quietOnly: ProjectIdentity = { origin: 'derived', dominant: null, historical: [QUIET] };
  expect(renderProjectIdentityBlock(quietOnly)).toEqual([]);
});
