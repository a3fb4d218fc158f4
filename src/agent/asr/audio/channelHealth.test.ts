/*
 * Builds short recordings with known levels, decodes them and compares the whole verdict, so that
 * a changed level or layout field also fails.
 */
import { expect, test } from 'vitest';

import { measureChannelHealth } from './channelHealth.ts';
import { recordingOf } from './testAudio.ts';
import { decodeWav } from './wav.ts';

/**
 * The 10 is a length in tenths, so each recording lasts one second. Channel 1 is the engineer's
 * unless a test says otherwise.
 */
const healthOf = (levels: number[], selfChannel = 1) =>
  measureChannelHealth(decodeWav(recordingOf([10, ...levels])), selfChannel);

// A level of 32 still counts as silence. Of 1000, 980 is 2% less and so a copy, but 975 is 2.5%
// less.
test.each([
  [[0, 0], 'silent'],
  [[32, 5], 'silent'],
  [[33, 5], 'stereo'],
  [[1000, 0], 'stereo'],
  [[1000, 980], 'dual_mono'],
  [[1000, 975], 'stereo'],
  // Only channels that aren't compared have audio.
  [[0, 0, 0, 1000], 'stereo'],
])('reports channels with levels %j as %s', (levels, audioChannelHealth) => {
  expect(healthOf(levels)).toEqual({
    audioChannelHealth,
    audioChannels: levels.length,
    selfChannelIndex: 1,
    selfChannelRms: levels[1],
    otherChannelRms: levels[0],
  });
});

test('a single channel, a missing channel and no recording each have their own verdict', () => {
  const layout = { audioChannels: 1, selfChannelIndex: 1 };
  expect(healthOf([1000])).toEqual({ audioChannelHealth: 'mono', ...layout });
  expect(healthOf([10])).toEqual({ audioChannelHealth: 'silent', ...layout });
  expect(healthOf([900, 50], 2)).toMatchObject({ selfChannelRms: 0, otherChannelRms: 900 });
  expect(measureChannelHealth(null, 1)).toEqual({ audioChannelHealth: 'undecodable' });
});

test('channels that differ by exactly two per cent are copies at any volume', () => {
  // The mean square of seven tenths at 34 and three at 35 is 1176.7, so the RMS is about 34.3.
  // Compared as integers, 343 and 350 differ by 7/350, exactly 0.02.
  const wav = decodeWav(recordingOf([7, 35, 34], [3, 35, 35]));
  expect(measureChannelHealth(wav, 1)).toMatchObject({
    audioChannelHealth: 'dual_mono',
    selfChannelRms: 34.3,
    otherChannelRms: 35,
  });
});
