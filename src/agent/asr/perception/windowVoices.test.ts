/*
 * Checks which stretches of audio identifyWindowVoices hands to the voice prior. spansAsked builds
 * a recording from stretches, each a length in tenths of a second and a level per channel, places
 * lines at millisecond offsets and records each request. Its fake prior fails on the second
 * request, so a test that asks twice also covers a lost opinion.
 */
import { expect, test } from 'vitest';

import { recordingOf, type Stretch } from '../audio/testAudio.ts';
import { decodeWav } from '../audio/wav.ts';
import { identifyWindowVoices } from './windowVoices.ts';

const START = 1_000_000;

/**
 * Returns the span and the volume of the audio that the voice prior is asked about, for lines at these
 * offsets.
 */
async function spansAsked(
  stretches: Stretch[],
  offsets: number[],
  { selfChannel = 1, isZarn = false } = {},
) {
  const spans: number[][] = [];
  const wav = decodeWav(recordingOf(...stretches));
  const lines = offsets.map((offset) => ({
    speaker: 'Dora',
    text: 'x',
    isZarn,
    tsMs: START + offset,
  }));
  const voices = await identifyWindowVoices(wav, lines, START, selfChannel, {
    async identify(samples, sampleRate, span = { startMs: 0, endMs: 0 }) {
      // Undoes the division by 32,768, so that the level shows which channel the samples came
      // from.
      const level = Math.round((samples[0] ?? 0) * 32_768);
      spans.push([span.startMs - START, span.endMs - START, level]);
      expect(samples).toHaveLength(((span.endMs - span.startMs) * sampleRate) / 1000);
      if (spans.length === 2) throw new Error('no');
      return { name: 'Mika', cos: 0.5 };
    },
  });
  expect(voices.asked).toBe(spans.length);
  expect(voices.identities).toHaveLength(offsets.length);
  return { spans, known: voices.identities.map((identity) => identity !== null) };
}

test("the prior is asked about each line's stretch of the far end, and a failure costs only one opinion", async () => {
  // The first line lasts at most 0.35 s, below the 0.4 s minimum, so the prior isn't asked about
  // it. The line at 5000 makes the second request, whose failure leaves only that identity null.
  expect(await spansAsked([[300, 1000, 7]], [-50, 300, 5000, 8000])).toEqual({
    spans: [
      [300, 5000, 1000],
      [5000, 8000, 1000],
      [8000, 30_000, 1000],
    ],
    known: [false, true, false, true],
  });
  expect((await spansAsked([[20, 7, 1000]], [0], { selfChannel: 0 })).spans).toEqual([
    [0, 2000, 1000],
  ]);
});

test('the prior is not asked about silence, lines out of order or a single channel', async () => {
  const turns: Stretch[] = [
    [20, 1000, 0],
    [20, 0, 1000],
    [20, 1000, 0],
  ];
  expect((await spansAsked(turns, [0, 2000, 4000])).spans.map(([start]) => start)).toEqual([
    0, 4000,
  ]);
  expect((await spansAsked([[60, 1000, 0]], [3000, 1000, 9000])).spans).toEqual([
    [1000, 6000, 1000],
  ]);
  expect((await spansAsked([[60, 1000]], [0])).spans).toEqual([]);
});

test('a "yes" from the far end while the engineer speaks is not a voice, but somebody who keeps talking is', async () => {
  const turns: Stretch[] = [
    [30, 0, 1000],
    [5, 1000, 2000],
    [15, 0, 1000],
    [20, 1000, 2000],
    [20, 0, 1000],
  ];
  const spans = async (isZarn: boolean) => (await spansAsked(turns, [0, 5000], { isZarn })).spans;
  // The first span has 5 voiced tenths out of 50 and is refused. The second has 20 out of 40, and
  // exactly half is enough.
  expect(await spans(true)).toEqual([[5000, 9000, 1000]]);
  expect(await spans(false)).toHaveLength(2);
});

test('if a model loops, no second of the window is heard twice', async () => {
  const audio: Stretch[] = [[300, 1000, 0]];
  // Even lines start at 0, 4, 8 and so on, odd ones at 10,002, 10,006 and so on. After the first
  // line, each repeat leaves at most 196 ms unheard, too short to ask about.
  const looping = Array.from({ length: 100 }, (_, index) => (index % 2) * 10_000 + 2 * index);
  expect((await spansAsked(audio, looping)).spans).toEqual([
    [0, 10_002, 1000],
    [10_198, 30_000, 1000],
  ]);
  expect((await spansAsked(audio, [0, 5000, 4000, 9000, 300, 700])).spans).toEqual([
    [0, 5000, 1000],
    [5000, 9000, 1000],
    [9000, 30_000, 1000],
  ]);
  // In floating point, 0.7 - 0.3 falls just short of 0.4. Rounding to milliseconds lets this span
  // pass.
  expect((await spansAsked([[7, 1000, 0]], [300])).spans).toEqual([[300, 700, 1000]]);
});
