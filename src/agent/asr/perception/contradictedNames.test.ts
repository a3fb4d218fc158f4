/*
 * Gives each claimed name a verdict on the channel where its line starts, and checks which names
 * survive. A case writes its verdicts as a string, which namesLeft turns into the list that the
 * function takes.
 */
import { expect, test } from 'vitest';

import type { ChannelHealth, OnsetVerdict } from '../types.ts';
import { suppressContradictedAttribution } from './contradictedNames.ts';

const ONSETS: Record<string, OnsetVerdict> = { s: 'self', o: 'other', '?': 'unknown' };

/** Returns the names that are left; `onsets` has one letter per line. */
function namesLeft(
  claims: string[],
  onsets: string,
  selfName = 'Zed Park',
  audioChannelHealth: ChannelHealth['audioChannelHealth'] = 'stereo',
): string[] {
  const lines = claims.map((speaker) => ({ speaker, text: 'x', isZarn: false, tsMs: 0 }));
  const verdicts = onsets.split('').map((letter) => ONSETS[letter] ?? 'unknown');
  const checked = suppressContradictedAttribution(
    lines,
    selfName,
    { audioChannelHealth },
    verdicts,
  );
  return checked.map(({ speaker, speakerRejected }, index) => {
    // A withheld name must be kept, trimmed, in speakerRejected. A line whose name stays, or that
    // had none, must not have a value there.
    expect(speakerRejected).toBe(speaker === claims[index] ? undefined : claims[index]?.trim());
    return speaker;
  });
}

// In "?so?", the second A is withheld because its line starts on the engineer's microphone. That
// spreads back to the first line, which has no evidence, but stops at the third, whose own verdict
// fits the name, so the fourth keeps its name too.
test.each([
  ['the engineer on either side', ['Zed', 'Zed'], 'so', ['Zed', '']],
  ['no evidence', ['Zed', 'Dora'], '??', ['Zed', 'Dora']],
  ['others on the microphone', [' Dora ', 'Other-2', ''], 'sss', ['', '', '']],
  ['others on the far end', ['Dora', 'Other-2'], 'oo', ['Dora', 'Other-2']],
  ['only a first name', ['zed', 'ZED  park', 'Zed Hollis'], 'ooo', ['', '', 'Zed Hollis']],
  ['a turn of several lines', ['A', 'A', 'A', 'B'], 's???', ['', '', '', 'B']],
  ['evidence inside a turn', ['A', 'A', 'A', 'A'], '?so?', ['', '', 'A', 'A']],
  ['a turn that another name ends', ['A', 'B', 'A'], 's??', ['', 'B', 'A']],
])('%s', (_name, claims, onsets, expected) => {
  expect(namesLeft(claims, onsets)).toEqual(expected);
});

test('without the engineer’s name or two real channels, no name is withheld', () => {
  expect(namesLeft(['Dora'], 's', ' ')).toEqual(['Dora']);
  expect(namesLeft(['Dora'], 's', 'Zed', 'dual_mono')).toEqual(['Dora']);
});
