/*
 * These tests run the replay, its scoring and the reading of an oracle's reply without a network
 * or real waiting. The first two play a small made-up meeting to a mock sink through runReplay and
 * check the order of calls, the waits and what is left on disk. They share newCorpus, which puts
 * the oracle's moments in a new test folder, because scoring reads them from there. The other two
 * call score, tokenize and parseOracleResponse directly with hand-made input.
 */
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { corpusPaths } from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import type { LoadedCorpus } from '../recordings/loadCorpus.ts';
import { parseOracleResponse } from './oracle.ts';
import { runReplay } from './pacedReplay.ts';
import { score, tokenize } from './scoreCards.ts';
import { MockSink } from './sink/mockSink.ts';

const moment = (id: string, onsetTsMs: number, endTsMs: number, description: string) => ({
  id,
  onsetTsMs,
  endTsMs,
  description,
  whyActionable: '',
  importance: 'high' as const,
  affectsUser: true,
});
const card = (tsMs: number, title: string) => ({
  tsMs,
  card: { type: 'context' as const, title, sections: [] },
});

/**
 * The 8000 samples are 4000 for each of two channels, so at 16 kHz the audio lasts 250 ms. Cut
 * into pieces of 100 ms, it gives chunks at 0, 100 and 200. The second frame, at 400, comes after
 * the audio has ended.
 */
async function newCorpus(): Promise<LoadedCorpus> {
  const paths = corpusPaths('m', newTestFolder());
  await writeJsonFile(paths.oracleJson, { moments: [moment('m1', 0, 900, 'Mock card')] });
  return {
    paths,
    meta: {
      meetingId: 'm',
      userId: 'u',
      capturedAtIso: '',
      durationMs: 250,
      paceBucket: 'steady',
      meetingType: 'standup',
    },
    wav: { sampleRate: 16_000, channels: 2, samples: new Int16Array(8000) },
    transcript: [],
    frames: [
      { seq: 0, tsMs: 100, sha256: '' },
      { seq: 1, tsMs: 400, sha256: '' },
    ],
  };
}

test('a meeting is played at its own pace, audio before frames, and then scored', async () => {
  const corpus = await newCorpus();
  // The first push at or after 150 ms is the audio at 200, which is why the card's latency below
  // is 200 for a moment that began at 0.
  const sink = new MockSink({ approach: 'fused', emitCardAtTsMs: 150 });
  const waits: number[] = [];
  const { score: result, summary } = await runReplay({
    approach: 'fused',
    corpus,
    googleApiKey: '',
    speed: 2,
    sink,
    sleep: async (ms) => waits.push(ms),
    loadFrame: async () => 'AAAA',
  });
  // Audio and a frame share the time 100. The audio goes first because the timeline lists chunks
  // before frames and its sort is stable.
  expect(sink.calls.map((call) => ('tsMs' in call ? [call.kind, call.tsMs] : call.kind))).toEqual([
    'start',
    ['audio', 0],
    ['audio', 100],
    ['frame', 100],
    ['audio', 200],
    ['frame', 400],
    'stop',
  ]);
  // At double speed the gaps of 100, 100 and 200 ms are halved. The start at 0 and the frame that
  // shares its time with audio need no wait.
  expect(waits).toEqual([50, 50, 100]);
  expect(summary).toMatchObject({ cardCount: 1, costUsd: 0.0033, latencies: [] });
  expect(result).toMatchObject({ precision: 1, latencies: [{ latencyMs: 200 }] });
});

test('the session is closed whatever fails, and one that ended early produces no verdict', async () => {
  const corpus = await newCorpus();
  // The real sleep is used here, but this speed makes its waits negligible.
  const play = (sink: MockSink, loadFrame: () => Promise<string>) =>
    runReplay({ approach: 'fused', corpus, googleApiKey: '', sink, speed: 1e6, loadFrame });
  const unread = new MockSink();
  await expect(play(unread, () => Promise.reject(new Error('no picture')))).rejects.toThrow(
    'no picture',
  );
  expect(unread.calls.at(-1)).toEqual({ kind: 'stop' });
  // The collector creates its folder with its first write, so a run that failed before any event
  // leaves nothing behind.
  expect(existsSync(corpus.paths.runsDir)).toBe(false);

  const ended = new MockSink();
  // Loading the frame at 100 ms serves as a hook for ending the session in the middle of the
  // meeting. The replay notices at the next moment, the audio at 200.
  const end = async () => {
    const meta = { message: 'live session closed: quota', fatal: true };
    ended.context?.emit.sessionEvent({ type: 'error', tsMs: 100, meta });
    return '';
  };
  await expect(play(ended, end)).rejects.toThrow('live session closed: quota');
  expect(ended.calls.at(-1)).toEqual({ kind: 'stop' });
  const [run = ''] = readdirSync(corpus.paths.runsDir);
  // The events survive as partial results, but cards.json, summary.json and score.json must be
  // missing, or the run would look finished.
  expect(readdirSync(join(corpus.paths.runsDir, run))).toEqual(['events.ndjson']);
});

test('a card matches the most similar moment that is live, and each moment matches only once', () => {
  const moments = [
    moment('m1', 10_000, 20_000, 'retry delay for orders'),
    moment('m2', 10_000, 20_000, 'retry delay or idempotency key'),
    moment('m3', 90_000, 95_000, 'release on Tuesday'),
  ];
  // In order of time, the card at 5000 is exactly 5 s early and fits m1 by 2 of 5 words but m2
  // completely. The one at 35,001 is 1 ms too late for m1. The one at 110,000 is just in time for
  // m3, and the last is too late.
  const cards = [
    card(110_000, 'Release on Tuesday'),
    card(5000, 'Idempotency key or retry delay'),
    card(35_001, 'Retry delay for orders'),
    card(110_001, 'Release on Tuesday'),
  ];
  expect(score(cards, moments)).toEqual({
    precision: 0.5,
    recall: 2 / 3,
    overSurface: 2,
    underSurface: 1,
    liveWhenDeliveredRate: 0,
    latencies: [
      expect.objectContaining({ cardIndex: 1, momentId: 'm2', latencyMs: -5000 }),
      expect.objectContaining({ cardIndex: 0, momentId: 'm3', latencyMs: 20_000 }),
    ],
  });
  expect(score([], moments)).toMatchObject({ precision: 0, underSurface: 3 });
  // "The" and "was" are stopwords, and the "s" split off at the apostrophe is too short.
  expect([...tokenize("The API's rate-limit was 429")]).toEqual(['api', 'rate', 'limit', '429']);
});

test('an oracle’s reply is read despite small mistakes, and an unreadable one isn’t a verdict', () => {
  const reply = {
    moments: [
      { description: ' First ', onsetTsMs: '1500', importance: 'HIGH', affectsUser: 'true' },
      { description: ' ' },
      { description: 'Third', onsetTsMs: 'soon', endTsMs: 7.5, importance: 'low' },
    ],
  };
  // Ids follow the position in the reply, so the dropped blank entry leaves a gap between m1 and
  // m3. A missing end takes the onset, "HIGH" isn't recognised and becomes medium, and only a real
  // boolean counts for affectsUser.
  expect(parseOracleResponse(`Here:\n\`\`\`json\n${JSON.stringify(reply)}\n\`\`\``)).toMatchObject([
    { id: 'm1', onsetTsMs: 1500, endTsMs: 1500, importance: 'medium', affectsUser: false },
    { id: 'm3', onsetTsMs: 0, endTsMs: 8, importance: 'low' },
  ]);
  expect(parseOracleResponse('{"moments":[]}')).toEqual([]);
  // An empty list is a verdict that nothing mattered. A list whose entries are all unusable is
  // not.
  for (const unread of ['None.', '{}', '{"moments":[{}]}']) {
    expect(parseOracleResponse(unread)).toBeUndefined();
  }
});
