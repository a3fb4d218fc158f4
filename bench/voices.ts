/*
 * Measures loading the speaker model, recognising voices in a window, looking up a voice among
 * many people, and the memory that the model and a replay take. The steps share a temporary folder
 * and a database: the model must be written before anything loads it, and the people enrolled
 * before voices are looked up among them. The memory figures come from child processes, each of
 * which sends one message. The database is closed before its folder is removed.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';

import { loudVoices } from '../src/agent/asr/audio/voicedFrames.ts';
import { readWav } from '../src/agent/asr/audio/wav.ts';
import { identifyWindowVoices } from '../src/agent/asr/perception/windowVoices.ts';
import { createSpeakerEmbedder } from '../src/agent/speaker/speakerEmbedder.ts';
import { testBackgroundEmbedder } from '../src/agent/speaker/testEmbedderThread.ts';
import { tone } from '../src/agent/speaker/testSpeakerModel.ts';
import { createVoiceprintStore } from '../src/agent/speaker/voiceprintStore.ts';
import { createVoicePriorSessions } from '../src/agent/speaker/voicePriorSessions.ts';
import { type MemoryDb, openDatabase } from '../src/data/memory/database.ts';
import { encodeWav } from '../src/shared/encodeWav.ts';
import { percentile } from '../src/shared/figures.ts';
import type { Report } from './report.ts';
import { longestBlock } from './shared/longestBlock.ts';
import { writeHourCorpus } from './voices/hourCorpus.ts';
import { writeRealSizeModel } from './voices/realSizeModel.ts';
import type { ReplayFigures } from './voices/replayProcess.ts';

const WINDOWS = 10;
const WINDOW_SECONDS = 30;
const LINE_SECONDS = 5;
const PEOPLE = 500;

/** How much it costs a live meeting to recognise voices, with a model as large as the real one. */
export default async function benchVoices(report: Report): Promise<void> {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-voices-'));
  const db = openDatabase(join(folder, 'store.db'));
  try {
    const modelPath = writeRealSizeModel(join(folder, 'model.onnx'));
    enrolPeople(db);
    await benchWindows(report, modelPath, db);
    benchIdentify(report, db);
    report('extractor.memory', (await embedderBytes(modelPath)) / 2 ** 20, 'MB');
    const replay = await replayHour(join(folder, 'hour'), modelPath);
    report('replay.embeds', replay.embedsPerSpan);
    report('replay.memory', replay.grownBytes / 2 ** 20, 'MB');
  } finally {
    db.close();
    await rm(folder, { recursive: true });
  }
}

/** Somebody at the far end is speaking all the time. The ratio compares with the model's own work. */
async function benchWindows(report: Report, modelPath: string, db: MemoryDb): Promise<void> {
  // This model runs in this process and later serves as the yardstick for the ratio; the windows
  // themselves go through the background embedder.
  const { result: model, ms: loadMs } = timed(() => createSpeakerEmbedder(modelPath));
  report('extractor.load', loadMs, 'ms');
  const embedder = await testBackgroundEmbedder(dirname(modelPath), modelPath);
  const sessions = createVoicePriorSessions(async () => db, embedder);
  const samples = new Int16Array(2 * 16_000 * WINDOW_SECONDS);
  // The samples of the two channels alternate, so writing to the even places fills the first
  // channel and leaves the second silent.
  tone(300, WINDOW_SECONDS).forEach((value, at) => (samples[at * 2] = value * 32_767));
  const wav = readWav(encodeWav({ samples, sampleRate: 16_000, channels: 2 }));
  // A window's channels are measured before its voices.
  if (wav) loudVoices(wav);
  const line = tone(300, LINE_SECONDS);
  // Six lines follow each other without a gap, at 0, 5, 10, 15, 20 and 25 seconds, and cover the
  // whole window.
  const lines = Array.from({ length: WINDOW_SECONDS / LINE_SECONDS }, (_, index) => ({
    speaker: 'Dora',
    text: '',
    isZarn: false,
    tsMs: index * LINE_SECONDS * 1000,
  }));
  async function listen(): Promise<void> {
    const prior = await sessions.voicePriorFor('u', 'm');
    // In between, a model transcribes the window.
    await nextTurn();
    const { identities } = await identifyWindowVoices(wav, lines, 0, 1, prior);
    // A line that is skipped costs next to nothing and would make the figures look better than
    // they are.
    if (identities.includes(null)) throw new Error('a line was not compared');
  }

  const blocks: number[] = [];
  const ratios: number[] = [];
  // Each window is heard twice, once for its longest block and once for its total time, with the
  // bare model timed in between on the same number of lines. If the model alone takes 200 ms and
  // listening takes 240, the ratio is 1.2.
  for (let window = 0; window < WINDOWS; window += 1) {
    blocks.push(await longestBlock(listen));
    const alone = timed(() => lines.forEach(() => model?.embed(line, 16_000)));
    const start = performance.now();
    await listen();
    ratios.push((performance.now() - start) / alone.ms);
  }
  await embedder.stop();
  // For blocks the worst window counts, since one long pause is enough to disturb a meeting; for
  // the ratio, the median.
  report('voices.block', Math.max(...blocks), 'ms');
  report('voices.ratio', percentile(ratios, 0.5));
}

function benchIdentify(report: Report, db: MemoryDb): void {
  const store = createVoiceprintStore(db);
  // Each lookup gets a new random voice, and making it is part of the measured time.
  const times = Array.from({ length: 200 }, () => timed(() => store.identify('u', voice())).ms);
  report(`identify.${PEOPLE}`, percentile(times, 0.95), 'ms');
}

function enrolPeople(db: MemoryDb): void {
  const store = createVoiceprintStore(db);
  // One transaction holds all 1,000 proposals and 500 confirmations, which saves a commit for each
  // of them.
  db.transaction(() => {
    for (let person = 0; person < PEOPLE; person += 1) {
      const named = { name: `Person ${person}`, vec: voice(), seconds: 30 };
      // The same voice is proposed from two meetings before the name is confirmed.
      for (const meetingId of ['a', 'b'] as const)
        store.proposeEnrolment({ userId: 'u', ...named, meetingId });
      store.confirmEnrolment('u', named.name);
    }
  })();
}

/**
 * The values lie around zero, so two random voices of this many dimensions are almost at right
 * angles and hardly resemble each other.
 */
function voice(): Float32Array {
  return Float32Array.from({ length: 192 }, () => Math.random() - 0.5);
}

/** In a separate process, so that nothing else adds to its memory. */
async function embedderBytes(modelPath: string): Promise<number> {
  const script = join(import.meta.dirname, 'voices', 'embedderMemory.ts');
  const [bytes] = (await once(fork(script, [modelPath]), 'message')) as [number];
  return bytes;
}

/** Like a developers' tool that replays a recording, including the speaker model that it loads. */
async function replayHour(corpus: string, modelPath: string): Promise<ReplayFigures> {
  await writeHourCorpus(corpus);
  // The child finds the corpus and the model through its environment. Its normal output is
  // dropped, its errors stay visible, and the ipc channel carries the figures back.
  const child = fork(join(import.meta.dirname, 'voices', 'replayProcess.ts'), [corpus], {
    env: { ...process.env, KELVO_CORPUS_ROOT: corpus, KELVO_TITANET_MODEL: modelPath },
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  });
  const [figures] = (await once(child, 'message')) as [ReplayFigures];
  return figures;
}

/**
 * Only for synchronous work: given an async function, it would stop the clock when the promise is
 * returned.
 */
function timed<Result>(work: () => Result): { result: Result; ms: number } {
  const start = performance.now();
  const result = work();
  return { result, ms: performance.now() - start };
}
