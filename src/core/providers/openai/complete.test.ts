/*
 * Drives the OpenAI completion with the real client against a scripted server, and checks both the
 * request bodies and how failures come out. Replies queued with `script` are used first, then the
 * usual answer "fine". Several tests count requests, because the completion may repeat a call only
 * for a rejected setting, a flex call or a cut-off answer.
 */
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import {
  openaiAnswer,
  openaiFailedResponse,
  openaiFailures,
  openaiRefusal,
} from '../../../../standins/models/openai.ts';
import {
  DROP,
  type ScriptedServer,
  STALL,
  startScriptedServer,
} from '../../../../standins/models/scriptedServer.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { isTransientNetworkError } from '../../../shared/transientNetworkError.ts';
import type { LlmComplete } from '../contracts.ts';
import { createOpenAIClient } from './client.ts';
import { createOpenAICompleteFromClient, type OpenAICompleteOptions } from './complete.ts';

let server: ScriptedServer;
beforeAll(async () => {
  server = await startScriptedServer({ usually: () => openaiAnswer({ text: 'fine' }) });
});
afterAll(() => server.close());
// The server is shared, so without this the request counts would include those of earlier tests.
beforeEach(() => server.reset());

/**
 * Goes around `lazyComplete`, whose repeated attempts after outages would blur the request counts.
 * The timeout belongs to the client, so it is passed there as well.
 */
async function complete(options?: OpenAICompleteOptions): Promise<LlmComplete> {
  const baseURL = `${server.url}/v1`;
  const client = await createOpenAIClient({ apiKey: 'k', baseURL, timeoutMs: options?.timeoutMs });
  return createOpenAICompleteFromClient(client, 'gpt-5.6-luna', options);
}

const bodies = () => server.requests.map(({ json }) => json as Record<string, unknown>);

test('a call with every option, and one with only a prompt', async () => {
  const schema = { type: 'object', properties: {} };
  const full = await complete({ serviceTier: 'flex', reasoningEffort: 'low' });
  const jsonSchema = { name: 'verdict', schema };
  await full({ system: 'Be brief', prompt: 'hi', maxTokens: 50, temperature: 0, jsonSchema });
  const bare = await complete();
  // A system prompt of one space is still sent as instructions, but it gets no cache key. The
  // limit of 4000 and the temperature of 0.1 below are the defaults.
  expect(await bare({ system: ' ', prompt: 'hi' })).toBe('fine');
  expect(bodies()).toEqual([
    {
      model: 'gpt-5.6-luna',
      instructions: 'Be brief',
      input: 'hi',
      max_output_tokens: 50,
      temperature: 0,
      prompt_cache_key: expect.stringMatching(/^kelvo:[0-9a-f]{16}$/),
      service_tier: 'flex',
      reasoning: { effort: 'low' },
      text: { format: { type: 'json_schema', name: 'verdict', schema, strict: true } },
    },
    {
      model: 'gpt-5.6-luna',
      instructions: ' ',
      input: 'hi',
      max_output_tokens: 4000,
      temperature: 0.1,
    },
  ]);
});

test('an answer without any output is an empty string', async () => {
  server.script({ status: 200, body: { output: [] } });
  expect(await (await complete())({ prompt: 'hi' })).toBe('');
});

test('a model that rejects a temperature or an effort is asked again without it', async () => {
  // Each refusal costs one setting. The first request has both, the second has lost the
  // temperature, and the third has lost the effort too and is answered.
  server.script(openaiFailures.temperature(), openaiFailures.effort());
  expect(await (await complete({ reasoningEffort: 'none' }))({ prompt: 'hi' })).toBe('fine');
  const [first, second, third, ...more] = bodies();
  expect(first).toEqual({ ...second, temperature: 0.1 });
  expect(second).toEqual({ ...third, reasoning: { effort: 'none' } });
  expect(more).toEqual([]);
});

test('a flex call without capacity is sent to the standard tier once', async () => {
  const flex = await complete({ serviceTier: 'flex' });
  // Only the flex request is refused, so the second one, without a tier, gets the usual answer.
  server.script(openaiFailures.rateLimited());
  expect(await flex({ prompt: 'hi' })).toBe('fine');
  expect(bodies().map((body) => body['service_tier'])).toEqual(['flex', undefined]);
  // Now the standard tier refuses as well, and its failure is thrown. That makes two requests for
  // each of the two calls, four in all.
  server.script(openaiFailures.rateLimited(), openaiFailures.rateLimited());
  await expect(flex({ prompt: 'hi' })).rejects.toThrow('429 rate limit exceeded');
  expect(bodies()).toHaveLength(4);
});

// Pairs each reply with the class that the engineer is shown or that decides about a retry. Status
// and error code count for more than the wording: a 500 that mentions billing is still OVERLOADED,
// while a 429 with the code `billing_not_active` is CREDITS.
test.each([
  ['AUTH', openaiFailures.invalidKey()],
  ['CREDITS', openaiFailures.outOfCredits()],
  ['MODEL', openaiFailures.unknownModel('gpt-x')],
  ['OVERLOADED', openaiFailures.overloaded()],
  ['OVERLOADED', openaiFailures.internal()],
  ['RATE_LIMIT', openaiFailures.rateLimited()],
  ['RATE_LIMIT', paymentAdvice('Rate limit reached. Try again in 20s. ')],
  ['RATE_LIMIT', paymentAdvice('')],
  ['RATE_LIMIT', openaiFailedResponse('rate_limit_exceeded', 'Rate limit reached')],
  // What a request or a server mentions doesn't decide its class.
  ['ERROR', openaiFailedResponse('server_error', 'The billing service failed')],
  ['ERROR', refusal(400, 'invalid_function_parameters', "Invalid schema for 'find_payment'")],
  ['OVERLOADED', refusal(500, null, 'The billing service failed')],
  ['CREDITS', refusal(429, 'billing_not_active', 'Your account is not active')],
  ['ERROR', { status: 403, body: '<html>Unauthorized: see our billing page' }],
])('makes a single request for a failure with class %s', async (code, reply) => {
  server.script(reply);
  // Turns the rejection into a value, so that the error itself can be classified.
  const failure = await (await complete())({ prompt: 'hi' }).catch((error: unknown) => error);
  expect(classifyLlmError(failure)).toBe(code);
  expect(server.requests).toHaveLength(1);
});

function refusal(status: number, code: string | null, message: string) {
  return { status, body: { error: { message, code } } };
}

/** For accounts without a payment method, the message about a rate limit continues like this. */
function paymentAdvice(limit: string) {
  // Keeps the status, headers and other error fields of a real rate limit, so only the message
  // differs. An empty `limit` leaves the payment advice alone, with nothing in the text about a
  // rate.
  const reply = openaiFailures.rateLimited();
  const { error } = reply.body as { error: object };
  const message = `${limit}You can increase your limit by adding a payment method to your account.`;
  return { ...reply, body: { error: { ...error, message } } };
}

// The refusal is found among the content blocks and gets a prefix, while a failed response is
// thrown with its own message.
test.each([
  [
    'OpenAI refused the request (structured-output refusal): I will not',
    openaiRefusal('I will not'),
  ],
  ['The model broke down', openaiFailedResponse('server_error', 'The model broke down')],
])('fails despite a successful status: %s', async (message, reply) => {
  server.script(reply);
  await expect((await complete())({ prompt: 'hi' })).rejects.toThrow(message);
});

// The error must stay recognisable after it is normalised, because callers decide by it whether to
// try again. The completion itself sends just one request.
test('a broken connection is distinguished from every other failure', async () => {
  server.script(DROP);
  const failure = await (await complete())({ prompt: 'hi' }).catch((error: unknown) => error);
  expect(isTransientNetworkError(failure)).toBe(true);
  expect(server.requests).toHaveLength(1);
});

test('the timeout applies until the whole answer has arrived', async () => {
  server.script(STALL);
  // 60 ms keeps the test short.
  const impatient = await complete({ timeoutMs: 60 });
  await expect(impatient({ prompt: 'hi' })).rejects.toThrow(/timeout|timed out/);
});
