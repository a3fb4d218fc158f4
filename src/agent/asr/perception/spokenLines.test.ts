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

/** Returns the start of the sample meeting as a microphone in a quiet room would hear it. */
function roomWith(loudnessAt: (second: number) => number): DecodedWav {
  const { sampleRate, channels } = recording;
  let random = 1;
  const samples = recording.samples
    .slice(0, WINDOW_SECONDS * sampleRate * channels)
    .map((sample, at) => {
      random = (random * 48_271) % 2_147_483_647;
      const noise = (random / 2_147_483_647 - 0.5) * 60;
      return sample * loudnessAt(at / channels / sampleRate) + noise;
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

test('what a model makes up after somebody spoke doesn’t cost them their line', () => {
  const [first, second] = said;
  const wav = roomWith((at) => (at < first!.to ? 1 : 0));
  const after = invented.filter(({ tsMs }) => tsMs > second!.from * 1000);
  // The model gives the time in whole seconds.
  const real = line(first!.text, Math.ceil(first!.from));
  expect(keptOf(wav, [real, ...after])).toEqual([real]);
});
