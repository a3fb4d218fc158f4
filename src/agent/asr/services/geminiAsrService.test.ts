/*
 * Runs both Gemini transcription services through the real client against a scripted server, so
 * building the request and reading the answer are covered too. A test scripts its answers first,
 * then transcribes the shared window and checks the result or the recorded requests. The server
 * and the tunables overlay are shared by all tests and must be reset after each.
 */
import { afterAll, afterEach, expect, test, vi } from 'vitest';

import { geminiAnswer, geminiFailures } from '../../../../standins/models/gemini.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { createGoogleClient } from '../../../core/providers/google/client.ts';
import { setTunablesOverlay } from '../../../data/config/tunables.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { recordingOf } from '../audio/testAudio.ts';
import {
  createFusedGeminiAsrService,
  createGeminiAsrService,
  type FusedGeminiAsrOptions,
} from './geminiAsrService.ts';

const server = await startScriptedServer();
afterAll(() => server.close());
// Without this, requests of an earlier test would spoil the request counts and `requests[0]`, and
// a pushed thinking budget would carry over.
afterEach(() => {
  server.reset();
  setTunablesOverlay(undefined);
});

const client = createGoogleClient({ apiKey: 'key-of-the-test', baseUrl: server.url });
/**
 * The empty `env` keeps the variables of the machine that runs the tests out of the settings. The
 * options are spread last, so a test can still pass its own.
 */
const fused = (options: FusedGeminiAsrOptions = {}) =>
  createFusedGeminiAsrService({ client, env: {}, ...options });

const window = {
  audioWavBase64: recordingOf([30, 3000, 100], [30, 0, 2000]),
  frameJpegBase64: '/9j/',
  frameAgeMs: 45_000,
  names: ['Dora Quill'],
  terms: ['Kelvo'],
  windowStartMs: 1_000_000,
  selfName: 'Zed Park',
  priorTranscript: 'Dora Quill: Before.',
};

const answer = (said: object, usage = {}) => geminiAnswer({ text: JSON.stringify(said), usage });
/**
 * The `isSelf` flags contradict the recording, in which the second line belongs to the engineer's
 * channel. The `isZarn` of a result therefore shows whether the model or the audio was believed.
 */
const utterances = [
  { speaker: 'Dora Quill', text: 'Shall we ship it?', isSelf: true, offsetMs: 0 },
  { speaker: 'Zed Park', text: 'Yes.', isSelf: false, offsetMs: 3000 },
];

test('a window is one request with everything that is known about the meeting', async () => {
  const detect = { detected: true, topic: 'Shipping', materiality: 'high', affectsUser: true };
  server.script(
    answer({ utterances, tileNames: ['Dora Quill'], detect }, { input: 1000, output: 100 }),
  );
  const service = fused();
  expect(service.modelLabel).toBe('gemini-3-flash-preview');
  // Offsets become absolute times: 1,000,000 + 3000 = 1,003,000. Both `isZarn` values are the
  // reverse of the model's `isSelf`, because the channels decide.
  expect(await service.transcribeWindow(window)).toMatchObject({
    utterances: [
      { speaker: 'Dora Quill', text: 'Shall we ship it?', isZarn: false, tsMs: 1_000_000 },
      { speaker: 'Zed Park', text: 'Yes.', isZarn: true, tsMs: 1_003_000 },
    ],
    tileNames: ['Dora Quill'],
    detect,
    onsets: ['other', 'self'],
    channelHealth: { audioChannelHealth: 'stereo' },
    voicePrior: { wired: false, utterances: 2, asked: 0, rosterSize: 1 },
    usage: { inputTokens: 1000, outputTokens: 100 },
    estimatedCostUsd: expect.any(Number),
  });
  expect(server.requests).toHaveLength(1);
  // The pattern also fixes the order of the prompt's parts, from the engineer's name to the prior
  // transcript. Its `s` flag lets `.*` run across line breaks.
  expect(server.requests[0]?.json).toMatchObject({
    contents: [
      {
        role: 'user',
        parts: [
          { inlineData: { mimeType: 'audio/wav', data: window.audioWavBase64 } },
          { inlineData: { mimeType: 'image/jpeg', data: '/9j/' } },
          { text: expect.stringMatching(/"Zed Park".*45s old.*Dora Quill.*Kelvo.*Before\./s) },
        ],
      },
    ],
    generationConfig: {
      temperature: 0,
      responseMimeType: 'application/json',
      thinkingConfig: { thinkingBudget: 0 },
    },
  });
});

test('the plain service trusts the model and returns no verdict', async () => {
  // One answer for each of the two calls. The second is valid JSON but an array instead of an
  // object, and must give an empty transcript, not a rejection.
  server.script(answer({ utterances }), geminiAnswer({ text: '[]' }));
  const service = createGeminiAsrService({ client, env: { KELVO_ASR_MODEL: 'some-new-model' } });
  const result = await service.transcribeWindow(window);
  expect(result.utterances.map(({ isZarn }) => isZarn)).toEqual([true, false]);
  // A model without a price has no cost.
  expect(Object.keys(result)).toEqual(['utterances', 'usage']);
  expect(await service.transcribeWindow(window)).toMatchObject({ utterances: [] });
});

test('an unreadable answer still counts as paid for', async () => {
  server.script(geminiAnswer({ text: 'I am sorry', usage: { input: 1000 } }));
  // `toEqual` also rules out extra fields, so an unreadable answer carries no onsets or channel
  // health.
  expect(await fused().transcribeWindow(window)).toEqual({
    utterances: [],
    isUnreadable: true,
    tileNames: [],
    detect: { detected: false, affectsUser: false },
    usage: expect.objectContaining({ inputTokens: 1000 }),
    estimatedCostUsd: expect.any(Number),
  });
});

test('overlapping windows each have their own usage', async () => {
  const service = fused();
  let answerSlow = (): void => undefined;
  const slowAnswer = new Promise<void>((resolve) => (answerSlow = resolve));
  server.script(
    () => slowAnswer.then(() => answer({ utterances }, { input: 1 })),
    answer({ utterances }, { input: 2 }),
  );
  const slow = service.transcribeWindow(window);
  // The slow call must have taken the first scripted answer before the quick one starts. Otherwise
  // the quick call could receive the blocked answer, and the test would hang, because `answerSlow`
  // is called only after the quick call returns.
  await vi.waitFor(() => expect(server.requests).toHaveLength(1));
  const quick = await service.transcribeWindow(window);
  answerSlow();
  expect([(await slow).usage?.inputTokens, quick.usage?.inputTokens]).toEqual([1, 2]);
});

test('a failed call fails the window once, with its class', async () => {
  server.script(geminiFailures.invalidKey());
  // Turns the rejection into a value. Had the call succeeded, `failure` would be a transcript and
  // the check of its class would fail.
  const failure: unknown = await fused()
    .transcribeWindow(window)
    .catch((error: unknown) => error);
  expect(classifyLlmError(failure)).toBe('AUTH');
  // A single request shows that the failed call wasn't repeated.
  expect(server.requests).toHaveLength(1);
});

// An empty variable counts as unset, so the pushed 512 applies. "12abc" counts as set but isn't a
// number, so the budget falls to 0 and not back to 512.
test.each([
  [{}, undefined, 0],
  [{}, 512, 512],
  [{ KELVO_ASR_THINKING_BUDGET: '' }, 512, 512],
  [{ KELVO_ASR_THINKING_BUDGET: '0' }, 512, 0],
  [{ KELVO_ASR_THINKING_BUDGET: '-1' }, 512, -1],
  [{ KELVO_ASR_THINKING_BUDGET: '12abc' }, 512, 0],
])(
  'with %j and a pushed budget of %s, the thinking budget is %s',
  async (env, pushed, expected) => {
    setTunablesOverlay(pushed === undefined ? {} : { asr: { thinkingBudget: pushed } });
    server.script(answer({}));
    await fused({ env }).transcribeWindow(window);
    expect(server.requests[0]?.json).toMatchObject({
      generationConfig: { thinkingConfig: { thinkingBudget: expected } },
    });
  },
);

// Only the leading integer counts, so "1x" means channel 1, and "x" falls back to the default,
// also 1. Channel 2 matches neither speaker, so no line is marked as the engineer's.
test.each([
  ['0', [true, false]],
  ['1x', [false, true]],
  ['2', [false, false]],
  ['x', [false, true]],
])('reads the engineer’s channel from KELVO_ASR_SELF_CHANNEL=%s', async (value, isZarn) => {
  server.script(answer({ utterances }));
  const service = fused({ env: { KELVO_ASR_SELF_CHANNEL: value } });
  const result = await service.transcribeWindow(window);
  expect(result.utterances.map((utterance) => utterance.isZarn)).toEqual(isZarn);
});
