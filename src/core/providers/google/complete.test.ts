/*
 * Drives the completion function through the real Gemini client against a scripted server, so that
 * the tests see both the JSON that leaves the program and the result or error that comes back.
 * Each test scripts its replies first, then makes the call, then reads the requests that the
 * server recorded. The server is shared, and the reset after each test is what lets a test treat
 * the first recorded request as its own. Failures are judged by their class, their message and the
 * number of requests they caused.
 */
import { getEventListeners } from 'node:events';

import { afterAll, afterEach, expect, test, vi } from 'vitest';

import { geminiAnswer, geminiBlocked, geminiFailures } from '../../../../standins/models/gemini.ts';
import { HANG, startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import type { ToolLoopUsage } from '../../../models/pricing.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import { createGoogleClient } from './client.ts';
import { createGoogleCompleteFromClient } from './complete.ts';

const server = await startScriptedServer();
afterAll(() => server.close());
afterEach(() => server.reset());

/**
 * The address is passed in, so these tests don't depend on the variable that the client would
 * otherwise fall back to.
 */
const clientWith = (apiKey: string) => createGoogleClient({ apiKey, baseUrl: server.url });
const client = clientWith('key-of-the-test');

test('a prompt without options is sent with the defaults and nothing else', async () => {
  server.script(geminiAnswer({ text: ' hello\n' }));
  const complete = createGoogleCompleteFromClient(client, 'gemini-3.5-flash');
  expect(await complete({ system: '', prompt: 'hi' })).toBe(' hello\n');
  const [request] = server.requests;
  expect(request?.path).toBe('/v1beta/models/gemini-3.5-flash:generateContent');
  expect(request?.headers['x-goog-api-key']).toBe('key-of-the-test');
  // The comparison is exact: an empty system prompt, a missing schema and an undefined thinking
  // budget must leave no field behind.
  expect(request?.json).toEqual({
    contents: [{ role: 'user', parts: [{ text: 'hi' }] }],
    generationConfig: { maxOutputTokens: 4000, temperature: 0.1 },
  });
});

test('the system prompt, schema, limits and thinking are sent, and the usage is reported', async () => {
  const usages: ToolLoopUsage[] = [];
  server.script({
    status: 200,
    body: {
      candidates: [{ content: { parts: [{ text: 'hm', thought: true }, { text: '{}' }] } }],
      usageMetadata: {
        promptTokenCount: 1000,
        cachedContentTokenCount: 600,
        candidatesTokenCount: 50,
        thoughtsTokenCount: 7,
        promptTokensDetails: [
          { modality: 'TEXT', tokenCount: 200 },
          { modality: 'AUDIO', tokenCount: 800 },
        ],
      },
    },
  });
  const schema = { type: 'object', properties: {} };
  // The budget of 0 arrives as the level 'minimal', because this model takes levels and not
  // numbers of tokens.
  const complete = createGoogleCompleteFromClient(
    client,
    'gemini-3.6-flash',
    (usage) => usages.push(usage),
    0,
  );
  const jsonSchema = { name: 'verdict', schema };
  const call = { system: 'be brief', prompt: 'hi', maxTokens: 512, temperature: 0, jsonSchema };
  // The part marked as a thought, 'hm', is dropped, so the JSON can be parsed as it stands.
  expect(await complete(call)).toBe('{}');
  expect(server.requests[0]?.json).toMatchObject({
    systemInstruction: { parts: [{ text: 'be brief' }] },
    generationConfig: {
      maxOutputTokens: 512,
      temperature: 0,
      responseMimeType: 'application/json',
      responseJsonSchema: schema,
      thinkingConfig: { thinkingLevel: 'minimal' },
    },
  });
  // Cached tokens are taken out of the input: 1000 - 600 = 400. Thoughts are counted apart from
  // the 50 output tokens, and the audio count is passed on without subtracting the cached share.
  expect(usages).toEqual([
    {
      inputTokens: 400,
      outputTokens: 50,
      cacheReadInputTokens: 600,
      reasoningTokens: 7,
      audioInputTokens: 800,
    },
  ]);
});

// The three limits differ only in their details. A wait of 32 s is below the 120 s that count as
// short, so it is a rate limit, while 40000 s is not. A quota whose id contains PerDay counts as
// used-up credit even with a wait of 32 s.
test.each([
  [
    'a rejected key',
    geminiFailures.invalidKey(),
    'AUTH',
    /^401 invalid api key: API key not valid/,
  ],
  [
    'a rate limit that is over in a moment',
    geminiFailures.rateLimited('32s'),
    'RATE_LIMIT',
    /retry in 32/,
  ],
  ['a limit for hours', geminiFailures.rateLimited('40000s'), 'CREDITS', /billing/],
  ['a used-up daily quota', geminiFailures.rateLimited('32s', 'PerDay'), 'CREDITS', /free_tier/],
  ['used-up credit', geminiFailures.outOfCredits(), 'CREDITS', /prepayment/],
  ['an unknown model', geminiFailures.unknownModel('x'), 'MODEL', /^404 not_found .*models\/x is/],
  ['an overloaded model', geminiFailures.overloaded(), 'OVERLOADED', /^529 overloaded: The model/],
  ['a blocked key', geminiFailures.blockedKey(), 'AUTH', /^Your API key was reported as leaked/],
  ['a server failure', geminiFailures.internal(), 'ERROR', /^500 server error: An internal/],
  ['a refused prompt', geminiBlocked('SAFETY'), 'ERROR', /SAFETY/],
  [
    'a blocked answer',
    { status: 200, body: { candidates: [{ finishReason: 'SAFETY' }] } },
    'ERROR',
    /SAFETY/,
  ],
  ["a proxy's page", { status: 502, body: '<html>Unauthorized' }, 'ERROR', /^502 .*a web page/],
  ["a firewall's page", { status: 403, body: '<html>Unauthorized' }, 'ERROR', /a web page/],
])('%s fails once, with its class and the API’s own words', async (_name, reply, code, message) => {
  server.script(reply);
  // The rejection is turned into a value, so that its class and message can both be checked. If
  // the call succeeded, the text would land here and fail those checks.
  const failure: unknown = await createGoogleCompleteFromClient(
    client,
    'm',
  )({ prompt: 'hi' }).catch((error: unknown) => error);
  expect(classifyLlmError(failure)).toBe(code);
  expect((failure as Error).message).toMatch(message);
  // Exactly one request shows that neither the client nor the wrapper for cut-off answers repeats
  // a failed call.
  expect(server.requests).toHaveLength(1);
});

test('a call that hangs is ended after its timeout and not repeated', async () => {
  holdTimers();
  // The held clock moves only once the request has reached the server. Those 60 ms use up the
  // whole timeout of the call, so it ends without any real waiting.
  server.script(() => {
    vi.advanceTimersByTime(60);
    return HANG;
  });
  const complete = createGoogleCompleteFromClient(client, 'm', undefined, undefined, 60);
  const failure: unknown = await complete({ prompt: 'hi' }).catch((error: unknown) => error);
  expect(classifyLlmError(failure)).toBe('TIMEOUT');
  expect(server.requests).toHaveLength(1);
});

test("a run's signal ends a call and keeps no reference to it", async () => {
  const run = new AbortController();
  server.script(geminiAnswer({ text: 'ok' }), () => {
    run.abort();
    return HANG;
  });
  const ask = () =>
    client.models.generateContent({
      model: 'm',
      contents: 'hi',
      config: { abortSignal: run.signal },
    });
  expect((await ask()).text).toBe('ok');
  // A run's signal outlives its calls, so a listener left behind by each call would pile up. The
  // client removes its own when the call ends.
  expect(getEventListeners(run.signal, 'abort')).toHaveLength(0);
  // The first call is aborted while the server hangs. The second starts with a signal that is
  // already aborted and won't fire its event again, so it covers the client's separate check for
  // that state.
  await expect(ask()).rejects.toThrow(/aborted/);
  await expect(ask()).rejects.toThrow(/aborted/);
});

test('a key that can’t be sent in a header is never quoted', async () => {
  // A line break isn't allowed in a header value, so the request can't be built, and the resulting
  // error might repeat the value. The stack is checked because it normally contains the message as
  // well.
  const broken = clientWith('secret-one\nsecret-two');
  const failure: unknown = await createGoogleCompleteFromClient(
    broken,
    'm',
  )({ prompt: 'hi' }).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  expect((failure as Error).stack).not.toMatch(/secret/);
});
