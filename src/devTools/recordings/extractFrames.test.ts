/*
 * Runs extractFramesFromVideo on a real folder with a fake ffmpeg, so that only the handling of
 * files and times is tested. Every test starts with two old frames and a text file that isn't a
 * frame. A successful run must replace the frames and keep the text file, and a failed or killed
 * one must leave the folder as it was.
 */
import { mkdirSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { beforeEach, expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { extractFramesFromVideo, type FfmpegRunner } from './extractFrames.ts';

let frames: string;
beforeEach(() => {
  frames = join(newTestFolder(), 'frames');
  mkdirSync(frames);
  for (const [name, content] of [
    ['000000.jpg', 'old'],
    ['000009.jpg', 'older'],
    ['notes.txt', 'mine'],
  ] as const) {
    writeFileSync(join(frames, name), content);
  }
});

/** Stands in for ffmpeg, and writes frames to the path in its last argument. */
const ffmpeg =
  (contents: readonly string[], log: string): FfmpegRunner =>
  async (args) => {
    // Fills in the number pattern as ffmpeg would, counting from 0.
    contents.forEach((content, index) =>
      writeFileSync((args.at(-1) ?? '').replace('%06d', String(index).padStart(6, '0')), content),
    );
    return log;
  };
const extract = (run: FfmpegRunner) =>
  extractFramesFromVideo('video.webm', frames, { fps: 0.1, width: 640 }, run);
const filesThere = () =>
  readdirSync(frames).map((name) => [name, readFileSync(join(frames, name), 'utf8')]);

test('new frames replace the old ones, with the times that ffmpeg reports', async () => {
  let asked: readonly string[] = [];
  const index = await extract((args) => {
    asked = args;
    return ffmpeg(['a', 'b', 'c'], 'n:0 pts_time:0.5 pos:1')(args);
  });
  expect(asked.slice(0, 5)).toEqual([
    '-y',
    '-i',
    'video.webm',
    '-vf',
    'fps=0.1,scale=640:-2,showinfo',
  ]);
  // The log has a time for the first frame only. The others fall back to their number divided by
  // the rate: 1 / 0.1 is 10 seconds.
  expect(index.map(({ seq, tsMs }) => [seq, tsMs])).toEqual([
    [0, 500],
    [1, 10_000],
    [2, 20_000],
  ]);
  // 000009.jpg must go although no new frame overwrites it, or it would pass for a frame of this
  // video.
  expect(filesThere()).toEqual([
    ['000000.jpg', 'a'],
    ['000001.jpg', 'b'],
    ['000002.jpg', 'c'],
    ['notes.txt', 'mine'],
  ]);
});

test.each<[string, FfmpegRunner]>([
  [
    'fails',
    async (args) => {
      // Leaves a partial frame behind, which must not survive next to the restored ones.
      await ffmpeg(['half'], '')(args);
      throw new Error('no space left');
    },
  ],
  ['finds no frame', ffmpeg([], '')],
])('if ffmpeg %s, the old frames stay', async (_name, run) => {
  const before = filesThere();
  await expect(extract(run)).rejects.toThrow(/no space left|no frames/);
  expect(filesThere()).toEqual(before);
  // The folder in which the old frames were set aside must be gone too.
  expect(readdirSync(join(frames, '..'))).toEqual(['frames']);
});

test('frames that a killed run had set aside are restored', async () => {
  const before = filesThere();
  // Recreates the state after a kill: the old frames are in the backup and a partial one is in
  // their place. The new run fails as well, so only the restored frames can match.
  renameSync(frames, `${frames}.earlier`);
  mkdirSync(frames);
  writeFileSync(join(frames, '000000.jpg'), 'half');
  await expect(extract(() => Promise.reject(new Error('again')))).rejects.toThrow('again');
  expect(filesThere()).toEqual(before);
});
