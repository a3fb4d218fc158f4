/*
 * Checks that the keeper stores lines one batch after another. The fake `append` leaves each write
 * pending until the test releases it, so new lines can arrive while the first is still being
 * stored.
 */
import { expect, test, vi } from 'vitest';

import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import type { MeetingId } from '../../../shared/ids.ts';
import { createTranscriptKeeper } from './transcriptKeeper.ts';

test('lines that are heard while others are being stored follow them, each in its own meeting', async () => {
  const stored: string[] = [];
  const writes: (() => void)[] = [];
  const append = (meetingId: string, segments: readonly { text: string }[]) =>
    new Promise<void>((resolve) => {
      writes.push(() => {
        stored.push(...segments.map(({ text }) => `${meetingId}: ${text}`));
        resolve();
      });
    });
  const memory = { forUser: async () => ({ transcripts: { append } }) };
  const keeper = createTranscriptKeeper();
  const hear = (meetingId: MeetingId, text: string) =>
    keeper.keep(memory as unknown as MemoryManager, 'mira', meetingId, {
      text,
      timestamp: '',
      isFinal: true,
    });
  hear('m1', 'one');
  await vi.waitFor(() => expect(writes).toHaveLength(1));
  hear('m1', 'two');
  hear('m2', 'three');
  // Each poll releases at most one write, because the keeper calls `append` again only after the
  // previous batch has resolved. "two" came too late for the first batch, and "three" needs its
  // own because its meeting differs.
  await vi.waitFor(() => {
    writes.shift()?.();
    expect(stored).toEqual(['m1: one', 'm1: two', 'm2: three']);
  });
});
