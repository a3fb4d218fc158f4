/*
 * Checks that elapsed time doesn't shrink when the mocked clock jumps back.
 */
import { expect, test, vi } from 'vitest';

import { timeSince } from './times.ts';

test('time goes on if the computer’s clock is set back', () => {
  const now = vi.spyOn(Date, 'now');
  const lasted = timeSince(100_000);
  // The drop from 103,000 to 3000 adds 100,000 ms, so the second result stays 3000.
  const lastedAt = [103_000, 3000, 5000, 5500].map((ms) => {
    now.mockReturnValue(ms);
    return lasted();
  });
  expect(lastedAt).toEqual([3000, 3000, 5000, 5500]);
});
