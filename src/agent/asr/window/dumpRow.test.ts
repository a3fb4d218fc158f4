/*
 * Checks which fields a dump row and its explanation of a negative verdict hold, including that
 * the topic is trimmed.
 */
import { expect, test } from 'vitest';

import { buildDumpDetectNegative, buildDumpRow } from './dumpRow.ts';

const window = { windowStartMs: 1, audioWavBase64: 'UklG' };

test('a row leaves out what the window didn’t have', () => {
  const bare = { ...window, names: [], alreadySurfacedTitles: [] };
  const blank = { ...window, terms: [], priorTranscript: '', selfName: '' };
  // toStrictEqual tells a missing key from an undefined one, so the empty terms, transcript and
  // name must leave no key behind.
  expect(buildDumpRow(blank, undefined, [])).toStrictEqual(bare);
  const verdict = { detected: false, affectsUser: false, topic: ' Redis cache ' };
  const detectNegative = buildDumpDetectNegative(verdict, { alreadySurfacedTitles: ['Redis'] });
  expect(buildDumpRow(window, verdict, undefined, 'final', detectNegative)).toStrictEqual({
    ...bare,
    geminiDetect: verdict,
    phase: 'final',
    detectNegative: { reason: 'echo_or_already_surfaced', topicConsidered: 'Redis cache' },
  });
});
