/*
 * Checks which speaker labels a known voice may overrule, and that a contradicted name is blanked
 * while the trimmed claim is kept beside it.
 */
import { expect, test } from 'vitest';

import { hedgeAgainstVoicePrior, isHedgeableName } from './nameHedge.ts';

// The placeholder pattern allows one hyphen or space before the digits, so "Other-2" is refused
// but "Other -1", with both, counts as a name.
test.each([
  ['', false],
  ['  ', false],
  ['Other', false],
  ['Other-2', false],
  ['other 3', false],
  ['OTHER12', false],
  ['Zed', false],
  ['Zed Hollis', false],
  ['Other -1', true],
  ['Others', true],
  ['Dora Quill', true],
])('a known voice may overrule %j: %s', (label, expected) => {
  expect(isHedgeableName(label, 'Zed Park')).toBe(expected);
});

const line = { speaker: ' Dora Quill ', text: 'Hi.', isZarn: false, tsMs: 0 };
const mika = { name: 'Mika Vance', cos: 0.45 };

test('a name that a known voice contradicts is withheld, never replaced', () => {
  const [hedged] = hedgeAgainstVoicePrior([line], [mika]);
  expect(hedged).toEqual({ ...line, speaker: '', speakerRejected: 'Dora Quill' });
});

test.each([
  ['a voice that is not sure', line, { ...mika, cos: 0.449 }],
  ['no voice', line, null],
  ['the same person', line, { name: 'Dora', cos: 0.9 }],
  ["the engineer's line", { ...line, isZarn: true }, mika],
  ['a name that was already withheld', { ...line, speakerRejected: 'Rob' }, mika],
  ['a placeholder', { ...line, speaker: 'Other-1' }, mika],
])('%s changes nothing', (_name, utterance, prior) => {
  const [hedged] = hedgeAgainstVoicePrior([utterance], [prior], 'Zed Park');
  // `toBe` demands the same object, because countVoices counts a line as hedged when its reference
  // has changed.
  expect(hedged).toBe(utterance);
});
