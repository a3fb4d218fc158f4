/*
 * Turns a video into a corpus bundle: audio, frames, metadata, and an empty transcript and
 * annotation. The options are checked first, and a bundle that already holds words or moments is
 * refused before anything is written. The duration is probed from the video, with the extracted
 * audio as the fallback, so the metadata has to wait for the audio. The closing message gives the
 * command that transcribes the new bundle.
 */
import { existsSync } from 'node:fs';
import { mkdir, rename, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';

import {
  bundleNameFault,
  corpusPaths,
  ensureCorpusDir,
  readTranscript,
  writeMeta,
} from '../../data/recording/corpusBundle.ts';
import { RECORD_CHANNELS, RECORD_SAMPLE_RATE } from '../../data/recording/recordingFormat.ts';
import { MAX_SEND_LONG_EDGE } from '../../data/screen/screenFrame.ts';
import { asUserId } from '../../shared/ids.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { shellWord } from '../../shared/shellWord.ts';
import { wavDurationMs } from '../recordings/corpusWav.ts';
import { extractFramesFromVideo } from '../recordings/extractFrames.ts';
import { readOracle, writeOracle } from '../recordings/loadCorpus.ts';
import { runVideoProgram } from '../recordings/videoProgram.ts';
import { commandFor, positiveOr, runCommand } from '../toolkit/commandLine.ts';

await runCommand({
  path: import.meta.filename,
  about: 'Makes a bundle from the video of a meeting, so that the other tools can use it.',
  flags: {
    video: { value: 'FILE', help: 'the video; required' },
    id: { value: 'BUNDLE', help: 'name of the new bundle; required' },
    type: { value: 'TYPE', help: 'kind of meeting (standup)' },
    pace: { value: 'PACE', help: 'how lively it is (steady)' },
    fps: { value: 'NUMBER', help: 'frames per second (0.1)' },
    width: { value: 'PIXELS', help: `width of the frames (${MAX_SEND_LONG_EDGE})` },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
    userId: { value: 'ID', help: 'whose meeting it was (ingested)' },
    capturedAt: { value: 'TIME', help: 'when it began, in ISO 8601 (2026-01-01T00:00:00Z)' },
  },
  failure: '[ingest] failed:',
  async run({ video, id, root, ...more }) {
    if (!video) throw new Error('missing --video <path.mp4>');
    if (!id) throw new Error('missing --id <meetingId>');
    // The id becomes part of the bundle's paths, so a name with a fault is rejected before any
    // folder is created.
    const nameFault = bundleNameFault(id);
    if (nameFault) throw new Error(`--id ${nameFault}`);
    const capturedAtIso = more.capturedAt ?? '2026-01-01T00:00:00Z';
    // Date.parse gives NaN for text that it can't read as a time. Without this check the bad text
    // would end up in both the metadata and the annotation.
    if (Number.isNaN(Date.parse(capturedAtIso))) {
      throw new Error(`--capturedAt must be a time, not "${capturedAtIso}"`);
    }
    // Has to come before the writes below, since they replace the transcript and the annotation
    // with empty ones.
    await assertNotTranscribed(id, root);
    const fps = positiveOr(more.fps, 0.1);
    const width = positiveOr(more.width, MAX_SEND_LONG_EDGE);

    const paths = await ensureCorpusDir(id, root);
    // May be undefined, which isn't an error here: the length of the WAV file takes its place
    // further down.
    const probedMs = await probeDurationMs(video);
    console.log('[ingest] extracting the audio …');
    await extractAudio(video, paths.dir, paths.audioWav);
    console.log('[ingest] extracting the frames …');
    const frames = await extractFramesFromVideo(video, paths.framesDir, { fps, width });
    await writeJsonFile(paths.framesJson, frames, 0);
    // Some recordings don't include their duration, such as a browser's.
    const durationMs = Math.round(probedMs ?? (await wavDurationMs(paths.audioWav)));
    await writeMeta(
      {
        meetingId: id,
        userId: asUserId(more.userId ?? 'ingested'),
        capturedAtIso,
        durationMs,
        paceBucket: more.pace ?? 'steady',
        meetingType: more.type ?? 'standup',
        notes: `ingested from ${basename(video)} (fps=${fps}, mono-mixed stereo)`,
      },
      root,
    );
    // Empty files rather than none. As they hold no words and no moments, the same id can be
    // ingested again until it has been transcribed or annotated.
    await writeJsonFile(paths.transcriptJson, []);
    await writeOracle(
      {
        meetingId: id,
        oracleModel: 'none',
        generatedAtIso: capturedAtIso,
        moments: [],
      },
      root,
    );

    const minutes = (durationMs / 60_000).toFixed(1);
    // Turns the rate into an interval: 0.1 frames per second gives 1 / 0.1, shown as "every 10s".
    const every = (1 / fps).toFixed(0);
    const next = commandFor(join(import.meta.dirname, 'transcribeCorpus.ts'));
    console.log(`[ingest] ${id} → ${paths.dir}`);
    console.log(`  audio: ${minutes} min · frames: ${frames.length} (every ${every}s)`);
    // The id and the folder are quoted for the shell so that the command can be pasted as it
    // stands. --root is added only if it was given here.
    console.log(
      `  next: GOOGLE_API_KEY=… ${next} --corpus ${shellWord(id)}${root ? ` --root ${shellWord(root)}` : ''}`,
    );
  },
});

/** Throws if the bundle has a transcript or an annotation, which couldn't be recreated from a video. */
async function assertNotTranscribed(id: string, root: string | undefined): Promise<void> {
  const { transcriptJson, oracleJson } = corpusPaths(id, root);
  // The existence test comes first so that a missing file counts as no words instead of being
  // read. The annotation is treated the same way.
  const hasWords = existsSync(transcriptJson) && (await readTranscript(id, root)).length > 0;
  const hasMoments = existsSync(oracleJson) && (await readOracle(id, root)).moments.length > 0;
  if (hasWords || hasMoments) {
    throw new Error(
      `bundle "${id}" already has a transcript or an annotation: choose another --id`,
    );
  }
}

async function probeDurationMs(video: string): Promise<number | undefined> {
  const { stdout } = await runVideoProgram('ffprobe', [
    '-v',
    'error',
    '-show_entries',
    'format=duration',
    '-of',
    'default=noprint_wrappers=1:nokey=1',
    video,
  ]);
  // ffprobe is told to print the bare value, in seconds: "12.5" becomes 12500 ms. Text that isn't
  // a number, such as "N/A", parses to NaN and gives undefined.
  const seconds = Number.parseFloat(stdout);
  return Number.isFinite(seconds) ? seconds * 1000 : undefined;
}

/** Keeps the bundle's audio until the new one is complete. */
async function extractAudio(video: string, bundle: string, audioWav: string): Promise<void> {
  // Lies inside the bundle, so that the later rename stays within one file system and replaces the
  // audio in a single step.
  const unfinished = join(bundle, 'unfinished');
  await mkdir(unfinished, { recursive: true });
  try {
    // Keeps the final file name, as ffmpeg chooses the container by the extension.
    const file = join(unfinished, basename(audioWav));
    await runVideoProgram('ffmpeg', [
      '-y',
      '-i',
      video,
      '-vn',
      '-ac',
      String(RECORD_CHANNELS),
      '-ar',
      String(RECORD_SAMPLE_RATE),
      '-c:a',
      'pcm_s16le',
      file,
    ]);
    // Reached only if the ffmpeg call didn't throw, so a failed conversion leaves the earlier
    // audio in place.
    await rename(file, audioWav);
  } finally {
    // Runs after success and failure alike. With force, a folder that is already gone is no error.
    await rm(unfinished, { recursive: true, force: true });
  }
}
