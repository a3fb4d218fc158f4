/*
 * Runs the evaluateDetect command against two scripted model servers, one answering as the control
 * and one as the candidate. Both servers derive their verdicts from the fixtures, so a test sets
 * the hit rate by saying how many windows are answered wrongly. The shared variables isRefused and
 * wrong are read when a request arrives, which lets a test change them between two runs; they are
 * reset before each test.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import { anthropicAnswer, anthropicFailures } from '../../../standins/models/anthropic.ts';
import { geminiAnswer, readGemini } from '../../../standins/models/gemini.ts';
import {
  type ScriptedServer,
  startScriptedServer,
} from '../../../standins/models/scriptedServer.ts';
import { DETECT_FIXTURES } from '../detect/detectFixtures.ts';
import { runTool } from '../toolkit/testTool.ts';

/** Right about every window except the first `wrong` ones. */
const verdictOn = (prompt: string, wrong: number): string => {
  const index = DETECT_FIXTURES.findIndex((one) => prompt.includes(one.transcriptWindow));
  const expected = DETECT_FIXTURES[index]?.expectedDetected;
  // The fixture's position decides: with wrong = 3, indexes 0 to 2 get the opposite verdict and 3
  // to 14 the expected one, which makes 12 hits out of 15.
  const detected = index < wrong ? !expected : expected;
  return JSON.stringify({ detected, topic: detected ? 'Topic' : '', type: 'context' });
};

let anthropic: ScriptedServer;
let google: ScriptedServer;
let isRefused = false;
let wrong = 3;

beforeAll(async () => {
  anthropic = await startScriptedServer({
    usually: ({ body }) =>
      isRefused
        ? anthropicFailures.invalidKey()
        : anthropicAnswer({ text: verdictOn(promptIn(body), 3) }),
  });
  google = await startScriptedServer({
    usually: (request) =>
      geminiAnswer({ text: verdictOn(readGemini(request)?.userTexts.join('') ?? '', wrong) }),
  });
});
afterAll(() => Promise.all([anthropic.close(), google.close()]));
beforeEach(() => {
  isRefused = false;
  wrong = 3;
});

const promptIn = (body: Buffer): string =>
  (JSON.parse(body.toString()) as { messages: { content: string }[] }).messages[0]?.content ?? '';

/**
 * The test's own keys are spread last, so they replace the blank ones.
 */
const run = (env: Record<string, string>) =>
  runTool('evaluateDetect', [], {
    ANTHROPIC_API_KEY: '',
    CLAUDE_API_KEY: '',
    GOOGLE_GENERATIVE_AI_API_KEY: '',
    ANTHROPIC_BASE_URL: anthropic.url,
    GOOGLE_GEMINI_BASE_URL: google.url,
    ...env,
  });

const keys = { ANTHROPIC_API_KEY: 'k', GOOGLE_GENERATIVE_AI_API_KEY: 'k' };

test('a candidate passes with twelve out of fifteen, if it is as good as the control', async () => {
  const even = await run(keys);
  expect(even).toMatchObject({ code: 0, stdout: expect.stringContaining('GATE PASSED') });
  expect(even.stdout).toContain('Hit rate: 0.80 (12/15)');
  // Four wrong windows leave 11/15 = 0.73, below both the minimum of 0.75 and the control's 0.80.
  // The candidate therefore fails alone and in the comparison, which are the two checks in the
  // message.
  wrong = 4;
  const worse = await run(keys);
  expect(worse).toMatchObject({ code: 1, stderr: expect.stringContaining('2 of the checks') });
  expect(worse.stdout).toContain('GATE FAILED');
});

test('without keys nothing is asked, and nobody passes if the control is refused', async () => {
  const skipped = await run({ GOOGLE_API_KEY: 'k' });
  expect(skipped.code).toBe(0);
  expect(skipped.stdout.match(/SKIPPED/g)).toHaveLength(3);
  isRefused = true;
  const refused = await run(keys);
  expect(refused).toMatchObject({ code: 1, stdout: expect.stringContaining('no verdict') });
  expect(refused.stdout).not.toContain('GATE PASSED');
});
