/*
 * Runs the check for invented lines on the opening 30 seconds of the sample meeting, remixed to be
 * quiet, empty or disturbed by other sounds. roomWith scales the speech and adds a sound and
 * noise, and keptOf returns the lines that findSpokenLines accepts. The script supplies the real
 * lines, and one repeated sentence the invented ones.
 */
import { expect, test } from 'vitest';

import { readRecording } from '../../../../standins/sampleMeeting/recording.ts';
import { SCRIPT } from '../../../../standins/sampleMeeting/script.ts';
import { encodeWav } from '../../../shared/encodeWav.ts';
import { isAnybodyHeard } from '../audio/faintVoice.ts';
import { readWav } from '../audio/wav.ts';
import type { DecodedWav } from '../types.ts';
import { findSpokenLines } from './spokenLines.ts';

const recording = readWav(await readRecording())!;
const WINDOW_SECONDS = 30;
const INVENTED = 'Great, then let us move on to the next item.';

/**
 * Returns the start of the sample meeting as a microphone in a quiet room would hear it, with another
 * sound.
 */
function roomWith(
  loudnessAt: (second: number) => number,
  soundAt: (second: number) => number = () => 0,
): DecodedWav {
  const { sampleRate, channels } = recording;
  let random = 1;
  const samples = recording.samples
    .slice(0, WINDOW_SECONDS * sampleRate * channels)
    .map((sample, at) => {
      // The fixed seed makes the noise the same on each run. The product stays below 2^53, so the
      // arithmetic is exact.
      random = (random * 48_271) % 2_147_483_647;
      const noise = (random / 2_147_483_647 - 0.5) * 60;
      // Channels are interleaved, so dividing by their number first gives all samples of one frame
      // the same time.
      const second = Math.floor(at / channels) / sampleRate;
      return sample * loudnessAt(second) + soundAt(second) + noise;
    });
  return readWav(encodeWav({ samples, sampleRate, channels }))!;
}

const line = (text: string, second: number) => ({
  speaker: '',
  text,
  isZarn: false,
  tsMs: second * 1000,
});
const said = SCRIPT.filter(({ to }) => to <= WINDOW_SECONDS);
const spoken = said.map(({ text, from }) => line(text, from));
/**
 * Ten lines of 44 characters make 440, which at 6 per tenth of a second need 74 voiced tenths to
 * pass as a whole.
 */
const invented = Array.from({ length: 10 }, (_, index) => line(INVENTED, index * 3));
const keptOf = (wav: DecodedWav, lines: typeof spoken) =>
  lines.filter((_, index) => findSpokenLines(wav, lines, 0).isSpoken[index]);

test('people who sit far from the microphone keep their lines', () => {
  const quiet = roomWith(() => 0.02);
  expect(isAnybodyHeard(quiet)).toBe(true);
  expect(keptOf(quiet, spoken)).toEqual(spoken);
});

test('nobody says anything in the noise of a room', () => {
  const empty = roomWith(() => 0);
  expect(isAnybodyHeard(empty)).toBe(false);
  expect(keptOf(empty, invented)).toEqual([]);
});

/** None is louder than quiet speech. */
const SOUNDS = {
  'a phone that buzzes': (at: number) => (at % 0.67 < 0.43 ? 450 * (((at * 130) % 1) - 0.5) : 0),
  'somebody who types': (at: number) => 300 * Math.exp((at % 0.17) / -0.03) * wave(at % 0.17, 150),
  'somebody who walks past': (at: number) =>
    300 * Math.exp((at % 0.5) / -0.05) * wave(at % 0.5, 80),
};
/**
 * SOUNDS refers to this before it is initialised, which works because its functions first run
 * inside the tests.
 */
const wave = (second: number, hertz: number) => Math.sin(2 * Math.PI * hertz * second);

test.each(Object.entries(SOUNDS))('%s says nothing, and drowns out nobody', (_, soundAt) => {
  const alone = roomWith(() => 0, soundAt);
  expect(isAnybodyHeard(alone)).toBe(false);
  expect(keptOf(alone, invented)).toEqual([]);
  const meeting = roomWith(() => 0.03, soundAt);
  expect(keptOf(meeting, spoken)).toEqual(spoken);
});

test('what a model makes up after somebody spoke doesn’t cost them their line', () => {
  const [first, second] = said;
  const wav = roomWith((at) => (at < first!.to ? 1 : 0));
  const after = invented.filter(({ tsMs }) => tsMs > second!.from * 1000);
  // The model gives the time in whole seconds.
  const real = line(first!.text, Math.ceil(first!.from));
  // The real line may be stamped up to a second late, so the search for its voice starts 1000 ms
  // earlier. The invented lines find too few voiced tenths of their own.
  expect(keptOf(wav, [real, ...after])).toEqual([real]);
});
