/*
 * Writes small dump files, opens them with openDump and checks which row stands for each window
 * and what read makes of it. Both use the same file, since openDump keeps only byte positions and
 * read goes back to the disk. The last test needs no file: it builds nine windows by hand and
 * checks the counts, labels and rates derived from them.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import {
  scoreArm,
  scoreChannel,
  type ShadowWindow,
  describeWindows,
  stepOf,
} from '../windowReplay/shadowScore.ts';
import { openDump } from './captureDumpReader.ts';

test('a dump returns each window once, whatever happened to its lines', () => {
  const file = join(newTestFolder(), 'm.jsonl');
  // The two-byte é makes byte positions differ from character counts, so a reader that mixed them
  // up would cut later rows wrongly.
  const row = (windowStartMs: number, selfName: string, more: object = {}) =>
    JSON.stringify({ windowStartMs, selfName, audioWavBase64: 'é'.repeat(9), ...more });
  const said = { geminiUtterances: [{ speaker: 'A', text: 'Yes.' }] };
  // Longer than a single read, so that a line spans two reads.
  const long = { audioWavBase64: 'x'.repeat(1_500_000) };
  const lines = [
    row(30, 'raw', long),
    row(0, 'raw'),
    row(30, 'final', { ...long, ...said }),
    '{"windowStartMs":0,"selfName":"to',
    '  ',
    'null',
    JSON.stringify({ audioWavBase64: 'x' }),
    JSON.stringify(said),
    // A line from some other file.
    JSON.stringify({ key: 'k', text: '{}' }),
    row(30, 'again'),
  ];
  writeFileSync(file, lines.join('\n'));
  const { lines: count, windows, read } = openDump(file);
  // Ten lines were written and only the blank one isn't counted; the cut-off row and null are.
  expect(count).toBe(9);
  // A replaced row keeps its window's place, so 30 stays first. The two rows without a start share
  // -1.
  expect(windows.map((window) => [window.startMs, read(window).selfName])).toEqual([
    [30, 'again'],
    [0, 'raw'],
    [-1, undefined],
  ]);
  // Here "final" replaces "raw" at 30 because it has utterances, and "again" can't replace it
  // because it has none.
  const heard = openDump(file, (later, kept) => later.hasUtterances && !kept.hasUtterances);
  expect(heard.windows.map((window) => heard.read(window).selfName)).toEqual([
    'final',
    'raw',
    undefined,
  ]);
});

test('everything that is intact in a damaged row is still read', () => {
  const file = join(newTestFolder(), 'm.jsonl');
  const said = { speaker: 'A', text: 'Yes.' };
  const damaged = {
    windowStartMs: 0,
    audioWavBase64: 'x',
    names: 'Ana',
    geminiDetect: 'yes',
    geminiUtterances: [null, { text: 3 }, said],
  };
  writeFileSync(file, JSON.stringify(damaged));
  const dump = openDump(file);
  expect(dump.windows.map((window) => dump.read(window))).toEqual([
    {
      windowStartMs: 0,
      audioWavBase64: 'x',
      names: [],
      alreadySurfacedTitles: [],
      geminiUtterances: [said],
    },
  ]);
});

test('an arm is scored only where it answered, and a topic in the neighbouring window is tolerated', () => {
  const arm = (detected: boolean, affectsUser = false) => ({
    utterances: [{ speaker: '', text: '', isZarn: affectsUser, tsMs: 0 }],
    detect: { detected, affectsUser, topic: 'Topic' },
    failed: false,
  });
  const failed = { utterances: [], failed: true };
  const [yes, no] = [arm(true, true), arm(false)];
  // Counting from 0, row 4 is the failed one. The extras in rows 3 and 7 and the misses in rows 1
  // and 8 each have a matching detection one row away, so none is left under tolerant.
  const rows: [ShadowWindow['gemini'], ShadowWindow['lora']][] = [
    [yes, yes],
    [yes, no],
    [no, no],
    [no, yes],
    [yes, failed],
    [no, no],
    [no, no],
    [no, arm(true)],
    [yes, no],
  ];
  const windows = rows.map(([gemini, lora], index) => ({
    tMs: index * 30_000,
    index,
    gemini,
    base: no,
    lora,
  }));
  expect(scoreArm(windows, 'lora')).toEqual({
    fires: 3,
    geminiFires: 4,
    agree: 1,
    extra: 2,
    miss: 2,
    tolerant: { extra: 0, miss: 0 },
    failed: 1,
  });
  expect(describeWindows(windows).map(({ loraVsGemini }) => loraVsGemini)).toEqual([
    'AGREE',
    'MISS',
    '',
    'EXTRA(±1)',
    'FAILED',
    '',
    '',
    'EXTRA(±1)',
    'MISS',
  ]);
  // Two of the three lora detections affect the user, hence 0.67. Base detects nothing, so its
  // rate is null instead of a division by zero.
  expect(scoreChannel(windows, 'lora')).toMatchObject({ mineRate: 0.67, coDetected: 1 });
  expect(scoreChannel(windows, 'base')).toMatchObject({ detected: 0, mineRate: null });
  // The gaps are 30000, 30010, 239990 and 30000, so the long pause must not distort the step.
  expect(stepOf([0, 30_000, 60_010, 300_000, 330_000])).toBe(30_000);
});
