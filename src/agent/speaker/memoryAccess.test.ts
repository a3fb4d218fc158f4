/*
 * Checks that both lookups read the user's memory, here a real database held in memory, and that
 * they give null or an empty list instead of an error if there is none.
 */
import { expect, it } from 'vitest';

import { openDatabase } from '../../data/memory/database.ts';
import type { MemoryManager, UserMemory } from '../../data/memory/memoryManager.ts';
import { createTranscriptStore } from '../../data/memory/transcriptStore.ts';
import { speakersHeardIn, voiceprintDbFor } from './memoryAccess.ts';

it("a meeting's speakers are listed once each, in the order in which they first spoke", async () => {
  const db = openDatabase(':memory:');
  const transcripts = createTranscriptStore(db);
  const memory = { forUser: async () => ({ db, transcripts }) as UserMemory };
  const speakers = ['Mika', ' Mika ', '', null, 'Dora'];
  // The timestamps run backwards, from second 9 down to 5, so Dora is appended last but spoke
  // first. Trimming makes " Mika " a repeat, and the blank and null speakers are dropped.
  const segments = speakers.map((speaker, index) => ({
    text: 'Hello',
    speaker,
    timestamp: `2026-01-01T00:00:0${9 - index}.000Z`,
    isFinal: true,
  }));
  await transcripts.append('m', segments);
  expect(await speakersHeardIn(memory, 'u', 'm')).toEqual(['Dora', 'Mika']);
  expect(await voiceprintDbFor(memory, 'u')).toBe(db);
});

it('a user without a memory has no voices and no speakers', async () => {
  // Throws at once instead of returning a rejected promise, which the functions must also catch.
  const memory: Pick<MemoryManager, 'forUser'> = {
    forUser: () => {
      throw new Error('no such user');
    },
  };
  expect(await voiceprintDbFor(memory, '')).toBeNull();
  expect(await speakersHeardIn(memory, '', 'm')).toEqual([]);
});
