import { basename, dirname, join } from 'node:path';

import type { FusedWindowInput } from '../../agent/asr/perception/fusedRequest.ts';
import { DEFAULT_LOCAL_SERVER_URL } from '../../agent/asr/services/llamaServer.ts';
import type { CaptureDumpRow } from '../../agent/asr/window/dumpRow.ts';
import { clampTimerMs, envText } from '../../shared/env.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { openDump } from '../recordings/captureDumpReader.ts';
import { positiveOr, readNumber, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { localReplay, type ReplayWindow } from '../windowReplay/replayWindow.ts';
import {
  type ArmResult,
  describeWindows,
  scoreArm,
  scoreChannel,
  type ShadowWindow,
  stepOf,
} from '../windowReplay/shadowScore.ts';

const DEFAULT_TIMEOUT_MS = 180_000;
const DEFAULT_WINDOW_MS = 20_000;

await runCommand({
  path: import.meta.filename,
  about: `Tests a trained adapter for the local model on a recorded meeting: what it notices that the live
model didn't, and what it misses, compared with the same model without the adapter. Needs a running
llama-server with the adapter loaded.`,
  flags: {
    dump: { value: 'FILE', help: 'the recorded windows; required' },
    server: { value: 'URL', help: `the llama-server (KELVO_LLAMA_SERVER_URL, or port 8080)` },
    windowMs: { value: 'MS', help: 'time between the starts of two windows (as in the dump)' },
    out: { value: 'FOLDER', help: 'folder for the result (the dump’s folder)' },
    limit: { value: 'NUMBER', help: 'number of windows (all)' },
    timeoutMs: { value: 'MS', help: `time limit for each call (${DEFAULT_TIMEOUT_MS})` },
    loraScale: { value: 'NUMBER', help: 'strength of the adapter (1)' },
    skipBase: { help: 'skip the model without the adapter' },
  },
  failure: '[shadow-replay] failed:',
  async run({ dump: path, skipBase, ...more }) {
    if (!path) throw new Error('missing --dump <path to <meetingId>.jsonl>');
    const out = more.out ?? dirname(path);
    assertWritableFolder(out);
    const timeoutMs = clampTimerMs(positiveOr(more.timeoutMs, DEFAULT_TIMEOUT_MS));
    const serverUrl =
      more.server ?? envText(process.env, 'KELVO_LLAMA_SERVER_URL') ?? DEFAULT_LOCAL_SERVER_URL;
    const loraScale = readNumber(more.loraScale) ?? 1;
    const base = localReplay({ serverUrl, timeoutMs, loraScale: 0 });
    const lora = localReplay({ serverUrl, timeoutMs, loraScale });

    const dump = openDump(path);
    const limit = positiveOr(more.limit, Infinity);
    const chosen = dump.windows.slice(0, limit);
    const limited = limit < Infinity ? `/${dump.windows.length}` : '';
    console.log(
      `[shadow-replay] ${basename(path)}: ${chosen.length}${limited} windows · server=${serverUrl} · loraScale=${loraScale}${skipBase ? ' (base skipped)' : ''} · timeout ${timeoutMs / 1000}s/window`,
    );
    const starts = dump.windows.map(({ startMs }) => startMs);
    const firstMs = Math.min(...starts);
    const stepMs = positiveOr(more.windowMs, stepOf(starts) ?? DEFAULT_WINDOW_MS);

    const windows: ShadowWindow[] = [];
    let failure = '';
    const ask = async (replay: ReplayWindow, input: FusedWindowInput): Promise<ArmResult> => {
      const { result, failure: why } = await replay(input);
      if (result) return { utterances: result.utterances, detect: result.detect, failed: false };
      failure = why;
      return { utterances: [], failed: true };
    };
    for (const [index, { startMs, ...place }] of chosen.entries()) {
      const row = dump.read({ startMs, ...place });
      const input = inputOf(row);
      const [plain, tuned] = await Promise.all([
        skipBase ? { utterances: [], failed: false } : ask(base, input),
        ask(lora, input),
      ]);
      const window: ShadowWindow = {
        tMs: startMs,
        index: Math.round((startMs - firstMs) / stepMs),
        gemini: {
          utterances: row.geminiUtterances ?? [],
          detect: row.geminiDetect,
          failed: false,
        },
        base: plain,
        lora: tuned,
      };
      windows.push(window);
      const mark = ({ detect }: ArmResult) => (detect?.detected ? 'Y' : '·');
      process.stdout.write(
        `\r  ${index + 1}/${chosen.length}  gem:${mark(window.gemini)} base:${mark(plain)} lora:${mark(tuned)}${plain.failed || tuned.failed ? ' [win-fail]' : ''}      `,
      );
    }
    console.log();
    const failed = windows.filter((one) => one.base.failed || one.lora.failed).length;
    if (failed > 0) {
      console.log(`  ⚠ ${failed}/${windows.length} windows failed/timed-out (excluded from fires)`);
    }
    if (windows.every((one) => one.lora.failed)) {
      throw new Error(failure ? `no window was answered (${failure})` : `${path} has no windows`);
    }

    const summary = {
      base: scoreArm(windows, 'base'),
      lora: scoreArm(windows, 'lora'),
      channel: {
        gemini: scoreChannel(windows, 'gemini'),
        base: scoreChannel(windows, 'base'),
        lora: scoreChannel(windows, 'lora'),
      },
    };
    const entries = describeWindows(windows);
    const stem = basename(path, '.jsonl');
    const file = join(out, `shadow-${stem}.json`);
    await writeJsonFile(file, { summary, windows: entries });

    const { channel } = summary;
    const armLine = ({ fires, agree, extra, tolerant, miss }: typeof summary.base) =>
      `${fires} fires · agree ${agree} · extra ${extra} (±1-tol ${tolerant.extra}) · miss ${miss}`;
    const secondsOf = ({ tMs }: { tMs: number }) => (tMs / 1000).toFixed(0);
    console.log(
      [
        `\n── shadow-replay: ${stem} ──`,
        `  Gemini fired: ${summary.lora.geminiFires} windows (the live reference)`,
        `  BASE:  ${armLine(summary.base)}`,
        `  LoRA:  ${armLine(summary.lora)}`,
        '\n  CHANNEL (real stereo; NOT tuned by LoRA — base model + prompt using RIGHT=Zarn):',
        `    affectsUser MINE-rate (of detected):  gemini ${channel.gemini.mineRate} · base ${channel.base.mineRate} · lora ${channel.lora.mineRate}`,
        '      (mono failure was local≈1.0 vs gemini low — closer to gemini = stereo attribution working)',
        `    isZarn Zarn-share (of utterances):     gemini ${channel.gemini.zarnShare} · base ${channel.base.zarnShare} · lora ${channel.lora.zarnShare}`,
        "\n  READ THESE — LoRA's EXTRA cards (fired where Gemini didn't; useful or clutter?):",
        ...entries
          .filter(({ loraVsGemini }) => loraVsGemini.startsWith('EXTRA'))
          .map(
            (one) =>
              `    [${one.loraVsGemini}] t=${secondsOf(one)}s  ${one.lora?.mat}  "${one.lora?.topic}"`,
          ),
        "\n  LoRA MISSES (Gemini fired, LoRA didn't):",
        ...entries
          .filter(({ loraVsGemini }) => loraVsGemini === 'MISS')
          .map((one) => `    t=${secondsOf(one)}s  gemini "${one.gemini?.topic}"`),
        `\n  → ${file}`,
      ].join('\n'),
    );
  },
});

/** Returns what the live model was given, except for the glossary. */
function inputOf(row: CaptureDumpRow): FusedWindowInput {
  const { audioWavBase64, frameJpegBase64, names, selfName, priorTranscript } = row;
  return {
    audioWavBase64,
    names,
    windowStartMs: row.windowStartMs,
    alreadySurfacedTitles: row.alreadySurfacedTitles,
    ...(frameJpegBase64 ? { frameJpegBase64 } : {}),
    ...(selfName ? { selfName } : {}),
    ...(priorTranscript ? { priorTranscript } : {}),
  };
}
