/*
 * Checks two pure conversions on small handmade tables: stored lines to transcript entries, and
 * the repair of entries whose side was decided by name. In both, a first name has to match the
 * engineer's full name, and channel 1 is the engineer's side.
 */
import { expect, test } from 'vitest';

import type { CorpusTranscriptEntry } from '../../data/recording/corpusBundle.ts';
import { repairEntries } from '../recordings/repairEntries.ts';
import { mapSegmentsToEntries } from '../recordings/segmentsToEntries.ts';

test('stored lines become entries in order of time, with the engineer’s own on the engineer’s side', () => {
  const at = (
    timestamp: string,
    speaker: string | null,
    text = 'Yes.',
    confidence: number | null = null,
  ) => ({
    text,
    speaker,
    timestamp: `2026-08-10T${timestamp}Z`,
    is_final: 1,
    confidence,
  });
  // Out of order on purpose. The line from before the start is moved to 0, the blank one is
  // dropped and the unfinished one is kept, so six rows give five entries.
  const rows = [
    at('09:00:03.000', 'Ben'),
    at('09:00:02.000', ' Ana '),
    at('09:00:01.000', 'Mira Solberg', ' kept as it is ', 0.5),
    at('08:59:59.000', null),
    at('09:00:04.000', 'Ana', '  '),
    { ...at('09:00:05.000', 'Ana'), is_final: 0 },
  ];
  const entries = mapSegmentsToEntries(rows, '2026-08-10T09:00:00.000Z', 'Mira');
  // The detour through JSON removes keys that are undefined. Speaker numbers follow time and not
  // the order of the rows: Ana speaks at 2 s and gets 0, Ben gets 1, and Ana has 0 again at 5 s.
  expect(JSON.parse(JSON.stringify(entries))).toEqual([
    { tsMs: 0, channel: 0, speaker: null, text: 'Yes.', isFinal: true },
    {
      tsMs: 1000,
      channel: 1,
      speaker: null,
      text: ' kept as it is ',
      isFinal: true,
      confidence: 0.5,
      speakerName: 'Mira Solberg',
    },
    { tsMs: 2000, channel: 0, speaker: 0, text: 'Yes.', isFinal: true, speakerName: 'Ana' },
    { tsMs: 3000, channel: 0, speaker: 1, text: 'Yes.', isFinal: true, speakerName: 'Ben' },
    { tsMs: 5000, channel: 0, speaker: 0, text: 'Yes.', isFinal: false, speakerName: 'Ana' },
  ]);
});

test('a repair only touches lines that were assigned by name', () => {
  const line = (
    channel: 0 | 1,
    speakerName?: string,
    channelEvidence?: CorpusTranscriptEntry['channelEvidence'],
  ) => ({ tsMs: 0, channel, speaker: 4, text: 'a', isFinal: true, speakerName, channelEvidence });
  const entries = [
    line(0, 'Mira Solberg', 'name'),
    line(1, 'Ana '),
    line(1, 'Mira'),
    line(0, 'Mira', 'onset'),
    line(1, 'Ana', 'dominance'),
    line(1),
  ];
  const { entries: repaired, stats } = repairEntries(entries, 'Mira');
  // Only the first two lines change sides. Lines with measured evidence keep theirs even where the
  // name disagrees, as does the line without a name.
  expect(repaired.map(({ channel }) => channel)).toEqual([1, 0, 1, 0, 1, 1]);
  expect(repaired[0]).toEqual({ ...entries[0], channel: 1 });
  // One line moves to the engineer's side and one leaves it, so the count stays at 4 although two
  // lines changed. Names are trimmed before they are counted.
  expect(stats).toEqual({
    scanned: 6,
    changed: 2,
    selfBefore: 4,
    selfAfter: 4,
    decisions: { 'Mira Solberg': 1, Ana: 0, Mira: 1 },
    skippedMeasured: 2,
    skippedNoName: 1,
  });
  // A second repair finds nothing to do, so running it twice does no harm.
  expect(repairEntries(repaired, 'Mira').stats.changed).toBe(0);
});
