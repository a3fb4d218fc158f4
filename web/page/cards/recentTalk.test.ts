import { expect, test } from 'vitest';

import type { Meeting } from '../transcripts.ts';
import { recentTalk } from './recentTalk.ts';

test('a run reads the last few minutes, and knows which lines are the engineer’s', () => {
  const line = (minute: number, speaker: string, mine = false) => ({
    speaker,
    mine,
    text: `${minute}`,
    atMs: minute * 60_000,
  });
  const lines = [line(1, 'Callum'), line(7, 'Mira', true), line(8, ''), line(9, 'Callum')];
  const meeting = { parts: [{ lines }] } as unknown as Meeting;
  expect(recentTalk(meeting)).toBe('Mira (engineer): 7\nSomeone: 8\nCallum: 9');
});
