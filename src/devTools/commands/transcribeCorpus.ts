/*
 * Cuts the audio of a recorded meeting into windows, sends them to the speech model one after
 * another, and writes the utterances with their totals to one JSON file. Two lists grow during the
 * loop: utterances come from the return value of a call, and events arrive through the telemetry
 * callback. Both feed the totals. Frames can first be extracted anew, which has to happen before
 * their index is read. The file is written only after the loop, once it is known that some window
 * was answered.
 */
import { existsSync } from 'node:fs';

import { wavSeconds } from '../../agent/asr/audio/wav.ts';
import { resolveAsrModel } from '../../agent/asr/services/asrSettings.ts';
import type { AsrUtterance } from '../../agent/asr/types.ts';
import { runAsrWindow } from '../../agent/asr/window/runAsrWindow.ts';
import {
  type CorpusPaths,
  findBundle,
  readFrameBase64,
  readFramesIndex,
} from '../../data/recording/corpusBundle.ts';
import { MAX_SEND_LONG_EDGE } from '../../data/screen/screenFrame.ts';
import { roundTo } from '../../shared/figures.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { nearestFrameSeq, sliceStereoWindows } from '../recordings/audioWindows.ts';
import { extractFramesFromVideo } from '../recordings/extractFrames.ts';
import { readWav } from '../recordings/loadCorpus.ts';
import { positiveOr, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { googleKey } from '../toolkit/toolKeys.ts';
import { countSpeakers } from '../windowReplay/fusedReport.ts';

/**
 * In milliseconds. It is also shown in the help text, so a change here shows up there.
 */
const DEFAULT_WINDOW_MS = 20_000;

type WindowEvent = TelemetryEvent<'live_asr_window'>;

await runCommand({
  path: import.meta.filename,
  about: `Transcribes a recorded meeting again, window by window, as Kelvo would today. The result goes to
transcript-current.json in the bundle, next to the original transcript. Needs a Google key in
GOOGLE_API_KEY.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    windowMs: { value: 'MS', isNumber: true, help: `length of a window (${DEFAULT_WINDOW_MS})` },
    model: { value: 'ID', help: 'the speech model (KELVO_ASR_MODEL, or the default)' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
    fps: {
      value: 'NUMBER',
      isNumber: true,
      help: 'extract the frames from the video again, this many per second',
    },
    width: {
      value: 'PIXELS',
      isNumber: true,
      help: `width of these frames (${MAX_SEND_LONG_EDGE})`,
    },
  },
  failure: '[transcribe] failed:',
  // The numeric flags stay together in `more` and are still text here; positiveOr turns them into
  // numbers where they are used.
  async run({ corpus, root, model, ...more }) {
    if (!corpus) throw new Error('missing --corpus <id>');
    const googleApiKey = googleKey();
    if (!googleApiKey) throw new Error('GOOGLE_API_KEY required (current ASR is Gemini)');
    const paths = findBundle(corpus, root);
    // Comes before the extraction and the model calls, so that a folder that fails this check
    // costs neither time nor money.
    assertWritableFolder(paths.dir);
    const windowMs = positiveOr(more.windowMs, DEFAULT_WINDOW_MS);
    // Compared with undefined rather than tested for truth, so that an unusable rate such as 0
    // reaches the error in replaceFrames instead of being ignored.
    if (more.fps !== undefined) {
      await replaceFrames(paths, more.fps, positiveOr(more.width, MAX_SEND_LONG_EDGE));
    }

    const audio = await readWav(corpus, root);
    // Has to follow replaceFrames, which rewrites the index. Read earlier, it would list the
    // frames from before the extraction.
    const frames = await readFramesIndex(corpus, root);
    const windows = sliceStereoWindows(audio, windowMs);
    // One decimal is enough for the progress line: 90 seconds are shown as 1.5 minutes.
    const minutes = (wavSeconds(audio) / 60).toFixed(1);
    console.log(
      `[transcribe] ${corpus}: ${windows.length} × ${windowMs}ms windows (${minutes} min, ${frames.length} frames)`,
    );

    const events: WindowEvent[] = [];
    const utterances: AsrUtterance[] = [];
    let failure: string | undefined;
    for (const [index, { wavBuffer, startMs }] of windows.entries()) {
      // The start of the window picks the frame. Without a match the frame is left out of the
      // request; the comparison with undefined matters because 0 would be a usable number.
      const seq = nearestFrameSeq(frames, startMs);
      const heard = await runAsrWindow(
        {
          audioWavBase64: wavBuffer.toString('base64'),
          windowStartMs: startMs,
          ...(seq === undefined
            ? {}
            : { frameJpegBase64: await readFrameBase64(corpus, seq, root) }),
        },
        {
          googleApiKey,
          ...(model ? { model } : {}),
          telemetry: {
            // The check on the kind also narrows the type, so that only window events enter the
            // list. Other telemetry is dropped.
            async emit(event) {
              if (event.kind === 'live_asr_window') events.push(event);
            },
          },
        },
      );
      // Keeps the first failure that was reported. Later ones don't replace it, and it is shown
      // only if no window succeeds.
      failure ??= heard.modelFailure;
      utterances.push(...heard.utterances);
      process.stdout.write(
        `\r  window ${index + 1}/${windows.length} (+${heard.utterances.length} utt, ${utterances.length} total)   `,
      );
    }
    // The progress text returns to the start of its line and has no line break, so this one keeps
    // the next output from landing on top of it.
    console.log();

    const stats = transcriptionStats(events, utterances);
    // Single failures are tolerated: with 1 of 30 windows answered the file is still written. With
    // none answered, an earlier transcription stays as it was. A run without window events passes
    // this check.
    if (stats.windows > 0 && stats.okWindows === 0) {
      throw new Error(`no window was answered (${failure}), so nothing was written`);
    }
    const file = `${paths.dir}/transcript-current.json`;
    // The utterances are sorted by time in a copy, so the list behind the totals keeps its order
    // of arrival. An empty model name falls back to the configured one, as it does in the calls
    // above.
    await writeJsonFile(file, {
      meetingId: corpus,
      model: model || resolveAsrModel(process.env),
      windowMs,
      asrThinkingBudget: Number(process.env['KELVO_ASR_THINKING_BUDGET'] || 0),
      stats,
      utterances: utterances.toSorted((a, b) => a.tsMs - b.tsMs),
    });
    console.log(`[transcribe] ${utterances.length} utterances → ${file}`);
    console.log(
      `[stats] windows ${stats.okWindows}/${stats.windows} ok · reasoning ${stats.totalReasoningTokens} tok (thinking-fix check: want ≈0) · cost $${stats.totalCostUsd} · audio ${stats.sumAudioSec}s · ${stats.utteranceCount} utt (${stats.zarnUtterances} Zarn) · ${Object.keys(stats.speakers).length} speakers`,
    );
    console.log(`[speakers] ${JSON.stringify(stats.speakers)}`);
  },
});

/**
 * Extracts the frames first and then writes the index from what the extraction returned, so the
 * index describes the new frames. Both inputs are checked before anything in the bundle is
 * touched.
 */
async function replaceFrames(paths: CorpusPaths, rate: string, width: number): Promise<void> {
  // 0 is the fallback for a rate that positiveOr doesn't accept, which the next check turns into
  // an error. There is no default rate.
  const fps = positiveOr(rate, 0);
  if (fps === 0) throw new Error('--fps must be a positive number');
  if (!existsSync(paths.videoWebm)) {
    throw new Error(`--fps requires ${paths.videoWebm} — this bundle has no video.webm`);
  }
  const frames = await extractFramesFromVideo(paths.videoWebm, paths.framesDir, {
    fps,
    width,
    keepsTimes: true,
  });
  await writeJsonFile(paths.framesJson, frames, 0);
  console.log(
    `[transcribe] extracted ${frames.length} frames from video.webm (fps=${fps}, width=${width})`,
  );
}

/** Returns what a transcription has cost and found. */
function transcriptionStats(events: readonly WindowEvent[], utterances: readonly AsrUtterance[]) {
  // A figure that an event lacks counts as 0, so 120, nothing and 80 give 200. A total can
  // therefore be lower than what was really used.
  const sum = (valueOf: (event: WindowEvent) => number | undefined) =>
    events.reduce((total, event) => total + (valueOf(event) ?? 0), 0);
  // Windows are counted by their events, not by the slices of audio. Costs are added first and
  // rounded to six decimals afterwards, so that tiny amounts aren't lost one by one; 61,240 ms of
  // audio become 61.2 s.
  return {
    windows: events.length,
    okWindows: events.filter(({ ok }) => ok).length,
    totalReasoningTokens: sum(({ reasoningTokens }) => reasoningTokens),
    totalInputTokens: sum(({ inputTokens }) => inputTokens),
    totalOutputTokens: sum(({ outputTokens }) => outputTokens),
    totalCostUsd: roundTo(
      sum(({ estimatedCostUsd }) => estimatedCostUsd),
      6,
    ),
    sumAudioSec: roundTo(sum(({ audioDurationMs }) => audioDurationMs) / 1000, 1),
    utteranceCount: utterances.length,
    zarnUtterances: utterances.filter(({ isZarn }) => isZarn).length,
    speakers: countSpeakers(utterances),
  };
}
