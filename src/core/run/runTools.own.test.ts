/**
 * The same run on every provider: the vendors' own clients and the real agent SDK, against stand-ins.
 */
import { mkdtempSync, readdirSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import * as z from 'zod';

import type { ModelAsk, PreparedAnswer } from '../../../standins/models/answers.ts';
import {
  anthropicAnswer,
  anthropicFailures,
  anthropicStream,
} from '../../../standins/models/anthropic.ts';
import { geminiFailures } from '../../../standins/models/gemini.ts';
import { openaiFailures } from '../../../standins/models/openai.ts';
import {
  DROP,
  HANG,
  type HttpReply,
  type Reply,
  type Responder,
  type ScriptedServer,
  STALL,
  startScriptedServer,
} from '../../../standins/models/scriptedServer.ts';
import { startTestModels } from '../../../standins/models/testModels.ts';
import { PROVIDER_IDS, type ProviderId } from '../../models/providerIds.ts';
import { MAX_REPLY_BYTES } from '../../shared/http.ts';
import { classifyLlmError, type FailureClass, failureClassOf } from '../../shared/llmErrors.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { holdTimers, skipWaits } from '../../shared/testTimers.ts';
import { MAX_NETWORK_RETRIES, PATIENCE } from '../providers/askUntilAnswered.ts';
import type { AgentChunk } from '../providers/contracts.ts';
import { createComplete } from '../providers/createComplete.ts';
import type { KelvoTool } from '../tools/toolTypes.ts';
import { bindTools } from './bindTools.ts';
import { failureCode } from './failureCode.ts';
import { runTools } from './runTools.ts';
import type { ToolRun } from './toolRun.ts';

let answer: PreparedAnswer;
/**
 * Holds only the asks that reached `answer`. A reply queued with `script` doesn't add one, so
 * tests can tell answered requests from refused ones.
 */
const asks: ModelAsk[] = [];
/**
 * Made before TMPDIR is stubbed, so it lies in the machine's real temporary folder. Tests expect
 * it to be empty once a run is over.
 */
const temporary = mkdtempSync(join(tmpdir(), 'kelvo-test-'));

/**
 * The callback looks `answer` up when a request arrives instead of taking its value here, where it
 * is still undefined.
 */
const standins = await startTestModels((ask) => {
  asks.push(ask);
  return answer(ask);
});
beforeAll(() => {
  // Silences the log but keeps recording its calls, which the test about quoting the key reads
  // later.
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  vi.stubEnv('TMPDIR', temporary);
});
afterAll(() => rmSync(temporary, { recursive: true }));

/** What a vendor always answers, by the run's prompt, which is the code that it fails with. */
const REFUSALS: Readonly<Record<string, Reply>> = {
  RATE_LIMIT: anthropicFailures.rateLimited(),
  NETWORK: DROP,
  QUERY_THREW: anthropicFailures.overloaded(),
};
/**
 * These runs are still going while other tests check that `temporary` is empty, so their files
 * need a folder of their own.
 */
const folderOfRefused = mkdtempSync(join(tmpdir(), 'kelvo-test-'));
let refusing: ScriptedServer;
let refused: Readonly<Record<string, ReturnType<typeof start>>>;
// The agent SDK waits for 8 s between its requests, so these runs do that during the other tests.
beforeAll(async () => {
  refusing = await startScriptedServer({
    // Each of these runs has its failure code as its prompt, so the first message's text picks the
    // reply. With that, one server can serve all three runs at once, whatever order their requests
    // arrive in.
    usually: ({ json }) => REFUSALS[json.messages[0].content[0].text]!,
  });
  // Both variables hold for the whole process, so they are swapped only while these runs start,
  // and put back below for the other tests.
  vi.stubEnv('ANTHROPIC_BASE_URL', refusing.url);
  vi.stubEnv('TMPDIR', folderOfRefused);
  refused = Object.fromEntries(
    Object.keys(REFUSALS).map((code) => [code, start('anthropic', { userPrompt: code })]),
  );
  // These promises can reject long before a test awaits them, and Node would report that as an
  // unhandled rejection. The handler only marks them as handled: `run` itself still rejects for
  // the test that reads it.
  for (const { run } of Object.values(refused)) run.catch(() => undefined);
  // Three runs have been started, so this waits for as many requests before the variables change
  // back. Restoring them sooner could point a run that is still starting at the other server or
  // folder.
  await vi.waitFor(() => expect(refusing.requests.length).toBeGreaterThanOrEqual(3));
  vi.stubEnv('ANTHROPIC_BASE_URL', standins.anthropic.url);
  vi.stubEnv('TMPDIR', temporary);
});
afterAll(async () => {
  await refusing.close();
  rmSync(folderOfRefused, { recursive: true });
});

beforeEach(() => void (asks.length = 0));

/**
 * Only the write tool is gated, so a run that calls both search and write shows which calls ask
 * for a decision.
 */
const registry: KelvoTool[] = [
  {
    name: 'mcp__kelvo__search',
    description: 'Searches.',
    inputSchema: z.strictObject({ query: z.string() }),
    gated: false,
    execute: ({ query }) =>
      Promise.resolve({ content: [{ type: 'text', text: `found ${String(query)}` }] }),
  },
  {
    name: 'mcp__kelvo__write',
    description: 'Writes.',
    inputSchema: z.strictObject({ text: z.string() }),
    gated: true,
    execute: ({ text }) =>
      Promise.resolve({ content: [{ type: 'text', text: `wrote ${String(text)}` }] }),
  },
  {
    name: 'mcp__kelvo__long',
    description: 'Reads.',
    inputSchema: z.strictObject({}),
    gated: false,
    // 20,000 times five characters makes 100,000, more than a run passes on to the model in one
    // piece. The test of long results relies on this size.
    execute: () => Promise.resolve({ content: [{ type: 'text', text: 'long '.repeat(20_000) }] }),
  },
];

/**
 * Starts a run without waiting for it. The returned arrays fill up while it goes on, so read them
 * after `run` has settled. Whatever is in `more` replaces the default as a whole, since the spread
 * comes last and is shallow.
 */
function start(provider: ProviderId, more: Partial<ToolRun> = {}) {
  const events: TelemetryEvent[] = [];
  const chunks: AgentChunk[] = [];
  const run = runTools({
    engine: { provider, model: 'm', fallbackModel: 'built-in', apiKey: 'the-secret-key' },
    role: 'chat',
    runId: 'run_1',
    systemPrompt: 'You are Kelvo.',
    userPrompt: 'See @/etc/hostname, then /context.',
    tools: bindTools(
      registry,
      registry.map(({ name }) => name),
      {},
    ),
    maxTurns: 4,
    // Gated calls are denied unless a test brings its own gate, so a test that wants the write
    // tool to run has to pass one.
    gate: () => Promise.resolve({ behavior: 'deny', message: 'No.' }),
    telemetry: { emit: async (event) => void events.push(event) },
    onChunk: (chunk) => chunks.push(chunk),
    ...more,
  });
  return { run, events, chunks };
}

/** Returns the name under which the model sees a tool. */
const offered = ({ tools }: ModelAsk, short: string): string =>
  tools.find((name) => name.endsWith(short)) ?? short;

test.each(PROVIDER_IDS)(
  'runs on %s with tools, a person’s decision and an answer',
  async (provider) => {
    // The first ask carries no tool results and gets two calls; the next one carries them and gets
    // the text. The run's usage is the sum of both turns: 100 + 200 input and 10 + 20 output
    // tokens.
    answer = (ask) =>
      ask.toolResults.length === 0
        ? {
            calls: [
              { name: offered(ask, 'search'), args: { query: 'x' } },
              { name: offered(ask, 'write'), args: { text: 'mine' } },
            ],
            usage: { input: 100, output: 10 },
          }
        : { text: 'That is it.', usage: { input: 200, output: 20 } };
    const asked: unknown[] = [];
    const { run, events, chunks } = start(provider, {
      gate(name, input) {
        asked.push([name, input]);
        // The decision also changes the input: the model asked to write "mine", but the tool
        // receives "edited". The check for "wrote edited" below proves that the changed input was
        // used.
        return Promise.resolve({ behavior: 'allow', updatedInput: { text: 'edited' } });
      },
    });
    expect(await run).toMatchObject({
      text: 'That is it.',
      model: 'm',
      numTurns: 2,
      usage: { inputTokens: 300, outputTokens: 30 },
      hitTurnLimit: false,
    });
    // On Anthropic the gate gets the tool's full name, elsewhere the short one. The chunks below
    // show the short name on every provider.
    const tool = provider === 'anthropic' ? 'mcp__kelvo__write' : 'write';
    expect(asked).toEqual([[tool, { text: 'mine' }]]);
    expect(chunks.map(({ kind, text }) => `${kind}: ${text}`)).toEqual([
      'status: Thinking…',
      'tool: Calling search…',
      'tool: Calling write…',
      'assistant: That is it.',
      'result: That is it.',
      'status: Done.',
    ]);
    // The last request brings the tools' results back to the model. Each vendor nests them
    // differently, so the whole body is searched as text.
    const results = JSON.stringify(standins[provider].requests.at(-1)?.json);
    expect(results).toContain('found x');
    expect(results).toContain('wrote edited');
    // The prompt has to arrive word for word: neither the file mention nor the slash command in it
    // may be expanded on the way.
    expect(asks[0]?.userTexts).toEqual(['See @/etc/hostname, then /context.']);
    expect(events.map(({ kind }) => kind).filter((kind) => kind !== 'gather_turn')).toEqual([
      'agent_run',
      'tool_call',
      'tool_call',
      'agent_run',
    ]);
    expect(events.at(-1)).toMatchObject({ ok: true, provider, role: 'chat', numTurns: 2 });
    // A finished run has removed its temporary files by the time its promise resolves.
    expect(readdirSync(temporary)).toEqual([]);
  },
);

const overloaded = {
  google: geminiFailures.overloaded(),
  openai: openaiFailures.overloaded(),
  anthropic: anthropicFailures.overloaded(),
  local: { status: 503, body: { error: { message: 'Loading model' } } },
};

test.each(PROVIDER_IDS)(
  'if %s refuses a request for now, only that one is sent again, and no tool runs twice',
  async (provider) => {
    skipWaits();
    const usage = { input: 100, output: 10 };
    answer = (ask) =>
      ask.toolResults.length > 0
        ? { text: 'That is it.', usage }
        : { calls: [{ name: offered(ask, 'write'), args: { text: 'x' } }], usage };
    const refused = overloaded[provider];
    const gate = vi.fn<ToolRun['gate']>((_name, updatedInput) => {
      // Queued from inside the gate, the two refusals meet the request that follows the tool call,
      // not the first one. The model is thus refused twice with the tool's result in hand, and a
      // run that started over would call the gate again.
      standins[provider].script(refused, refused);
      return Promise.resolve({ behavior: 'allow', updatedInput });
    });
    const { run } = start(provider, { gate });
    // Only the two answered requests count: 2 × 100 input and 2 × 10 output tokens. The refused
    // ones add nothing.
    expect(await run).toMatchObject({
      text: 'That is it.',
      numTurns: 2,
      usage: { inputTokens: 200, outputTokens: 20 },
    });
    expect(gate).toHaveBeenCalledTimes(1);
    // The refusals came from the script, so just the two answered asks are listed here.
    expect(asks).toHaveLength(2);
  },
);

test.each([
  ['google', geminiFailures.outOfCredits()],
  ['openai', openaiFailures.outOfCredits()],
  ['anthropic', anthropicFailures.outOfCredits()],
] as const)(
  'a run on %s that fails says whether it has cost anything',
  async (provider, refusal) => {
    const failureOf = (run: Promise<unknown>) => run.catch((error: unknown) => error);
    // One refusal is enough because a run doesn't ask again when credits are out. It fails on its
    // very first request, before any usage was reported, so the error has no `hasCost` at all
    // rather than false.
    standins[provider].script(refusal);
    expect(await failureOf(start(provider).run)).not.toHaveProperty('hasCost');
    answer = (ask) => {
      // The refusal is queued while the first request is being answered, so it hits the second. By
      // then the run has used 9 input tokens, and its error says so.
      standins[provider].script(refusal);
      return {
        calls: [{ name: offered(ask, 'search'), args: { query: 'x' } }],
        usage: { input: 9 },
      };
    };
    expect(await failureOf(start(provider).run)).toHaveProperty('hasCost', true);
  },
);

const deliver: KelvoTool = {
  name: 'mcp__kelvo__deliver',
  description: 'Delivers.',
  inputSchema: z.strictObject({ text: z.string() }),
  gated: false,
  // An empty text is rejected with a result marked as an error, not with an exception. The answers
  // below look for parts of these two messages, so change them together.
  execute: ({ text }) =>
    Promise.resolve(
      text
        ? { content: [{ type: 'text', text: 'Delivered.' }] }
        : { content: [{ type: 'text', text: 'Rejected: needs a text.' }], isError: true },
    ),
};

test.each(PROVIDER_IDS)(
  'a model from %s learns why its delivery was rejected',
  async (provider) => {
    // The first ask has no results, so the model delivers an empty text and is rejected. The
    // second sees "needs a text" and delivers "mine". If it is asked again after "Delivered.", it
    // just ends. The two calls are thus reported as false, then true.
    answer = (ask) => {
      if (ask.toolResults.at(-1)?.includes('Delivered.')) return { text: 'Done.' };
      const text = ask.toolResults.at(-1)?.includes('needs a text') ? 'mine' : '';
      return { calls: [{ name: offered(ask, 'deliver'), args: { text } }] };
    };
    const { run, events } = start(provider, { tools: [deliver], terminalTool: 'deliver' });
    expect((await run).errorCode).toBeUndefined();
    const calls = events.flatMap((event) => (event.kind === 'tool_call' ? event.ok : []));
    expect(calls).toEqual([false, true]);
  },
);

test.each(PROVIDER_IDS)(
  'a delivery on %s counts even if the time is up before the turn’s other call has ended',
  async (provider) => {
    holdTimers();
    const timeLimitMs = 60_000;
    // Keeps the name and schema of the search tool, but its promise never settles, so that call is
    // still open when the time runs out.
    const endless: KelvoTool = { ...registry[0]!, execute: () => new Promise(() => undefined) };
    answer = (ask) => ({
      calls: [
        { name: offered(ask, 'search'), args: { query: 'x' } },
        { name: offered(ask, 'deliver'), args: { text: 'mine' } },
      ],
    });
    const { run, chunks } = start(provider, {
      tools: [endless, deliver],
      terminalTool: 'deliver',
      timeLimitMs,
      telemetry: {
        // The delivery is the only call that can end, so its event is the moment to move the held
        // clock by the full limit. The time is then up with the delivery made and the search
        // pending.
        async emit({ kind }) {
          if (kind === 'tool_call') vi.advanceTimersByTime(timeLimitMs);
        },
      },
    });
    // The run resolves instead of rejecting: the delivery stands, and the timeout is only noted as
    // its error code.
    expect(await run).toMatchObject({ errorCode: 'TIMEOUT' });
    expect(chunks.at(-1)).toEqual({ kind: 'status', text: 'Done.' });
  },
);

test.each<[string, Reply | Responder]>([
  ['CREDITS', anthropicFailures.outOfCredits()],
  [
    'TIMEOUT',
    () => {
      // The clock is held, so it has to be moved by hand. Doing it in a responder means that this
      // happens only once the request after the delivery has arrived.
      vi.advanceTimersByTime(5000);
      return HANG;
    },
  ],
])(
  'a delivery on Anthropic counts even if the request after it fails with %s',
  async (errorCode, reply) => {
    holdTimers();
    const usage = { input: 1000, output: 100 };
    answer = (ask) => ({ calls: [{ name: offered(ask, 'deliver'), args: { text: 'x' } }], usage });
    const tool: KelvoTool = {
      ...deliver,
      async execute(args, deps) {
        // Queued while the tool runs, the failure can't hit the request that asked for the
        // delivery, only the one after it.
        standins.anthropic.script(reply);
        return await deliver.execute(args, deps);
      },
    };
    const { run, events } = start('anthropic', { tools: [tool], terminalTool: 'deliver' });
    expect(await run).toMatchObject({ errorCode });
    const paid = { inputTokens: 1000, outputTokens: 100 };
    // The end is reported as a success that carries an error code, with the tokens of the one
    // answered request.
    expect(events.at(-1)).toMatchObject({ phase: 'end', ok: true, errorCode, ...paid });
  },
);

test('the end of a run on Anthropic reports the tokens read from the cache and written to it', async () => {
  answer = () => ({ text: 'fine', usage: { input: 100, cached: 20, written: 50 } });
  const { run, events } = start('anthropic');
  await run;
  const tokens = { inputTokens: 30, cacheReadTokens: 20, cacheCreationTokens: 50 };
  expect(events.at(-1)).toMatchObject({ phase: 'end', ...tokens });
});

test('a tool’s result reaches an Anthropic model in the conversation, however long, and so does an image', async () => {
  answer = (ask) =>
    ask.toolResults.length === 0 ? { calls: [{ name: offered(ask, 'long') }] } : {};
  const frame = { mediaType: 'image/png', base64: PIXEL };
  await start('anthropic', { frame }).run;
  const { messages } = standins.anthropic.requests.at(-1)!.json;
  expect(messages[0].content).toMatchObject([{ type: 'text' }, { type: 'image' }]);
  // Of the tool's 100,000 characters 45,000 are kept, which is 9,000 whole repeats of "long ", and
  // the note counts the other 55,000.
  expect(messages.at(-1).content[0].content[0].text).toMatch(
    /^(long )+\n\[Cut here: 55000 more characters\.\]$/,
  );
});

const PIXEL =
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';

/**
 * These are the codes that `failureCode` is asked to tell apart. It can also return others, such
 * as QUERY_THREW, which the tests below expect for failures outside this list.
 */
const CODES = ['CREDITS', 'AUTH', 'RATE_LIMIT', 'MODEL', 'TIMEOUT', 'NETWORK'] as const;

/** The agent SDK sends more requests again than the program does, and rejected keys too. */
const ATTEMPTS = 1 + PATIENCE.minute.retries;

/**
 * The tool name used below contains "payment", but the failure is expected to be QUERY_THREW: a
 * word in a schema error must not pass for a problem with credits.
 */
const badRequest = (tool: string): Reply => ({
  status: 400,
  body: {
    type: 'error',
    error: { type: 'invalid_request_error', message: `Invalid schema for '${tool}'` },
  },
});

test.each<[ProviderId, string, Reply]>([
  ['anthropic', 'AUTH', anthropicFailures.invalidKey()],
  ['anthropic', 'CREDITS', anthropicFailures.outOfCredits()],
  ['anthropic', 'QUERY_THREW', badRequest('find_payment')],
  ['anthropic', 'TIMEOUT', HANG],
  ['anthropic', 'TIMEOUT', STALL],
  ['openai', 'AUTH', openaiFailures.invalidKey()],
  ['openai', 'NETWORK', DROP],
  ['openai', 'TIMEOUT', STALL],
  ['google', 'AUTH', geminiFailures.invalidKey()],
  ['google', 'NETWORK', DROP],
  ['google', 'TIMEOUT', STALL],
  ['local', 'NETWORK', DROP],
  ['local', 'TIMEOUT', HANG],
])('a run on %s fails with %s and returns no answer', async (provider, code, reply) => {
  skipWaits();
  // Queues as many replies as a run may send requests, so that a repeated request meets the same
  // failure and not `answer`.
  standins[provider].script(...Array<Reply>(ATTEMPTS).fill(reply));
  // The agent SDK's child has to start first.
  const timeLimitMs = provider === 'anthropic' ? 1000 : 200;
  // Only the timeout rows get a short limit. With one on the others, a slow start could end in
  // TIMEOUT before the expected failure came.
  await expectFailure(start(provider, code === 'TIMEOUT' ? { timeLimitMs } : {}), code);
});

test.each(Object.keys(REFUSALS))(
  'a run on anthropic whose requests all fail with %s returns no answer',
  async (code) => {
    await expectFailure(refused[code]!, code, folderOfRefused);
    // The three runs share a server, so each one's requests are found by the code in their prompt.
    const sent = refusing.requests.filter(({ body }) => body.includes(code));
    // A dropped connection and a refusal are retried by separate counts, and the first request
    // comes on top of each.
    expect(sent).toHaveLength(code === 'NETWORK' ? 1 + MAX_NETWORK_RETRIES : ATTEMPTS);
  },
);

/**
 * Checks what all failed runs share: the code, the chunks, the closing event and an emptied
 * folder. The chunks are compared in full, so a partial answer or a closing "Done." would fail the
 * test.
 */
async function expectFailure(
  { run, chunks, events }: ReturnType<typeof start>,
  code: string,
  folder = temporary,
): Promise<void> {
  const failure = (await run.catch((error: unknown) => error)) as Error;
  expect(failureCode(failure, CODES)).toBe(code);
  expect(chunks).toEqual([
    { kind: 'status', text: 'Thinking…' },
    { kind: 'error', text: failure.message },
  ]);
  expect(events.at(-1)).toMatchObject({ phase: 'end', ok: false });
  // The folder may be emptied slightly after the promise has rejected, so this polls instead of
  // looking once.
  await vi.waitFor(() => expect(readdirSync(folder)).toEqual([]));
}

test.each(PROVIDER_IDS.flatMap((id) => [200, 403].map((status) => [status, id] as const)))(
  'a web page with status %i instead of an answer from %s says nothing about the key',
  async (status, provider) => {
    // The page has words that could suggest a bad key or missing credits. As it isn't a vendor's
    // reply, they must not count, even with status 200.
    const page = '<!doctype html><title>Sign in</title><p>Unauthorized. Billing: room 12</p>';
    const headers = { 'content-type': 'text/html' };
    standins[provider].script(...Array<Reply>(ATTEMPTS).fill({ status, headers, body: page }));
    const failure: unknown = await start(provider).run.catch((error: unknown) => error);
    expect(failureClassOf(failure)).toBe('BLOCKED');
    expect(classifyLlmError(failure)).toBe('ERROR');
  },
);

/** A firewall's words may sound like the vendor's. */
const byFirewall = [403, 401].map((status) => ({ status, body: 'Unauthorized API key or app' }));

// The spread gives six rows: two firewall statuses for each of three vendors, all with plain text
// as the body. The rows after it are vendors' own refusals, where the same kind of status can mean
// a blocked country, a key or credits.
test.each<[FailureClass, ProviderId, Reply]>([
  ...(['anthropic', 'openai', 'google'] as const).flatMap((provider) =>
    byFirewall.map((reply) => ['BLOCKED', provider, reply] as [FailureClass, ProviderId, Reply]),
  ),
  ['BLOCKED', 'anthropic', anthropicFailures.blockedCountry()],
  ['BLOCKED', 'openai', openaiFailures.blockedCountry()],
  ['BLOCKED', 'google', geminiFailures.blockedCountry()],
  ['AUTH', 'anthropic', anthropicFailures.restrictedKey()],
  ['AUTH', 'google', geminiFailures.blockedKey()],
  ['CREDITS', 'anthropic', anthropicFailures.spendingLimit()],
])(
  'only the vendor’s own words reject a key: %s from %s for %j',
  async (errorClass, provider, reply) => {
    standins[provider].script(...Array<Reply>(ATTEMPTS).fill(reply));
    const byRun: unknown = await start(provider).run.catch((error: unknown) => error);
    const complete = createComplete(provider, { apiKey: 'k', model: 'm' });
    // A run that gives up early leaves queued replies behind. They are dropped here so that the
    // completion gets exactly the one queued next.
    standins[provider].reset();
    standins[provider].script(reply);
    const byCompletion: unknown = await complete({ prompt: 'hi' }).catch((error: unknown) => error);
    expect([byRun, byCompletion].map(failureClassOf)).toEqual([errorClass, errorClass]);
  },
);

test('an Anthropic model that breaks off is reported like any other', async () => {
  // Each ask gets the same broken-off text. The run asks once more after the first, so the error
  // says "twice".
  answer = () => ({ text: 'Half of', ending: 'max_tokens' });
  await expect(start('anthropic').run).rejects.toThrow(
    'in the middle of its answer twice (max_tokens)',
  );
});

const begun = (ending?: string): HttpReply =>
  anthropicStream(anthropicAnswer({ text: 'You must ', ...(ending && { ending }) }));

// After a limit or a lost connection, "You must " is kept and "not delete it." is added to it.
// After a refusal, the first part is thrown away and the second answer stands alone. The lost
// connection is made by cutting the stream from its `message_delta` event on, so the text arrives
// but no ending does.
test.each<[string, HttpReply, string]>([
  ['its limit', begun('max_tokens'), 'You must not delete it.'],
  [
    'a lost connection',
    { ...begun(), body: String(begun().body).replace(/event: message_delta[^]*/, '') },
    'You must not delete it.',
  ],
  ['a refusal', begun('refusal'), 'not delete it.'],
])(
  'what an Anthropic model says after %s completes its answer or replaces it',
  async (_, reply, whole) => {
    answer = () => ({ text: 'not delete it.' });
    standins.anthropic.script(reply);
    expect((await start('anthropic').run).text).toBe(whole);
  },
);

test.each(PROVIDER_IDS)('never quotes the key or the words that %s refuses', async (provider) => {
  const userPrompt = 'On Friday we tell them that the merger is off.';
  // The key appears bare and in quotes, and the prompt follows, so hiding only one form of the key
  // or only the key would not be enough.
  const message = `Wrong key: the-secret-key, see "the-secret-key" with ${userPrompt}`;
  const refusal = {
    anthropic: { type: 'error', error: { type: 'authentication_error', message } },
    google: { error: { code: 400, message, details: [{ reason: 'API_KEY_INVALID' }] } },
    openai: { error: { message, code: 'invalid_api_key' } },
    local: { error: { message, code: 'invalid_api_key' } },
  }[provider];
  // Earlier tests have logged to the same spy, so its calls are cleared to leave just those of
  // this run.
  const logged = vi.mocked(console.error).mockClear();
  standins[provider].script(...Array(ATTEMPTS).fill({ status: 401, body: refusal }));
  const { run, chunks, events } = start(provider, { userPrompt });
  const failure = (await run.catch((error: unknown) => error)) as Error;
  expect(failureCode(failure, CODES)).toBe('AUTH');
  const reported = JSON.stringify([failure.message, chunks, events, logged.mock.calls]);
  // Shows that the vendor's message was passed on with the key masked. Without this check, the
  // next one would also pass if nothing had been reported.
  expect(reported).toContain('Wrong key: ***');
  expect(reported).not.toMatch(/the-secret-key|merger/);
});

test('a run whose time is up before its child starts never calls the vendor', async () => {
  answer = () => ({ text: 'fine' });
  const late = start('anthropic', { timeLimitMs: 1, userPrompt: 'Too late' });
  await expect(late.run).rejects.toThrow('timed out');
  // By the time it ends, the first one would have called as well.
  await start('anthropic', { userPrompt: 'In time' }).run;
  // Only the second prompt reached the vendor, although the first run had been started before it.
  expect(asks.map(({ userTexts }) => userTexts)).toEqual([['In time']]);
});

test('runs that can’t start on a full disk don’t block later ones', async () => {
  answer = () => ({ text: 'fine' });
  // The folder doesn't exist, so a run fails when it tries to create its files there.
  vi.stubEnv('TMPDIR', join(temporary, 'none'));
  // As many as may run at the same time.
  const runs = Array.from({ length: 8 }, () => start('anthropic').run);
  // TMPDIR is restored only after all of them have ended, since a run that was still starting
  // would otherwise find a working folder. If a failed run kept its place, the last run below
  // would wait forever.
  const ends = await Promise.allSettled(runs);
  vi.stubEnv('TMPDIR', temporary);
  expect(ends.map(({ status }) => status)).toEqual(Array(8).fill('rejected'));
  expect(await start('anthropic').run).toMatchObject({ text: 'fine' });
});

test.each(PROVIDER_IDS)(
  'an unknown model on %s is replaced by the built-in one',
  async (provider) => {
    answer = () => ({ text: 'fine' });
    const refusal = {
      anthropic: anthropicFailures.unknownModel('m'),
      google: geminiFailures.unknownModel('m'),
      openai: openaiFailures.unknownModel('m'),
      local: openaiFailures.unknownModel('m'),
    }[provider];
    // The agent SDK tries again without streaming.
    standins[provider].script(refusal, ...(provider === 'anthropic' ? [refusal] : []));
    const { run, events } = start(provider);
    expect(await run).toMatchObject({ text: 'fine', model: 'built-in' });
    // One switch is reported per run, even on Anthropic, where the model is refused twice.
    expect(events.filter(({ kind }) => kind === 'model_fallback')).toHaveLength(1);
  },
);

test.each(PROVIDER_IDS)(
  'a model from %s that never stops calling a tool is stopped',
  async (provider) => {
    answer = (ask) => ({ calls: [{ name: offered(ask, 'search'), args: { query: 'again' } }] });
    expect(await start(provider).run).toMatchObject({ text: '', hitTurnLimit: true });
    // `start` allows 4 turns, and one more request may ask for a closing answer. The text is empty
    // because the model only ever returned calls.
    expect(asks.length).toBeLessThanOrEqual(5);
  },
);

test.each(PROVIDER_IDS)(
  'on %s, the last answer of a run says what had been found by then',
  async (provider) => {
    // The search tool itself returns "found again", so "Answer now" can only come from the run,
    // which adds it to the last tool result when the turns run out. A model that obeys has not hit
    // the limit.
    answer = (ask) =>
      ask.toolResults.at(-1)?.includes('Answer now')
        ? { text: 'This much.' }
        : { calls: [{ name: offered(ask, 'search'), args: { query: 'again' } }] };
    expect(await start(provider).run).toMatchObject({ text: 'This much.', hitTurnLimit: false });
    const { tool_choice: choice, toolConfig } = standins[provider].requests.at(-1)!.json;
    // The agent SDK offers the tools until the end.
    const barred = { google: { functionCallingConfig: { mode: 'NONE' } }, anthropic: undefined };
    // Google puts the ban on calls in `toolConfig`, the others in `tool_choice`. On Anthropic
    // neither is sent, so both sides are undefined.
    expect(choice ?? toolConfig).toEqual({ openai: 'none', local: 'none', ...barred }[provider]);
  },
);

test('a missing agent SDK program is distinguished from a failed run', async () => {
  // `start` replaces the engine as a whole, so adding a `cliPath` means giving all its other
  // fields again.
  const engine = { provider: 'anthropic', model: 'm', fallbackModel: 'm', apiKey: 'k' } as const;
  const { run } = start('anthropic', { engine: { ...engine, cliPath: '/no/such/program' } });
  const failure = await run.catch((error: unknown) => error);
  expect(failureCode(failure, CODES)).toBe('SDK_LOAD_FAILED');
});

test('the agent SDK’s child doesn’t collect an endless answer', async () => {
  const piece = anthropicStream(anthropicAnswer({ text: 'x'.repeat(16 * 1024) }));
  // Repeats one event until its text adds up to the limit: for a limit of 1 MiB, 16 KiB would be
  // sent 64 times. The JSON around each piece takes the body past it.
  const repeated = (event: string) => event.repeat(MAX_REPLY_BYTES / 1024 / 16);
  // The pattern has no global flag and its dot stops at a line break, so just the first delta
  // event is multiplied and the stream's start and end stay intact.
  const body = String(piece.body).replace(/event: content_block_delta\n.*\n\n/, repeated);
  standins.anthropic.script({ ...piece, body });
  await expect(start('anthropic').run).rejects.toThrow('the answer is too long');
});
