/** What the program adds to the model call of a live window, from the page's request to its answer. */
import { fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { readWav } from '../src/agent/asr/audio/wav.ts';
import { registerLiveAsrIpc } from '../src/agent/asr/channels.ts';
import { createTranscriptKeeper } from '../src/agent/asr/window/transcriptKeeper.ts';
import { createTestRouter } from '../src/bridge/testRouter.ts';
import { createTelemetry } from '../src/core/telemetry/eventLog.ts';
import { createMemoryManager } from '../src/data/memory/memoryManager.ts';
import { createCaptureDump } from '../src/data/recording/captureDump.ts';
import { createFrameStore } from '../src/data/recording/savedFrames.ts';
import { createDetectFrameCache } from '../src/data/screen/detectFrameCache.ts';
import { encodeWav } from '../src/shared/encodeWav.ts';
import { percentile } from '../src/shared/figures.ts';
import { readRecording } from '../standins/sampleMeeting/recording.ts';
import type { Report } from './report.ts';
import { longestBlock } from './shared/longestBlock.ts';
import { memoryInUse } from './shared/memoryInUse.ts';

const WINDOW_S = 30;
/**
 * 3600 / 30 = 120 windows.
 */
const WINDOWS_AN_HOUR = 3600 / WINDOW_S;
const WARM_UP = 10;
const FRAME_BYTES = 300_000;

/**
 * Sends an hour's windows through the live channel twice, first without recording and then with
 * it. Each pass has its own folder and handlers, and the memory in use is compared before and
 * after its 120 windows.
 */
export default async (report: Report): Promise<void> => {
  // A process of its own, so that the model's work neither blocks this event loop nor counts as
  // this process's memory.
  const model = fork(join(import.meta.dirname, 'transcription/modelProcess.ts'));
  const [url] = (await once(model, 'message')) as [string];
  // Directs the Gemini client to the local model, and has to be set before the first window is
  // sent.
  process.env['GOOGLE_GEMINI_BASE_URL'] = url;
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-bench-'));
  const audio = await readWindow();
  const log = console.log;
  try {
    for (const records of ['off', 'on'] as const) {
      const suffix = records === 'on' ? '.recorded' : '';
      const capture = openCapture(join(folder, records), audio, records === 'on');
      const ms: number[] = [];
      const blocks: number[] = [];
      console.log = () => undefined;
      // Ten windows before the first look at the memory, so that one-time costs such as caches and
      // compiled code don't pass for growth.
      for (let n = 0; n < WARM_UP; n += 1) await capture.send(capture.window(n));
      const before = await memoryInUse();
      for (let n = 0; n < WINDOWS_AN_HOUR; n += 1) {
        // Built before the clock starts, because its random image and copied audio are the bench's
        // work. Numbers continue after the warm-up, from 10 to 129.
        const window = capture.window(WARM_UP + n);
        const startedAt = performance.now();
        // Gives two figures from one request: the longest block inside it, and the whole duration
        // measured around it.
        blocks.push(await longestBlock(() => capture.send(window)));
        ms.push(performance.now() - startedAt);
        // Rows still being written would slow down the next window, so they finish here, outside
        // the measured time.
        await capture.isRecorded();
      }
      const after = await memoryInUse();
      // Restored before the figures, because `report` prints with `console.log` itself.
      console.log = log;
      report(`window.overhead${suffix}`, percentile(ms, 0.5), 'ms');
      report(`window.block${suffix}`, percentile(blocks, 0.5), 'ms');
      report(`hour.growth${suffix}`, (after - before) / 1e6, 'MB');
    }
  } finally {
    // Needed here too, since a window that fails would leave the log silenced.
    console.log = log;
    model.kill();
    await rm(folder, { recursive: true, force: true, maxRetries: 3 });
  }
};

/**
 * Sends a capture's windows like the page does. With `isRecorded`, everything is also written to disk.
 */
function openCapture(folder: string, audio: string, isRecorded: boolean) {
  // Memory without a backend: there is no token, and the address is a local port where normally
  // nothing listens.
  const memory = createMemoryManager({
    userDataDir: folder,
    webAppUrl: 'http://127.0.0.1:1',
    account: { tokenFor: async () => undefined },
  });
  const dump = createCaptureDump(join(folder, 'dump'));
  const rows: Promise<void>[] = [];
  const router = createTestRouter();
  registerLiveAsrIpc(router, {
    telemetry: createTelemetry(folder),
    emitCaptureSession: () => undefined,
    keyStore: { get: () => 'key-of-the-bench' },
    getMemory: () => memory,
    keeper: createTranscriptKeeper(),
    mayUseScreen: () => true,
    detectFrameCache: createDetectFrameCache(),
    frameStore: createFrameStore({ root: join(folder, 'frames'), enabled: isRecorded }),
    captureDump: {
      // Passes the row on and returns the same promise, so the handler notices no difference,
      // while `rows` lets the bench wait for the write.
      append(...row) {
        const written = dump.append(...row);
        rows.push(written);
        return written;
      },
    },
    env: { KELVO_CAPTURE_DUMP: isRecorded ? '1' : '0' },
  });
  return {
    /** A real window has half a minute until the next one arrives. */
    isRecorded: () => Promise.all(rows.splice(0)),
    send: (window: object) => router.request('live-asr:window', window),
    // The index sets both the id and the start: window 3 begins 90,000 ms after window 0.
    window: (index: number) => ({
      requestId: String(index),
      userId: 'user',
      meetingId: 'meeting',
      // Each window's strings are new, like those that arrive over the bridge.
      audioWavBase64: Buffer.from(audio, 'latin1').toString('latin1'),
      frameJpegBase64: randomBytes(FRAME_BYTES).toString('base64'),
      windowStartMs: Date.UTC(2026, 5, 2) + index * WINDOW_S * 1000,
      selfName: 'Sam Holt',
    }),
  };
}

/** Returns the first half minute of the sample meeting, in base64. */
async function readWindow(): Promise<string> {
  const recording = readWav(await readRecording());
  if (!recording) throw new Error("The sample meeting isn't a WAV file.");
  const { sampleRate, channels, samples } = recording;
  // The samples of all channels lie in one array, so the count is multiplied by the channels: at
  // 16,000 Hz in stereo, 30 × 16,000 × 2 = 960,000. A shorter recording is taken whole, as
  // `subarray` stops at the end.
  const window = samples.subarray(0, WINDOW_S * sampleRate * channels);
  return encodeWav({ samples: window, sampleRate, channels }).toString('base64');
}
