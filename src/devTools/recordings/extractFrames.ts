import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';

import type { CorpusFrame } from '../../data/recording/corpusBundle.ts';
import { runVideoProgram } from './videoProgram.ts';

interface FrameSampling {
  /** Frames per second. */
  readonly fps: number;
  readonly width: number;
  /** Counts from the start of the meeting, even if the video starts later. */
  readonly keepsTimes?: boolean;
}

/** Takes ffmpeg's arguments and returns its log. */
export type FfmpegRunner = (args: readonly string[]) => Promise<string>;

const runFfmpeg: FfmpegRunner = async (args) => (await runVideoProgram('ffmpeg', args)).stderr;

/**
 * Fills a bundle's frame folder from its video, and returns the index. Frames are taken at a fixed
 * rate, because the shared screen hardly changes but the speaker does. If this fails, the earlier
 * frames are restored.
 */
export async function extractFramesFromVideo(
  videoPath: string,
  framesDir: string,
  { fps, width, keepsTimes = false }: FrameSampling,
  run: FfmpegRunner = runFfmpeg,
): Promise<CorpusFrame[]> {
  const backup = `${framesDir}.earlier`;
  // A run that was killed may have left the earlier frames there.
  await restoreFrames(backup, framesDir);
  await mkdir(framesDir, { recursive: true });
  await rename(framesDir, backup);
  try {
    await mkdir(framesDir);
    const log = await run([
      '-y',
      ...(keepsTimes ? ['-copyts'] : []),
      '-i',
      videoPath,
      '-vf',
      buildFrameFilter(fps, width),
      '-q:v',
      '3',
      '-start_number',
      '0',
      join(framesDir, '%06d.jpg'),
    ]);
    const names = (await readdir(framesDir)).filter(isFrame).toSorted();
    if (names.length === 0 && (await readdir(backup)).some(isFrame)) {
      throw new Error(
        `ffmpeg extracted no frames from ${videoPath}, so the existing ones are kept`,
      );
    }
    const index = buildFramesIndex(filesOf(framesDir, names), parseShowinfoTimesMs(log), fps);
    await moveOtherFiles(backup, framesDir);
    await rm(backup, { recursive: true });
    return index;
  } catch (error) {
    await restoreFrames(backup, framesDir);
    throw error;
  }
}

const isFrame = (name: string): boolean => name.endsWith('.jpg');

/** Reads one file at a time, since together they may not fit into memory. */
function* filesOf(folder: string, names: readonly string[]): Generator<Buffer> {
  for (const name of names) yield readFileSync(join(folder, name));
}

async function restoreFrames(backup: string, framesDir: string): Promise<void> {
  if (!existsSync(backup)) return;
  await moveOtherFiles(framesDir, backup);
  await rm(framesDir, { recursive: true, force: true });
  await rename(backup, framesDir);
}

/** Keeps all other files, since only frames are replaced. */
async function moveOtherFiles(from: string, to: string): Promise<void> {
  const names = await readdir(from).catch(() => []);
  for (const name of names) if (!isFrame(name)) await rename(join(from, name), join(to, name));
}

export function buildFrameFilter(fps: number, width: number): string {
  return `fps=${fps},scale=${width}:-2,showinfo`;
}

/** Returns when each frame is shown, in the order of ffmpeg's log. */
export function parseShowinfoTimesMs(log: string): number[] {
  return Array.from(log.matchAll(/pts_time:(\d+(?:\.\d+)?)/g), ([, seconds]) =>
    Math.round(Number(seconds) * 1000),
  );
}

export function buildFramesIndex(
  files: Iterable<Uint8Array>,
  timesMs: readonly number[],
  fps: number,
  hash: (file: Uint8Array) => string = (file) => createHash('sha256').update(file).digest('hex'),
): CorpusFrame[] {
  return Array.from(files, (file, seq) => ({
    seq,
    tsMs: timesMs[seq] ?? Math.round((seq / fps) * 1000),
    sha256: hash(file),
  }));
}
