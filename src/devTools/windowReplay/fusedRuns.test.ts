/*
 * Tests the steps around a replay without calling a model: aligning two runs, mining and rendering
 * examples, reading a judge's answer, deciding when to detect again, and reporting on an empty
 * run. The alignment and example tests build their runs with the same helpers, with times that can
 * be checked by hand.
 */
import { expect, test } from 'vitest';

import { buildPumpWindow } from '../detect/pumpWindow.ts';
import { mineDetectExemplars, renderDetectExemplars } from './detectFewShot.ts';
import { buildFusedReport } from './fusedReport.ts';
import type { CardTopic, FusedReplayReport } from './fusedRuns.ts';
import { detectMetrics } from './gapReport.ts';
import { parseJudgeScore } from './judgeCard.ts';

/**
 * Sets just a few fields; the cast hides that the others, such as `speakers`, are undefined.
 */
const runWith = (windowMs: number, cardTopics: CardTopic[], windows = 8) =>
  ({ corpus: 'm', windows, cardTopics, latency: { windowMs } }) as unknown as FusedReplayReport;

const at = (...seconds: number[]) => seconds.map((t) => ({ t, topic: `Topic at ${t}` }));

/**
 * One line every 10 s, so a window of 20 s holds two: one by Ana and one without a label.
 */
const talk = Array.from({ length: 16 }, (_, index) => ({
  speaker: index % 2 === 0 ? 'Ana' : '',
  text: ` line ${index} `,
  isZarn: false,
  tsMs: index * 10_000,
}));

test('runs agree if they noticed the same stretch, however long their windows are', () => {
  const alignment = (local: FusedReplayReport, gold: FusedReplayReport) =>
    detectMetrics(local, gold, 20_000).alignment;
  // The two cards at 40 s count as one window. The windows from 40 s match, the one from 60 s is
  // extra and the one from 0 s is missed.
  expect(alignment(runWith(20_000, at(40, 60)), runWith(20_000, at(0, 40, 40)))).toMatchObject({
    tp: 1,
    fp: 1,
    fn: 1,
    precision: 0.5,
    recall: 0.5,
  });
  // 30 to 60 s overlaps the reference's window from 40 to 60 s, but not the one from 0 to 20 s.
  expect(alignment(runWith(30_000, at(30)), runWith(20_000, at(40)))).toMatchObject({ f1: 1 });
  expect(alignment(runWith(30_000, at(30)), runWith(20_000, at(0)))).toMatchObject({ f1: 0 });
  expect(alignment(runWith(20_000, []), runWith(20_000, []))).toMatchObject({ f1: 0 });
  // Ignoring case and outer spaces, these are 4 topics with 2 distinct names, so 2 are repeats.
  const topics = ['Auth', ' auth', 'AUTH', 'Deploy'].map((topic, t) => ({ t, topic }));
  expect(detectMetrics(runWith(20_000, topics), runWith(20_000, []), 0).local.dupTopics).toBe(2);
});

test('examples are the run’s own windows: first those that surfaced something, then quiet ones', () => {
  const mined = mineDetectExemplars(runWith(20_000, at(0, 40, 100)), talk, { maxChars: 13 });
  // Slots 0, 2 and 5 surfaced something, so the quiet examples come from 1, 3 and 4.
  expect(mined.map(({ transcript }) => transcript)).toEqual([
    'Ana: line 0 ?',
    'Ana: line 4 ?',
    'Ana: line 10 ',
    'Ana: line 2 ?',
    'Ana: line 6 ?',
    'Ana: line 8 ?',
  ]);
  expect(renderDetectExemplars(mined.slice(2, 4)).split('\n').slice(1)).toEqual([
    '1. Window transcript: "Ana: line 10 " → detected: true · "Topic at 100" (materiality medium)',
    '2. Window transcript: "Ana: line 2 ?" → detected: false',
  ]);
  expect(renderDetectExemplars([])).toBe('');
});

// Scores end up as whole numbers from 0 to 2, and a number in quotes is accepted. One missing
// score counts as 0, but an answer with neither is unreadable.
test.each([
  ['{"worthSurfacing":2.4,"topicAccuracy":"2.9"}', 2, 2, undefined],
  ['{"worthSurfacing":-1,"topicAccuracy":7}', 0, 2, undefined],
  ['{"worthSurfacing":1.5}', 2, 0, undefined],
  ['NO', 0, 0, true],
  ['3', 0, 0, true],
  ['{}', 0, 0, true],
])('reads the judge’s verdict %s', (answer, worthSurfacing, topicAccuracy, isUnreadable) => {
  const score = parseJudgeScore(answer);
  expect([score.worthSurfacing, score.topicAccuracy, score.isUnreadable]).toEqual([
    worthSurfacing,
    topicAccuracy,
    isUnreadable,
  ]);
});

test('the detector looks again once enough has been said, at the latest words', () => {
  const line = (timestamp: number, length: number) => ({
    text: 'x'.repeat(length),
    timestamp,
    isFinal: true,
  });
  const said = [line(0, 50), line(100_000, 60), line(120_000, 30)];
  expect(buildPumpWindow(said.slice(0, 2)).shouldPump).toBe(false);
  const pump = buildPumpWindow(said);
  // 91 is the length of the last two lines with one character between them, 60 + 1 + 30; the line
  // from 0 s isn't in the window.
  expect([pump.shouldPump, pump.window.length, pump.latestTimestamp]).toEqual([true, 91, 120_000]);
  expect(buildPumpWindow(said, { lastPumpedTimestamp: 120_000 }).shouldPump).toBe(false);
  expect(buildPumpWindow([line(0, 2500)]).window).toHaveLength(2000);
});

test('a replay without windows has a latency of 0', () => {
  const { latency } = buildFusedReport('m', 'model', [], 1000, [], 20_000);
  expect([latency.p50, latency.p95, latency.max]).toEqual([0, 0, 0]);
});
