/*
 * Checks that the cache key depends on the exact prompt text, and that token estimates lead to the
 * right verdict.
 */
import { expect, test } from 'vitest';

import { estimateCachePrefix, promptCacheKeyForSystem } from './promptCache.ts';

test('there is one key per system prompt', () => {
  // The digest of the text's UTF-8 bytes, as printed by `printf 'Größe' | sha1sum`.
  expect(promptCacheKeyForSystem('Größe')).toBe('kelvo:d9130ae841c9772e');
  expect(promptCacheKeyForSystem('Größe ')).not.toBe(promptCacheKeyForSystem('Größe'));
  expect(promptCacheKeyForSystem(' \n')).toBeUndefined();
});

// Four characters count as a token, rounded up after trimming: 5 / 4 gives 2. The floor is 1024,
// so 1023 fails and 500 + 525 = 1025 passes.
test.each([
  [undefined, undefined, 0, false],
  [' 12345 ', '', 2, false],
  ['a'.repeat(4092), undefined, 1023, false],
  ['a'.repeat(2000), 'b'.repeat(2100), 1025, true],
])(
  'estimates whether the start of a prompt can be cached',
  (system, head, stablePrefixTokens, clearsFloor) => {
    expect(estimateCachePrefix(system, head)).toMatchObject({ stablePrefixTokens, clearsFloor });
  },
);
