/*
 * Checks that killing a writing process loses no segment that it had acknowledged.
 */
import { expect, it } from 'vitest';

import { killWriters } from '../../../bench/memory/kills.ts';

it('keeps every stored segment if the process is killed', async () => {
  const { acknowledged, lost } = await killWriters(5);
  // A loss of zero proves nothing if nothing was stored.
  expect(acknowledged).toBeGreaterThan(0);
  expect(lost).toBe(0);
});
