/*
 * Drives runGoogleToolLoop from end to end against a scripted server. A test queues replies with
 * server.script, starts a run, and then checks its result, the requests that the server recorded,
 * and the telemetry and chunks that were collected on the way. Replies are consumed in the order
 * of the requests, retries included, so a loop that asks once more or once less shifts the replies
 * that follow. Nearly all tests share one server and one client, so scripted replies and recorded
 * requests have to be cleared between them. Events and chunks are complete only once the result
 * has settled.
 */
import { afterAll, afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import * as z from 'zod';

import {
  geminiAnswer,
  geminiFailures,
  THOUGHT_SIGNATURE,
} from '../../../../standins/models/gemini.ts';
import {
  DROP,
  HANG,
  type Reply,
  startScriptedServer,
} from '../../../../standins/models/scriptedServer.ts';
import { classifyLlmError } from '../../../shared/llmErrors.ts';
import type { TelemetryEvent, TelemetryKind } from '../../../shared/telemetry.ts';
import { passWaits, skipWaits } from '../../../shared/testTimers.ts';
import type { KelvoTool, ToolContentResult } from '../../tools/toolTypes.ts';
import type { AgentChunk, ToolLoopRequest } from '../contracts.ts';
import { createGoogleClient } from './client.ts';
import { runGoogleToolLoop } from './toolLoop.ts';

const server = await startScriptedServer();
const client = createGoogleClient({ apiKey: 'key-of-the-test', baseUrl: server.url });
// The spy is itself a function, and Vitest would run a function returned from beforeEach as a
// cleanup, so void drops it. It has to be set again for each test, because afterEach restores the
// real console.error.
beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => undefined));
afterEach(() => {
  server.reset();
  vi.restoreAllMocks();
});
afterAll(() => server.close());

/**
 * The fields of the second argument win, so a test can add resultCount, errorCode or isError to a
 * plain text result.
 */
const reply = (text: string, more: Partial<ToolContentResult> = {}): ToolContentResult => ({
  content: [{ type: 'text', text }],
  ...more,
});

/**
 * The tool is registered under its prefixed name. Requests to the model carry the short one, such
 * as search, while the gate and telemetry get the full mcp__kelvo__search. Since query is
 * optional, a call without arguments fits the schema too.
 */
function tool(name: string, execute: KelvoTool['execute'], gated = false): KelvoTool {
  const inputSchema = z.strictObject({ query: z.string().optional() });
  return { name: `mcp__kelvo__${name}`, description: name, inputSchema, gated, execute };
}

/** Starts a run against the server, and records everything that it reports. */
function start(request: Partial<ToolLoopRequest> = {}, ownClient = client) {
  const events: TelemetryEvent[] = [];
  const chunks: AgentChunk[] = [];
  // The test's own fields are spread last, so they replace the defaults, even where their value is
  // undefined.
  const result = runGoogleToolLoop(
    {
      systemPrompt: 'You are Kelvo.',
      userPrompt: 'What changed?',
      tools: [],
      model: 'gemini-3-flash-preview',
      maxTurns: 4,
      // Lets a gated call through with its input unchanged, unless the test brings its own gate.
      gate: (_name, updatedInput) => Promise.resolve({ behavior: 'allow', updatedInput }),
      runId: 'run_test',
      onChunk: (chunk) => chunks.push(chunk),
      telemetry: {
        emit(event) {
          events.push(event);
          return Promise.resolve();
        },
      },
      ...request,
    },
    ownClient,
  );
  return { result, events, chunks };
}

/**
 * Turns the outcome around: a rejection becomes the value, and a success becomes an error with its
 * own message. A run that wrongly succeeds therefore fails the assertion on the message or class
 * instead of passing unnoticed.
 */
const failureOf = (run: Promise<unknown>): Promise<Error> =>
  run.then(
    () => new Error('the run succeeded'),
    (failure: Error) => failure,
  );

/**
 * The type guard narrows the events to one kind, so that tests can read fields such as stopReason
 * without a cast.
 */
const ofKind = <Kind extends TelemetryKind>(events: readonly TelemetryEvent[], kind: Kind) =>
  events.filter((event): event is Extract<TelemetryEvent, { kind: Kind }> => event.kind === kind);

// Takes three turns: two searches at once, then prose without a call, then a turn in which only
// emit_card may be called. The same run serves to check the requests, the chunks and the telemetry
// in full.
test('a run that ends in prose is forced to deliver through its terminal tool', async () => {
  const delivered: unknown[] = [];
  let running = 0;
  let mostAtOnce = 0;
  const search = tool('search', async ({ query }) => {
    // The count rises before the wait and falls after it, so the maximum reaches 2 only if the
    // second search starts while the first is still waiting. One after the other, they would leave
    // it at 1.
    mostAtOnce = Math.max(mostAtOnce, (running += 1));
    await new Promise((resolve) => setTimeout(resolve, query === 'slow' ? 40 : 5));
    running -= 1;
    return reply(`found ${String(query)}`, { resultCount: 4 });
  });
  const emitCard = tool('emit_card', (card) => {
    delivered.push(card);
    return Promise.resolve(reply('Surfaced. Stop now.'));
  });
  server.script(
    geminiAnswer({
      text: 'Let me look.',
      calls: [
        { name: 'search', args: { query: 'slow' } },
        { name: 'search', args: { query: 'quick' } },
      ],
      usage: { input: 1000, cached: 600, output: 20, thinking: 5 },
    }),
    geminiAnswer({ text: 'The parser changed.', usage: { input: 1200, output: 10 } }),
    geminiAnswer({
      calls: [{ name: 'emit_card', args: { query: 'parser' } }],
      usage: { input: 1300, output: 30 },
    }),
  );
  const { result, events, chunks } = start({
    tools: [search, emitCard],
    forcedTerminalTool: 'emit_card',
    role: 'surfacingGather',
    frame: { mediaType: 'image/jpeg', base64: 'AAAA' },
  });

  // Sums of the three turns. Cached input is counted apart: 1000 - 600 + 1200 + 1300 makes 2900
  // input tokens. Output is 20 + 10 + 30 = 60, without the 5 tokens of reasoning.
  const usage = {
    inputTokens: 2900,
    outputTokens: 60,
    cacheReadInputTokens: 600,
    reasoningTokens: 5,
  };
  // The last answer holds only a call, so the text is still that of the second turn.
  expect(await result).toMatchObject({ text: 'The parser changed.', usage, numTurns: 3 });
  expect(delivered).toEqual([{ query: 'parser' }]);
  expect(mostAtOnce).toBe(2);

  const [first, second, third] = server.requests.map(({ json }) => json);
  expect(server.requests).toHaveLength(3);
  expect(first.systemInstruction.parts).toEqual([{ text: 'You are Kelvo.' }]);
  expect(first.generationConfig).toEqual({ thinkingConfig: { thinkingBudget: 0 } });
  // The first request leaves the model free to write prose or to call either tool.
  expect(first.toolConfig).toBeUndefined();
  expect(first.tools[0].functionDeclarations.map(({ name }: { name: string }) => name)).toEqual([
    'search',
    'emit_card',
  ]);
  // The history only grows at its end, and the model's turn is sent back unchanged.
  const history = [
    {
      role: 'user',
      parts: [{ text: 'What changed?' }, { inlineData: { mimeType: 'image/jpeg', data: 'AAAA' } }],
    },
    {
      role: 'model',
      parts: [
        { text: 'Let me look.' },
        {
          functionCall: { id: 'call-0', name: 'search', args: { query: 'slow' } },
          thoughtSignature: THOUGHT_SIGNATURE,
        },
        { functionCall: { id: 'call-1', name: 'search', args: { query: 'quick' } } },
      ],
    },
    {
      role: 'user',
      parts: ['slow', 'quick'].map((query, index) => ({
        functionResponse: {
          id: `call-${index}`,
          name: 'search',
          response: { content: `found ${query}` },
        },
      })),
    },
  ];
  // The quick search finishes first, yet the replies must stand in the order of the calls.
  // Everything outside the contents has to equal the first request.
  expect(second).toEqual({ ...first, contents: history });
  // Forcing adds a toolConfig and one more user message. The list of tools stays complete,
  // although only emit_card may be called now.
  expect(third).toEqual({
    ...first,
    toolConfig: { functionCallingConfig: { mode: 'ANY', allowedFunctionNames: ['emit_card'] } },
    contents: [
      ...history,
      { role: 'model', parts: [{ text: 'The parser changed.' }] },
      {
        role: 'user',
        parts: [{ text: 'Deliver your final output now by calling the emit_card tool.' }],
      },
    ],
  });

  // Text that accompanies calls, here "Let me look.", isn't reported as a chunk. "Thinking…"
  // appears once for the run, not once per turn.
  expect(chunks.map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
    'status: Thinking…',
    'tool: Calling search…',
    'tool: Calling search…',
    'assistant: The parser changed.',
    'tool: Calling emit_card…',
    'result: The parser changed.',
    'status: Done.',
  ]);

  const run = { kind: 'agent_run', runId: 'run_test', provider: 'google', role: 'surfacingGather' };
  const took = { durationMs: expect.any(Number) as number };
  const call = { kind: 'tool_call', runId: 'run_test', ok: true, ...took };
  // Both searches give equal events, so it doesn't matter which of them finishes first.
  const found = { ...call, tool: 'mcp__kelvo__search', turnIndex: 1, resultCount: 4 };
  const turn = { kind: 'gather_turn', runId: 'run_test', ...took };
  // The strict comparison also rejects keys whose value is undefined. The second turn had no
  // reasoning, so its event must lack reasoningTokens altogether.
  expect(events).toStrictEqual([
    { ...run, phase: 'start', model: 'gemini-3-flash-preview' },
    {
      ...turn,
      turnIndex: 1,
      promptTokens: 1000,
      cachedTokens: 600,
      outputTokens: 20,
      reasoningTokens: 5,
    },
    found,
    found,
    { ...turn, turnIndex: 2, promptTokens: 1200, cachedTokens: 0, outputTokens: 10 },
    { ...call, tool: 'mcp__kelvo__emit_card', turnIndex: 3 },
    {
      ...run,
      phase: 'end',
      ok: true,
      model: 'gemini-3-flash-preview',
      ...took,
      numTurns: 3,
      ...usage,
      stopReason: 'forced_emit',
      cardEmitted: true,
      // 2900 at $0.5, 65 at $3 and 600 at $0.05 per million.
      estimatedCostUsd: 0.001675,
    },
  ]);
});

const lookUp = { calls: [{ name: 'look' }] };
const deliver = { calls: [{ name: 'deliver' }] };

test.each([
  ['prose without a terminal tool', 4, false, [{ text: 'x' }], [1, 'no_card', 'x', 0]],
  ['an empty answer', 4, false, [{}], [1, 'no_card', '', 0]],
  [
    'a delivery among other calls, without being forced',
    4,
    true,
    [{ calls: [...lookUp.calls, ...deliver.calls] }],
    [1, 'natural_emit', '', 2],
  ],
  [
    'a forced answer without a call',
    4,
    true,
    [{ text: 'x' }, { text: 'y' }],
    [2, 'no_card', 'x', 0],
  ],
  [
    'the turn limit: the calls of the last answer are not carried out',
    1,
    false,
    [lookUp, { text: 'x', ...lookUp }],
    [2, 'capped_no_card', 'x', 1],
  ],
  ['a turn limit below one', 0.5, false, [lookUp, { text: 'x' }], [2, 'capped_no_card', 'x', 1]],
  [
    'the turn limit with a terminal tool',
    2,
    true,
    [lookUp, lookUp, deliver],
    [3, 'forced_emit', '', 3],
  ],
  ['the turn limit without a delivery', 1, true, [lookUp, lookUp], [2, 'capped_no_card', '', 2]],
  [
    'no turn limit',
    Number.NaN,
    true,
    [lookUp, lookUp, lookUp, lookUp, deliver],
    [5, 'forced_emit', '', 5],
  ],
] as const)('%s', async (_name, maxTurns, hasTerminal, answers, expected) => {
  server.script(...answers.map(geminiAnswer));
  const { result, events } = start({
    maxTurns,
    tools: [
      tool('look', () => Promise.resolve(reply('seen'))),
      // A rejected delivery ends the run like any other.
      tool('deliver', () => Promise.resolve(reply('Rejected.', { isError: true }))),
    ],
    forcedTerminalTool: hasTerminal ? 'deliver' : undefined,
  });
  const { text, numTurns } = await result;
  // A run reports agent_run at its start and at its end, so the last one holds the outcome.
  const end = ofKind(events, 'agent_run').at(-1);
  // With a limit of 1 and no terminal tool, the look in the second answer isn't carried out, which
  // leaves 1 call. With a terminal tool, the calls of the forced turn do run, so there are 2.
  const calls = ofKind(events, 'tool_call').length;
  expect([numTurns, end?.stopReason, text, calls]).toEqual(expected);
  // Of the four stop reasons here, natural_emit and forced_emit mean that a card was delivered,
  // while no_card and capped_no_card mean that none was.
  expect(end?.cardEmitted).toBe(String(end?.stopReason).endsWith('_emit'));
  expect(server.requests).toHaveLength(numTurns);
});

/**
 * An answer that stops halfway, with some text and with usage that still has to be counted.
 */
const broken = { text: 'I wi', ending: 'MALFORMED_FUNCTION_CALL', usage: { input: 10 } };

// A broken answer is asked for once more. If the second attempt breaks too, the run fails, unless
// a terminal tool is left to force: then a third request can still deliver.
test.each([
  ['once', false, [broken, { text: 'fine' }], 'fine'],
  ['twice', false, [broken, broken], /answer twice \(MALFORMED_FUNCTION_CALL\)/],
  ['twice, in its last turn', false, [lookUp, broken, broken], /in the middle of its answer/],
  ['twice, but delivers through a tool', true, [broken, broken, deliver], ''],
] as const)('handles a model that breaks off %s', async (_case, hasTerminal, answers, expected) => {
  server.script(...answers.map(geminiAnswer));
  const tools = ['look', 'deliver'].map((name) => tool(name, () => Promise.resolve(reply('ok'))));
  const { result, events } = start({
    maxTurns: 1,
    tools,
    forcedTerminalTool: hasTerminal ? 'deliver' : undefined,
  });
  const end = await result.catch((failure: Error) => failure);
  // Only a result has a text property, so this tells it from the error that catch returned.
  expect('text' in end ? end.text : end.message).toEqual(
    typeof expected === 'string' ? expected : expect.stringMatching(expected),
  );
  expect(server.requests).toHaveLength(answers.length);
  // Finds the first broken answer by identity. The cast is for the types only, as each case has
  // its own tuple of answers.
  const at = answers.indexOf(broken as never);
  // The retry must repeat the request exactly, so the half-finished text never enters the history.
  expect(server.requests[at + 1]?.json).toEqual(server.requests[at]?.json);
  const { ok, inputTokens, cardEmitted } = ofKind(events, 'agent_run').at(-1)!;
  expect(ok).toBe(typeof expected === 'string');
  // Tokens of broken answers count as well: one of them makes 10, two make 20. The other answers
  // in these cases script no usage.
  if (ok) expect([inputTokens, cardEmitted]).toEqual([hasTerminal ? 20 : 10, hasTerminal]);
});

// Covers five outcomes in a single turn: a denied call, a call with edited input, a tool that
// throws, and two unknown names. The model gets readable reasons, while telemetry gets only codes
// and names.
test('if a call fails, the model gets the reason, and telemetry doesn’t', async () => {
  const ran: unknown[] = [];
  const write = tool(
    'write',
    (args) => {
      ran.push(args);
      return Promise.resolve(reply('written', { errorCode: 'PARTIAL', isError: true }));
    },
    true,
  );
  server.script(
    geminiAnswer({
      calls: [
        { name: 'write', args: { query: 'secret plan' } },
        { name: 'write', args: { query: 'edit me' } },
        { name: 'breaks' },
        { name: 'search_jira' },
        { name: 'what Anna said about her pay' },
      ],
    }),
    geminiAnswer({ text: 'Done with it.' }),
  );
  const asked: string[] = [];
  const { result, events } = start({
    tools: [write, tool('breaks', () => Promise.reject(new Error('no disk')))],
    // Denies the first write and changes the input of the second. It is asked only about gated
    // tools, so breaks and the unknown names never reach it.
    gate(name, { query }) {
      asked.push(name);
      return Promise.resolve(
        query === 'edit me'
          ? { behavior: 'allow', updatedInput: { query: 'edited' } }
          : { behavior: 'deny', message: 'Not that one.' },
      );
    },
  });
  await result;
  expect(asked).toEqual(['mcp__kelvo__write', 'mcp__kelvo__write']);
  expect(ran).toEqual([{ query: 'edited' }]);
  // The contents are the prompt, the model's turn, and then the replies, one for each call.
  const replies = server.requests[1]?.json.contents[2].parts;
  expect(
    replies.map(
      (part: { functionResponse: { response: { content: string } } }) =>
        part.functionResponse.response.content,
    ),
  ).toEqual([
    'Not that one.',
    'written',
    'Error: no disk',
    'Error: unknown tool "search_jira" — not found in tool registry',
    'Error: unknown tool "what Anna said about her pay" — not found in tool registry',
  ]);
  // Sorted, because calls that run at the same time may report in any order. A name that looks
  // like a tool's is kept, such as search_jira, but one that is a whole phrase is reported as
  // "invented", since it could hold what someone said.
  expect(
    ofKind(events, 'tool_call')
      .map(({ tool: name, errorCode }) => `${String(name)} ${String(errorCode)}`)
      .toSorted(),
  ).toEqual([
    'invented UNKNOWN_TOOL',
    'mcp__kelvo__breaks EXEC_ERROR',
    'mcp__kelvo__write DENIED',
    'mcp__kelvo__write PARTIAL',
    'search_jira UNKNOWN_TOOL',
  ]);
  // The pattern covers the arguments, the edited input, the tool's error, the prompt and the
  // answer.
  expect(JSON.stringify(events)).not.toMatch(/Anna|secret|edit|disk|What changed|Done with it/);
});

test('a broken connection is retried, and an unknown model is replaced by the built-in one', async () => {
  skipWaits();
  server.script(
    geminiAnswer(lookUp),
    DROP,
    geminiFailures.unknownModel('gemini-3.6-next'),
    geminiAnswer({ text: 'fine', usage: { input: 10 } }),
    geminiAnswer(deliver),
  );
  const { result, events } = start({
    model: 'gemini-3.6-next',
    fallbackModel: 'gemini-3-flash-preview',
    tools: [
      tool('look', () => Promise.resolve(reply('seen'))),
      tool('deliver', () => Promise.resolve(reply('ok'))),
    ],
    forcedTerminalTool: 'deliver',
  });
  // Five requests make only three turns, because the dropped one and the refused one gave no
  // answer.
  expect((await result).numTurns).toBe(3);
  const level = { thinkingLevel: 'minimal' };
  const budget = { thinkingBudget: 0 };
  // The fallback stays in place for the forced turn too. The thinking setting must change with the
  // model: the first takes a level, and the fallback a budget.
  expect(
    server.requests.map(({ path, json }) => [
      /models\/(.+):/.exec(path)?.[1],
      json.generationConfig.thinkingConfig,
    ]),
  ).toEqual([
    ['gemini-3.6-next', level],
    ['gemini-3.6-next', level],
    ['gemini-3.6-next', level],
    ['gemini-3-flash-preview', budget],
    ['gemini-3-flash-preview', budget],
  ]);
  expect(ofKind(events, 'model_fallback')).toEqual([
    {
      kind: 'model_fallback',
      runId: 'run_test',
      provider: 'google',
      fromModel: 'gemini-3.6-next',
      toModel: 'gemini-3-flash-preview',
    },
  ]);
  // The 10 input tokens are charged at the fallback's price: at $0.5 per million, they cost
  // $0.000005.
  expect(events.at(-1)).toMatchObject({
    model: 'gemini-3-flash-preview',
    estimatedCostUsd: 0.000005,
  });
});

// Seven refusals are more than an ordinary run puts up with: without this role, an overloaded
// model is given up after 5 requests, as the next table shows.
test('a briefing’s time limit doesn’t count how long the vendor refuses it', async () => {
  passWaits();
  const refusals = Array<Reply>(7).fill(geminiFailures.overloaded());
  server.script(...refusals, geminiAnswer({ text: 'Done.' }));
  // The waits double, and the last one alone takes longer.
  const { result } = start({ role: 'briefing', hardTimeoutMs: 30_000 });
  expect(await result).toMatchObject({ text: 'Done.' });
});

// The last column is the number of requests. A rejected key, a long rate limit and an unknown
// model are final at once, whereas an overloaded model is asked 5 times and a broken connection is
// tried 3 times.
test.each([
  ['a rejected key', geminiFailures.invalidKey(), 'AUTH', 1],
  ['a rate limit that lasts too long', geminiFailures.rateLimited('100s'), 'RATE_LIMIT', 1],
  ['an overloaded model', geminiFailures.overloaded(), 'OVERLOADED', 5],
  ['an unknown model without a fallback', geminiFailures.unknownModel('x'), 'MODEL', 1],
  ['a broken connection', DROP, 'ERROR', 3],
] as const)(
  '%s fails the run with its class, and is reported once',
  async (_name, failure, code, requests) => {
    skipWaits();
    // Six failures are more than the longest case uses, so a surplus retry would meet the same
    // failure and show up in the count.
    server.script(...Array<Reply>(6).fill(failure));
    const { result, events, chunks } = start();
    const error = await failureOf(result);
    expect(classifyLlmError(error)).toBe(code);
    expect(chunks.at(-1)).toEqual({ kind: 'error', text: error.message });
    // Leaves out the start event. Exactly one end event may remain, with the same API_ERROR for
    // each of these failures and without the provider's message.
    expect(ofKind(events, 'agent_run').slice(1)).toStrictEqual([
      {
        kind: 'agent_run',
        runId: 'run_test',
        phase: 'end',
        provider: 'google',
        ok: false,
        durationMs: expect.any(Number) as number,
        errorCode: 'API_ERROR',
      },
    ]);
    expect(server.requests).toHaveLength(requests);
  },
);

test('the deadline ends a run that hangs', async () => {
  // Its request may arrive after the run is over, and would take the next test's answer.
  const hanging = await startScriptedServer();
  onTestFinished(hanging.close);
  hanging.script(HANG);
  const hangingClient = createGoogleClient({ apiKey: 'key-of-the-test', baseUrl: hanging.url });
  const { result, events } = start({ hardTimeoutMs: 60 }, hangingClient);
  const error = await failureOf(result);
  expect(error.message).toBe('Gather timed out after 60ms (hard deadline)');
  expect(events.at(-1)).toMatchObject({ phase: 'end', ok: false, errorCode: 'TIMEOUT' });
});

// A function response carries only the text here, so the image follows as a part of its own in the
// same message.
test('the model sees the image that a tool returned', async () => {
  const render = tool('render', () =>
    Promise.resolve({
      content: [
        { type: 'text', text: 'Rendered.' },
        { type: 'image', data: 'AAAA', mimeType: 'image/png' },
      ],
    }),
  );
  server.script(geminiAnswer({ calls: [{ name: 'render' }] }), geminiAnswer({ text: 'A list.' }));
  await start({ tools: [render] }).result;
  expect(server.requests.at(-1)?.json.contents.at(-1).parts).toEqual([
    { functionResponse: expect.objectContaining({ response: { content: 'Rendered.' } }) },
    { inlineData: { mimeType: 'image/png', data: 'AAAA' } },
  ]);
});

// Three requests make two turns. The forced one is refused because of its toolConfig and is
// repeated without it, and the delivery still counts as forced.
test('a cache replaces instructions and tools, even if the API refuses to force a tool', async () => {
  server.script(
    geminiAnswer({ text: 'prose' }),
    geminiFailures.cacheWithToolConfig(),
    geminiAnswer(deliver),
  );
  const { result, events } = start({
    cachedContent: 'cachedContents/abc',
    tools: [tool('deliver', () => Promise.resolve(reply('ok')))],
    forcedTerminalTool: 'deliver',
  });
  expect((await result).numTurns).toBe(2);
  expect(events.at(-1)).toMatchObject({ stopReason: 'forced_emit' });
  expect(
    server.requests.map(({ json }) =>
      ['cachedContent', 'systemInstruction', 'tools', 'toolConfig'].filter(
        (field) => field in json,
      ),
    ),
  ).toEqual([['cachedContent'], ['cachedContent', 'toolConfig'], ['cachedContent']]);
});

test('a telemetry sink that throws at the end doesn’t make a successful run fail', async () => {
  server.script(geminiAnswer({ text: 'ok' }));
  const { result, events } = start({
    // Throws on the very last chunk, when the answer has already been reported.
    onChunk({ text }) {
      if (text === 'Done.') throw new Error('the page is gone');
    },
  });
  // The error reaches the caller, but the run has been recorded as successful by then, and no
  // second end event follows.
  expect((await failureOf(result)).message).toBe('the page is gone');
  expect(ofKind(events, 'agent_run').map(({ phase, ok }) => [phase, ok])).toEqual([
    ['start', undefined],
    ['end', true],
  ]);
});
