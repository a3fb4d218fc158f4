/*
 * Runs completions through the real Anthropic client against a local scripted server, and checks
 * both what is sent and what comes back. The server gives its usual answer unless a test has
 * scripted others, and it records the requests, from which the tests read bodies and the number of
 * tries.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { anthropicAnswer, anthropicFailures } from '../../../../standins/models/anthropic.ts';
import {
  type HttpReply,
  type ScriptedServer,
  startScriptedServer,
} from '../../../../standins/models/scriptedServer.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { skipWaits } from '../../../shared/testTimers.ts';
import { createAnthropicComplete } from './complete.ts';

let server: ScriptedServer;
beforeAll(async () => {
  server = await startScriptedServer({
    usually: () =>
      anthropicAnswer({
        text: 'hello',
        calls: [{ name: 'none' }],
        usage: { input: 12, cached: 2, output: 3 },
      }),
  });
  // Where the vendor's client looks up its address.
  vi.stubEnv('ANTHROPIC_BASE_URL', server.url);
});
afterAll(() => server.close());
// The tests count requests from zero, so none may remain from the test before.
beforeEach(() => server.reset());

test('a call with every option, and one with only a prompt', async () => {
  const onUsage = vi.fn();
  const complete = createAnthropicComplete('the-key', 'claude-opus-4-8', onUsage);
  const schema = { type: 'object' };
  const jsonSchema = { name: 'verdict', schema };
  // More tokens than the client allows without an explicit timeout.
  const maxTokens = 64_000;
  // The answer also holds a tool call, which must add nothing to the text.
  const text = await complete({
    system: 'Be brief',
    prompt: 'hi',
    maxTokens,
    temperature: 0,
    jsonSchema,
  });
  expect(text).toBe('hello');
  // The server's 12 input tokens include the 2 cached ones, so 12 - 2 = 10 are reported as
  // uncached input.
  expect(onUsage.mock.calls).toEqual([
    [{ inputTokens: 10, outputTokens: 3, cacheReadInputTokens: 2, cacheCreationInputTokens: 0 }],
  ]);
  await complete({ system: '', prompt: 'hi' });
  const messages = [{ role: 'user', content: 'hi' }];
  // The temperature and the schema's name are given above but don't appear in the request. In the
  // second one, the empty system prompt is left out and the limit is the default.
  expect(server.requests.map(({ json }) => json as object)).toEqual([
    {
      model: 'claude-opus-4-8',
      max_tokens: maxTokens,
      system: 'Be brief',
      messages,
      output_config: { format: { type: 'json_schema', schema } },
    },
    { model: 'claude-opus-4-8', max_tokens: 4000, messages },
  ]);
  expect(server.requests[0]?.headers.authorization).toBe('Bearer the-key');
});

// Each row gives the expected class, the number of requests including the first, and the reply. A
// count of 1 means that the failure isn't retried.
test.each([
  ['AUTH', 1, anthropicFailures.invalidKey()],
  ['CREDITS', 1, anthropicFailures.outOfCredits()],
  ['RATE_LIMIT', 5, anthropicFailures.rateLimited()],
  ['MODEL', 1, anthropicFailures.unknownModel('claude-x')],
  ['ERROR', 1, { status: 200, body: { content: [], stop_reason: 'refusal' } }],
  // What a request mentions doesn't decide its class.
  ['ERROR', 1, { status: 400, body: { error: { message: "Bad schema: 'find_payment'" } } }],
  ['OVERLOADED', 5, anthropicFailures.overloaded()],
  ['ERROR', 5, anthropicFailures.internal()],
])('a failure with class %s takes %i request(s)', async (code, requests, reply) => {
  skipWaits();
  // One more than the highest expected count, so an extra retry would meet the same failure and
  // show up in the count, not succeed with the usual answer.
  server.script(...Array<HttpReply>(6).fill(reply));
  const complete = createAnthropicComplete('the-key', 'claude-x');
  // Turns the rejection into a value. Should the call succeed, its text would fail the next check.
  const failure: unknown = await complete({ prompt: 'hi' }).catch((error: unknown) => error);
  expect(failure).toBeInstanceOf(Error);
  expect(classifyLlmError(failure)).toBe(code);
  expect(server.requests).toHaveLength(requests);
});
