/*
 * Checks how times and missing fields from saved model output become spans and rows, once on plain
 * numbers and once on files laid out as readCorpusRows expects them.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { readCorpusRows, spansWithin } from './modelRows.ts';

test('a line lasts until the next one, and never leaves its window', () => {
  const at = (...times: number[]) =>
    spansWithin(
      { a: 20_000, b: 40_000 },
      times.map((tsMs) => ({ tsMs })),
      0,
    ).map(({ a, b }) => [a, b]);
  // Starts are clamped first, so 19,000 becomes 20,000 and 50,000 becomes 40,000. The line at
  // 25,000 is followed by an earlier one and falls back to 2 seconds; at 39,000 that fallback is
  // cut at 40,000. A line that starts at the window's end gets an empty span.
  expect(at(19_000, 25_000, 24_000, 39_000, 39_000, 50_000)).toEqual([
    [20_000, 25_000],
    [25_000, 27_000],
    [24_000, 39_000],
    [39_000, 40_000],
    [39_000, 40_000],
    [40_000, 40_000],
  ]);
});

test('missing fields of a row count as empty, but its window must be known', async () => {
  const run = newTestFolder();
  mkdirSync(join(run, 'corpus'));
  writeFileSync(join(run, 'corpus', 'plan_m.json'), '[{"k":1,"s":0,"e":9000}]');
  const rows = join(run, 'corpus', 'm.jsonl');
  const utterances = [
    { speaker: null, tsMs: 5000 },
    { tsMs: 7000, speakerRejected: 'Dora' },
  ];
  writeFileSync(rows, `${JSON.stringify({ k: 1, utterances })}\n\n`);
  const unsaid = { speaker: '', text: '', isZarn: false };
  // The offset of 1000 moves 5000 to 4000, and the last span runs to the window's end at 9000. The
  // blank line at the end of the file adds no row.
  expect(await readCorpusRows(run, 'm', 1000)).toEqual([
    {
      k: 1,
      rep: 1,
      selfName: '',
      utterances: [
        { ...unsaid, tsMs: 5000 },
        { ...unsaid, tsMs: 7000, speakerRejected: 'Dora' },
      ],
      spans: [
        { a: 4000, b: 6000 },
        { a: 6000, b: 9000 },
      ],
      tileNames: [],
      roster: [],
      rosterSize: 0,
    },
  ]);
  writeFileSync(rows, '{"k":2,"utterances":[]}');
  await expect(readCorpusRows(run, 'm', 0)).rejects.toThrow('no plan cell for k=2');
  writeFileSync(rows, '{"k":1,"utter');
  await expect(readCorpusRows(run, 'm', 0)).rejects.toThrow("m.jsonl, line 1, isn't JSON");
});
