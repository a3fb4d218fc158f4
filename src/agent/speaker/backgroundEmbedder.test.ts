/*
 * Runs the background embedder with model files that are present, broken, late or crashed into.
 * Each test has a folder of its own, so no model is left over from another, and the console is
 * replaced so that warnings can be counted.
 */
import { writeFileSync } from 'node:fs';
import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';

import { afterEach, beforeEach, expect, inject, it, vi } from 'vitest';

import { testBackgroundEmbedder } from './testEmbedderThread.ts';
import { tone, writeSpeakerModel } from './testSpeakerModel.ts';
import { dotProduct } from './voiceVectors.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(inject('buildFolder'), 'voices-'));
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
});
afterEach(() => vi.restoreAllMocks());

/** An earlier test's warm-up may still be trying, and warn of that. */
const warningsWith = (words: string): string[] =>
  vi
    .mocked(console.warn)
    .mock.calls.map(String)
    .filter((text) => text.includes(words));

// The span of 0 seconds yields null but keeps its place between the other two.
it('answers in order, and everything that was asked before it stops', async () => {
  const embedder = await testBackgroundEmbedder(folder, writeSpeakerModel(join(folder, 'a.onnx')));
  const order: number[] = [];
  const answers = [3, 0, 1].map(async (seconds, index) => {
    const span = await embedder.embed(tone(300 + 1000 * index, seconds), 16_000);
    order.push(index);
    return span;
  });
  // Called while all three questions are still open: the stop message queues behind them, so they
  // are answered first.
  await embedder.stop();
  const [first, nothing, last] = await Promise.all(answers);
  expect(order).toEqual([0, 1, 2]);
  // The samples' buffer is handed to the thread, so this compares what came back with a newly made
  // tone.
  expect(first?.samples).toEqual(tone(300, 3));
  expect(nothing).toBeNull();
  expect(dotProduct(first?.vec ?? tone(0, 0), last?.vec ?? tone(0, 0))).toBeLessThan(0.1);
  // After a stop nothing starts the thread again.
  expect([embedder.load(), await embedder.embed(tone(300, 1), 16_000)]).toEqual([false, null]);
});

it('a model that can’t be loaded is tried once', async () => {
  const modelPath = join(folder, 'text.onnx');
  writeFileSync(modelPath, 'not a model');
  const embedder = await testBackgroundEmbedder(folder, modelPath);
  // Both are true because only the file's presence is known so far; whether it loads shows in the
  // thread.
  expect([embedder.hasModel(), embedder.load()]).toEqual([true, true]);
  expect(await embedder.embed(tone(300, 1), 16_000)).toBeNull();
  // The thread's exit marks the model unusable before it answers the open question with null, so
  // both are false by now.
  expect([embedder.hasModel(), embedder.load()]).toEqual([false, false]);
  expect(warningsWith('no TitaNet')).toHaveLength(1);
});

it('a model that arrives while the program is running is used from the next window on', async () => {
  const modelPath = join(folder, 'late.onnx');
  const embedder = await testBackgroundEmbedder(folder, modelPath);
  // A missing file, unlike a broken one, isn't remembered: the next call looks again.
  expect([embedder.hasModel(), await embedder.embed(tone(300, 1), 16_000)]).toEqual([false, null]);
  writeSpeakerModel(modelPath);
  expect(embedder.hasModel()).toBe(true);
  expect(await embedder.embed(tone(300, 1), 16_000)).not.toBeNull();
  await embedder.stop();
});

it('a thread that crashes costs only the voices it was asked about, every time', async () => {
  const embedder = await testBackgroundEmbedder(folder, writeSpeakerModel(join(folder, 'b.onnx')));
  const ask = async (samples = tone(300, 1)) => (await embedder.embed(samples, 16_000)) !== null;
  // Its buffer stays behind when it is sent, so the thread has none to return.
  const bad = () => Object.assign(Object.create({ buffer: new ArrayBuffer(1) }), { length: 0 });
  // The second round shows that a restarted thread can crash and be replaced as well.
  for (let crash = 1; crash <= 2; crash += 1) {
    expect(await ask()).toBe(true);
    // Both questions wait on the same thread, so the good one is lost with the bad one.
    expect(await Promise.all([ask(bad()), ask()])).toEqual([false, false]);
    expect(warningsWith('the speaker model failed')).toHaveLength(crash);
  }
  expect(await ask()).toBe(true);
  await embedder.stop();
});
