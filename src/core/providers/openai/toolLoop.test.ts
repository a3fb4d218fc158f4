/*
 * Runs the tool loop over HTTP against a scripted server and checks both ends: the request bodies
 * that arrive, and the result, chunks and telemetry that come out. A test queues its replies with
 * `server.script`, begins a run with `start`, awaits the result, and then reads what was recorded.
 * The server, the client and the `console.error` spy are shared, and their records are cleared
 * between tests, so tests must not overlap. Some tests pass `runLocalToolLoop` to `start` to check
 * the local variant in the same way.
 */
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as z from 'zod';

import {
  openaiAnswer,
  openaiFailedResponse,
  openaiFailures,
} from '../../../../standins/models/openai.ts';
import {
  HANG,
  type Reply,
  STALL,
  startScriptedServer,
} from '../../../../standins/models/scriptedServer.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { skipWaits } from '../../../shared/testTimers.ts';
import type { KelvoTool } from '../../tools/toolTypes.ts';
import type { AgentChunk, ToolLoopRequest } from '../contracts.ts';
import { runLocalToolLoop } from '../local/toolLoop.ts';
import { createOpenAIClient } from './client.ts';
import { runOpenAIToolLoop } from './toolLoop.ts';

const server = await startScriptedServer();
const client = await createOpenAIClient({ apiKey: 'k', baseURL: `${server.url}/v1` });
const logged = vi.spyOn(console, 'error').mockImplementation(() => undefined);
beforeEach(() => logged.mockClear());
afterEach(() => server.reset());
afterAll(async () => {
  logged.mockRestore();
  await server.close();
});

/**
 * Telemetry reports the prefixed name, whereas the model and the chunks see the bare `name`. `ms`
 * delays the result, which lets a test decide in which order parallel calls finish.
 */
const tool = (name: string, ms = 0): KelvoTool => ({
  name: `mcp__kelvo__${name}`,
  description: name,
  inputSchema: z.strictObject({ query: z.string().optional() }),
  gated: false,
  async execute({ query }) {
    await new Promise((resolve) => setTimeout(resolve, ms));
    return { content: [{ type: 'text', text: `${name} ${String(query)}` }], resultCount: 1 };
  },
});

/**
 * Returns without awaiting the run: `events` and `chunks` fill while it goes on, so read them once
 * `result` has settled. `more` is spread last and therefore replaces defaults such as the empty
 * `tools`.
 */
function start(more: Partial<ToolLoopRequest> = {}, run = runOpenAIToolLoop) {
  const events: TelemetryEvent[] = [];
  const chunks: AgentChunk[] = [];
  const request: ToolLoopRequest = {
    systemPrompt: 'You are Kelvo.',
    userPrompt: 'What changed?',
    tools: [],
    model: 'gpt-5.6-luna',
    maxTurns: 4,
    gate: (_name, updatedInput) => Promise.resolve({ behavior: 'allow', updatedInput }),
    runId: 'run_test',
    role: 'chat',
    onChunk: (chunk) => chunks.push(chunk),
    telemetry: { emit: async (event) => void events.push(event) },
    ...more,
  };
  return { result: run(request, client), events, chunks };
}

const bodies = () => server.requests.map(({ json }) => json as Record<string, unknown>);
const call = (name: string, query: string) => ({ name, args: { query } });

test('each request contains the whole conversation, and what the model says next to its calls is reported', async () => {
  server.script(
    openaiAnswer({
      text: 'Let me look.',
      calls: [call('slow', 'a'), call('quick', 'b')],
      usage: { input: 200, cached: 150, output: 20 },
    }),
    openaiAnswer({ text: 'The parser.', usage: { input: 300, output: 10 } }),
  );
  // The first call takes 30 ms and the second none, so they finish in the opposite order to the
  // one requested. The tool named `web_search` shows that the hosted search takes its place: the
  // first request lists `slow`, `quick` and the hosted entry, but no function of that name.
  const { result, events, chunks } = start({
    tools: [tool('slow', 30), tool('quick'), tool('web_search')],
    webSearch: {},
    reasoningEffort: 'low',
    frame: { mediaType: 'image/png', base64: 'AAAA' },
  });
  // Cached tokens are counted apart from the other input: 200 + 300 − 150 = 350. Output is 20 + 10
  // = 30.
  const usage = { inputTokens: 350, outputTokens: 30, cacheReadInputTokens: 150 };
  expect(await result).toEqual({
    text: 'The parser.',
    usage,
    numTurns: 2,
    model: 'gpt-5.6-luna',
    hitTurnLimit: false,
  });

  const question = {
    type: 'message',
    role: 'user',
    content: [
      { type: 'input_text', text: 'What changed?' },
      { type: 'input_image', image_url: 'data:image/png;base64,AAAA', detail: 'high' },
    ],
  };
  const [first, second] = bodies();
  expect(first).toEqual({
    model: 'gpt-5.6-luna',
    instructions: 'You are Kelvo.',
    store: false,
    prompt_cache_key: expect.stringMatching(/^kelvo:/),
    reasoning: { effort: 'low' },
    input: [question],
    tools: [
      expect.objectContaining({ name: 'slow' }),
      expect.objectContaining({ name: 'quick' }),
      { type: 'web_search', search_context_size: 'low' },
    ],
  });
  // With `store: false` there is no stored conversation to refer back to, so the second request
  // repeats the question and the calls before their outputs. The outputs follow the order of the
  // calls, not the order in which the tools finished.
  expect(second).toEqual({
    ...first,
    input: [
      question,
      { type: 'function_call', name: 'slow', call_id: 'call_0', arguments: '{"query":"a"}' },
      { type: 'function_call', name: 'quick', call_id: 'call_1', arguments: '{"query":"b"}' },
      { type: 'function_call_output', call_id: 'call_0', output: 'slow a' },
      { type: 'function_call_output', call_id: 'call_1', output: 'quick b' },
    ],
  });

  expect(chunks.map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
    'status: Thinking…',
    'assistant: Let me look.',
    'tool: Calling slow…',
    'tool: Calling quick…',
    'assistant: The parser.',
    'result: The parser.',
    'status: Done.',
  ]);
  const run = { kind: 'agent_run', runId: 'run_test', provider: 'openai', role: 'chat' };
  const durationMs = expect.any(Number) as number;
  const called = { kind: 'tool_call', runId: 'run_test', ok: true, durationMs, resultCount: 1 };
  // `quick` comes before `slow` because a call is reported when it finishes. `toStrictEqual` also
  // fails on a key that is present but undefined.
  expect(events).toStrictEqual([
    { ...run, phase: 'start', model: 'gpt-5.6-luna' },
    { ...called, tool: 'mcp__kelvo__quick' },
    { ...called, tool: 'mcp__kelvo__slow' },
    {
      ...run,
      phase: 'end',
      ok: true,
      model: 'gpt-5.6-luna',
      durationMs,
      numTurns: 2,
      ...usage,
      // 350 at $1, 30 at $6 and 150 at $0.1 per million.
      estimatedCostUsd: 0.000545,
    },
  ]);
});

test('after prose the model is asked to deliver, and the last turn is a request without hosted search', async () => {
  const tools = [tool('look'), tool('deliver')];
  const more = { tools, webSearch: {}, forcedTerminalTool: 'deliver' };
  const force = { type: 'function', name: 'deliver' };
  server.script(openaiAnswer({ text: 'x' }), openaiAnswer({ calls: [call('deliver', 'x')] }));
  expect(await start(more).result).toMatchObject({ text: 'x', numTurns: 2 });
  const [, forced] = bodies();
  expect(forced).toMatchObject({ tool_choice: force, tools: [{}, {}, { type: 'web_search' }] });
  expect(forced?.['input']).toHaveLength(2);

  // Empties the recorded requests, so that `bodies()` below starts with the next run.
  server.reset();
  server.script(openaiAnswer({ calls: [call('look', 'x')] }), openaiAnswer({ text: 'y' }));
  // The only regular turn goes to `look`. One more request then forces `deliver`, which is why
  // `numTurns` is 2 although `maxTurns` is 1. Its two tools are the functions, without the search.
  const { result } = start({ ...more, maxTurns: 1 });
  expect(await result).toMatchObject({ text: 'y', numTurns: 2 });
  const [, capped] = bodies();
  expect(capped).toMatchObject({ tool_choice: force });
  expect(capped?.['tools']).toHaveLength(2);
});

test('half an answer is no answer', async () => {
  const half = openaiAnswer({ text: 'First, y', ending: 'max_output_tokens' });
  // Two runs share this queue. The first takes a half and the whole answer after it; the second
  // gets two halves and gives up.
  server.script(half, openaiAnswer({ text: 'First, you' }), half, half);
  expect(await start().result).toMatchObject({ text: 'First, you' });
  await expect(start().result).rejects.toThrow('answer twice (max_output_tokens)');
});

// The vendor's API takes a list of text and image parts as a tool's output, while the local loop
// sends a single string with a note in place of the image.
test.each([
  [
    'is shown to the model',
    runOpenAIToolLoop,
    [
      { type: 'input_text', text: 'Rendered.' },
      { type: 'input_image', image_url: 'data:image/png;base64,AAAA', detail: 'auto' },
    ],
  ],
  [
    'isn’t sent to a local model',
    runLocalToolLoop,
    expect.stringMatching(/^Rendered\.\n\[The image can’t be shown/),
  ],
])('an image returned by a tool %s', async (_case, run, output) => {
  const render: KelvoTool = {
    ...tool('render'),
    execute: async () => ({
      content: [
        { type: 'text', text: 'Rendered.' },
        { type: 'image', data: 'AAAA', mimeType: 'image/png' },
      ],
    }),
  };
  server.script(openaiAnswer({ calls: [call('render', '')] }), openaiAnswer({ text: 'A list.' }));
  await start({ tools: [render] }, run).result;
  expect(server.requests.at(-1)?.json.input.at(-1)).toMatchObject({ output });
});

test('a local model is asked to think little, and gets no options that only the vendor has', async () => {
  server.script(openaiAnswer({ calls: [call('web_search', 'x')] }), openaiAnswer({ text: 'ok' }));
  const { result, events } = start(
    { tools: [tool('web_search')], webSearch: {}, reasoningEffort: 'high' },
    runLocalToolLoop,
  );
  expect((await result).text).toBe('ok');
  for (const body of bodies()) {
    // Comparing the whole key set catches an extra option: `reasoning` and `prompt_cache_key`, for
    // instance, must be absent even though an effort was requested.
    expect(Object.keys(body).toSorted()).toEqual(
      ['chat_template_kwargs', 'input', 'instructions', 'model', 'store', 'tools'].toSorted(),
    );
    // The function stays in the list here although `webSearch` is set.
    expect(body['tools']).toEqual([expect.objectContaining({ name: 'web_search' })]);
  }
  expect(events.at(-1)).toMatchObject({ provider: 'local', ok: true });
  expect(events.at(-1)).not.toHaveProperty('estimatedCostUsd');
});

test.each([
  ['AUTH', openaiFailures.invalidKey(), /^401 invalid api key: /],
  ['ERROR', openaiFailedResponse('server_error', 'It broke down'), /It broke down/],
])('a run fails with the class %s and quotes no key', async (code, reply, words) => {
  skipWaits();
  // Repeated so that a retried request meets the same failure.
  server.script(...Array<Reply>(5).fill(reply));
  const { result, events, chunks } = start();
  const failure = (await result.catch((error: unknown) => error)) as Error;
  expect(classifyLlmError(failure)).toBe(code);
  expect(failure.message).toMatch(words);
  expect(chunks.at(-1)).toEqual({ kind: 'error', text: failure.message });
  // Telemetry has a coarser code than the class: both rows end as `API_ERROR`.
  expect(events.at(-1)).toMatchObject({ phase: 'end', ok: false, errorCode: 'API_ERROR' });
  expect(JSON.stringify([failure.message, logged.mock.calls])).not.toMatch(/sk-wrong|0000/);
});

test.each<[string, Reply]>([
  ['a server that hangs', HANG],
  ['a server that stalls midway', STALL],
  ['a tool that never returns', openaiAnswer({ calls: [call('look', 'x')] })],
])('a run doesn’t wait for %s beyond its deadline', async (_name, reply) => {
  // A server and client of its own keep the abandoned request away from the replies of other
  // tests.
  const hanging = await startScriptedServer();
  hanging.script(reply);
  const own = await createOpenAIClient({ apiKey: 'k', baseURL: `${hanging.url}/v1` });
  // Only the 80 ms deadline can end this run, as the tool's promise never settles either. The
  // wrapper ignores the shared client that `start` passes and uses `own`.
  const { result, events } = start(
    { hardTimeoutMs: 80, tools: [{ ...tool('look'), execute: () => new Promise(() => {}) }] },
    (request) => runOpenAIToolLoop(request, own),
  );
  const failure = (await result.catch((error: unknown) => error)) as Error;
  expect(failure.message).toBe('The run timed out after 80ms (hard deadline)');
  expect(classifyLlmError(failure)).toBe('TIMEOUT');
  expect(events.at(-1)).toMatchObject({ ok: false, errorCode: 'TIMEOUT' });
  await hanging.close();
});
