/*
 * Drives whole browse runs with a fake page and a fake model, and checks how each one ends, what
 * the model was sent and how long the loop waited between tries. The helper `run` records requests
 * and delays while the loop works, so that a test can compare them with the result afterwards.
 * Options passed to it replace its defaults, even the model itself. The last tests call the answer
 * parser and the error rules directly.
 */
import { expect, onTestFinished, test, vi } from 'vitest';

import type { UnknownRecord } from '../../../shared/input.ts';
import type { BrowserDriver } from '../driver/browserDriver.ts';
import { parseAnswer } from './answer.ts';
import type { BrowseLoopOptions } from './browseRun.ts';
import type { InteractionRequest } from './interactions.ts';
import { classifyInteractionError, retryDelayMs } from './modelErrors.ts';
import { runBrowseLoop } from './runBrowseLoop.ts';

const ANSWER = { output_text: 'ANSWER: 42\nSOURCE: Orders\nCONFIDENCE: low' };
const usage = { total_input_tokens: 1_000, total_output_tokens: 10, total_thought_tokens: 20 };
/**
 * Each call counts as one step, and a reply with calls keeps the conversation going.
 */
const scrolls = (count = 1): UnknownRecord => ({
  id: 'i',
  usage,
  steps: Array.from({ length: count }, (_, id) => ({ type: 'function_call', id, name: 'wait' })),
});

/**
 * Runs on a page that does nothing, with a model that returns these replies and then repeats the last
 * one.
 */
async function run(
  says: readonly (UnknownRecord | Error)[],
  options: Partial<BrowseLoopOptions> = {},
  pageText = '',
) {
  const driver: BrowserDriver = {
    evaluate: () => Promise.resolve(pageText as never),
    click: async () => undefined,
    move: async () => undefined,
    wheel: async () => undefined,
    type: async () => undefined,
    press: async () => undefined,
    goto: async () => undefined,
    back: async () => undefined,
    forward: async () => undefined,
    screenshot: async (type) => Buffer.from(type),
    url: async () => 'https://a.test/',
    wait: async () => undefined,
  };
  const requests: InteractionRequest[] = [];
  const slept: number[] = [];
  const result = await runBrowseLoop({
    model: 'gemini-3.8-flash',
    question: 'How many?',
    today: '30 December 2026',
    allowedHosts: ['a.test'],
    driver,
    async create(request) {
      // The number of earlier requests picks the reply, so it is read before this request is
      // added. With two replies, the third request gets the second one again.
      const said = says[Math.min(requests.length, says.length - 1)]!;
      requests.push(request);
      if (said instanceof Error) throw said;
      return said;
    },
    // Delays are only noted, so retries take no real time.
    sleep: async (ms) => void slept.push(ms),
    ...options,
  });
  return { result, requests, slept };
}
const screenshots = ({ input }: InteractionRequest): string[] =>
  JSON.stringify(input).match(/image\/\w+/g) ?? [];

test('an immediate answer costs one call', async () => {
  const { result, requests } = await run([{ ...ANSWER, usage }], { timezone: 'Europe/Oslo' });
  // Thinking counts as output, so 10 + 20 gives 30 tokens.
  expect(result).toMatchObject({
    outcome: 'answered',
    steps: 0,
    inputTokens: 1_000,
    outputTokens: 30,
  });
  expect(result.parsed).toEqual({ answer: '42', source: 'Orders', confidence: 'low' });
  expect(result.costUsd).toBeCloseTo(0.000863, 6);
  expect(requests[0]?.input[0]).toEqual({
    type: 'text',
    text: 'Question: How many?\n(Today is 30 December 2026. Timezone: Europe/Oslo.)',
  });
});

test('when a run reaches a limit, the model is asked once to answer from what it has seen', async () => {
  // The limit is checked between turns, not between calls. Two turns of three calls make 6 steps
  // despite the cap of 4: after the first, 1 step is left, and after the second, the third request
  // demands an answer. The model calls actions again, so the run ends without one.
  const endless = await run([scrolls(3)], { caps: { maxSteps: 4 } });
  expect(endless.result).toMatchObject({ outcome: 'no_answer', steps: 6, text: '' });
  expect(endless.requests.map((request) => screenshots(request).length)).toEqual([1, 1, 1]);
  expect(JSON.stringify(endless.requests[1]?.input)).toContain('Budget: 1 actions and');
  expect(JSON.stringify(endless.requests[2]?.input)).toContain('Budget exhausted');
  // The first reply already costs more than the cap, so the second request is the forced one.
  const frugal = await run([scrolls(), ANSWER], { caps: { maxUsd: 0.0001 } });
  expect(frugal.result).toMatchObject({ outcome: 'forced_answer', steps: 1 });
  // With no time at all, even the first request is forced. The extra time for the last turn still
  // lets the model answer.
  const late = await run([ANSWER], { caps: { maxWallMs: 0 } });
  expect(late.result.outcome).toBe('forced_answer');
});

test('a filter that refuses a screenshot gets another one, and after that the page’s text is used', async () => {
  const refusal = new Error('400 Blocked due to safety violations');
  const { result, requests, slept } = await run([refusal], {}, `a\n\n  ${'b'.repeat(7_000)}`);
  // The JPEG comes after the second refusal: attempts 0 and 1 send the PNG, attempts 2 and 3 the
  // JPEG, and then the retries are used up.
  expect(requests.flatMap(screenshots)).toEqual([
    'image/png',
    'image/png',
    'image/jpeg',
    'image/jpeg',
  ]);
  expect(slept).toEqual([1_000, 1_000, 1_000]);
  // Without the blank line and the indentation, 7,002 characters remain. The cap of 6,000 keeps
  // `a`, the line break and 5,998 letters, which leaves 1,002 cut.
  expect(result).toMatchObject({
    outcome: 'page_text',
    pageText: `a\n${'b'.repeat(5_998)}`,
    pageTextCutChars: 1_002,
    retriesByKind: { safety: 3 },
  });
  // A page without text can't stand in for an answer, so the failure remains the outcome.
  expect((await run([refusal])).result.outcome).toBe('api_error');
});

test('failed calls to the model are retried only if that can help', async () => {
  const passing = await run([new Error('503 overloaded'), ANSWER]);
  expect([passing.result.outcome, passing.slept]).toEqual(['answered', [2_000]]);
  // An empty reply is retried like a broken connection, but its tokens still count. The answer has
  // no usage, so the 1,000 come from the empty reply.
  const silent = await run([{ usage, steps: [] }, ANSWER]);
  expect(silent.result).toMatchObject({ outcome: 'answered', inputTokens: 1_000 });
  const wrongKey = await run([new Error('400 API key not valid')]);
  expect([wrongKey.result, wrongKey.requests.length]).toMatchObject([
    { outcome: 'api_error', error: '400 API key not valid' },
    1,
  ]);
});

test('if the model never answers, the run ends when its time is up or when it is stopped', async () => {
  const never = { create: () => new Promise(() => undefined) };
  const stop = new AbortController();
  const stopped = run([], { ...never, signal: stop.signal });
  setTimeout(() => stop.abort(), 20);
  expect((await stopped).result.outcome).toBe('cancelled');
  // A stopped run doesn't wait for the engineer either, who is being asked about the page's new site.
  const asked = new AbortController();
  const { result } = await run([scrolls()], {
    signal: asked.signal,
    allowedHosts: [],
    // The page's host isn't on the empty list, so the loop asks about it. This promise stays open,
    // and the run can end only because asking aborts it.
    requestHost: () => new Promise(() => asked.abort()),
  });
  expect(result.outcome).toBe('cancelled');

  // The limit of a single call comes from `AbortSignal.timeout`, which these fake timers don't
  // control. It is the deadline of the whole run that ends the wait here.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const slow = run([], never);
  await vi.advanceTimersByTimeAsync(5 * 60_000);
  expect((await slow).result.outcome).toBe('no_answer');
});

test('an action that the model’s own policy calls consequential ends the run', async () => {
  const args = { safety_decision: { decision: 'require_confirmation', explanation: 'It pays.' } };
  const pay = { type: 'function_call', id: '1', name: 'click', arguments: { x: 1, y: 1, ...args } };
  // The first call ends the run, so the second is neither carried out nor counted, and no results
  // go back to the model.
  const { result, requests } = await run([{ steps: [pay, pay] }]);
  expect(requests).toHaveLength(1);
  expect(result).toMatchObject({
    outcome: 'declined',
    steps: 1,
    blocksByReason: { safety_decision: 1 },
    parsed: { confidence: 'high', answer: expect.stringContaining('It pays.') },
  });
});

test('the time that the engineer takes to decide doesn’t count towards the run', async () => {
  const navigate = {
    type: 'function_call',
    name: 'navigate',
    arguments: { url: 'https://b.test' },
  };
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
  const { result } = await run([{ steps: [navigate] }, ANSWER], {
    caps: { maxWallMs: 200 },
    async requestHost() {
      // The decision takes twice the run's 200 ms. If it counted, the next turn would be forced
      // and the outcome would be `forced_answer`.
      await vi.advanceTimersByTimeAsync(400);
      return true;
    },
  });
  expect(result.outcome).toBe('answered');
});

test('a page that goes elsewhere too late doesn’t undo the action that has already left it', async () => {
  // The page itself is still on an allowed host, so the loop drops the blocked address without
  // asking. Otherwise the refusal would be counted as a block.
  const { result } = await run([scrolls(), ANSWER], {
    takeBlockedUrl: () => 'https://b.test/',
    requestHost: () => Promise.resolve(false),
  });
  expect(result).toMatchObject({ outcome: 'answered', blocksByReason: {} });
});

test('action names that the model makes up aren’t counted separately', async () => {
  // Every plain object inherits `constructor`, so a careless lookup would take it for a known
  // name.
  const called = ['wait', 'open_salaries_of_ada', 'constructor'];
  const steps = called.map((name) => ({ type: 'function_call', name }));
  const { result } = await run([{ steps }, ANSWER]);
  expect(result.actionsByName).toEqual({ wait: 1, other: 2 });
});

test('the answer is found in replies the way models write them', () => {
  expect(parseAnswer('**ANSWER:** 42\r\nusers\n\n SOURCE: Home\nCONFIDENCE: High, read')).toEqual({
    answer: '42\nusers',
    source: 'Home',
    confidence: 'high',
  });
  // An unknown level isn't read as a confidence, so its line stays in the answer.
  expect(parseAnswer('answer: a\nCONFIDENCE: moderate')).toEqual({
    answer: 'a\nCONFIDENCE: moderate',
    source: '',
    confidence: 'none',
  });
  expect(parseAnswer(' **No** idea ')).toMatchObject({ answer: '**No** idea', source: '' });
  // An empty answer must not swallow the line after it.
  expect(parseAnswer('ANSWER:\nSOURCE: x')).toMatchObject({ answer: '', source: 'x' });
});

// The columns are the message, its kind and the delays for attempts 0 to 3. The first message also
// contains a transient code, so it shows that the safety check comes first. The timeout message is
// what a call gets when its own time limit fires.
test.each([
  ['503: safety violations', 'safety', [1_000, 1_000, 1_000, -1]],
  ['fetch failed', 'transient', [2_000, 4_000, 8_000, -1]],
  ['terminated', 'transient', [2_000, 4_000, 8_000, -1]],
  ['The operation was aborted due to timeout', 'transient', [2_000, 4_000, 8_000, -1]],
  ['400 API key not valid', 'fatal', [-1, -1, -1, -1]],
] as const)('classifies the error "%s" as %s', (message, kind, delays) => {
  expect(classifyInteractionError(message)).toBe(kind);
  expect(delays.map((_, attempt) => retryDelayMs(kind, attempt))).toEqual(delays);
});
