import { existsSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import type { GenerateContentParameters } from '@google/genai';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { geminiAnswer } from '../../../../standins/models/gemini.ts';
import { startScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { createGoogleClient, type GoogleResponse } from '../../../core/providers/google/client.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import type { CodingProgress } from '../record/relayContract.ts';
import { type CodingRunOptions, startCodingRun } from './run.ts';

const newRepository = testRepositories(async ({ git, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  await commit('first', { 'a.txt': 'a\n' });
});

let repository: TestRepository;
let sandboxExec: string;
beforeEach(async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  repository = await newRepository();
  // Unguarded, because the sandbox has its own tests.
  sandboxExec = await makeUnguardedSandbox(newTestFolder());
});
afterEach(() => vi.restoreAllMocks());

type Turn = GoogleResponse | (() => GoogleResponse | Promise<GoogleResponse>);

const calls = (...made: [name: string, args: Record<string, unknown>][]): GoogleResponse => ({
  functionCalls: made.map(([name, args]) => ({ name, args })),
  usageMetadata: { candidatesTokenCount: 1000 },
});
const bash = (command: string) => calls(['bash', { command }]);
const says = (text: string): GoogleResponse => ({ text });

/** Starts a run whose model answers with these turns. */
function run(turns: Turn[], options: Partial<CodingRunOptions> = {}) {
  const requests: GenerateContentParameters[] = [];
  const reportedTurns: CodingProgress[] = [];
  const live = startCodingRun({
    worktree: repository.folder,
    scratch: false,
    request: 'Fix the footer',
    startSeq: 0,
    onEvent: () => undefined,
    onTurn: (turn) => Promise.resolve(void reportedTurns.push(turn)),
    ask: () => Promise.resolve('yes'),
    approve: () => Promise.resolve(true),
    takeInput: () => [],
    model: 'gemini-3.8-flash',
    contextTools: [],
    capUsd: 2,
    sandboxExec,
    client: {
      models: {
        async generateContent(request) {
          requests.push({ ...request, contents: structuredClone(request.contents) });
          const turn = turns.shift() ?? says('Nothing more.');
          return await (typeof turn === 'function' ? turn() : turn);
        },
      },
    },
    ...options,
  });
  return {
    ...live,
    requests,
    reportedTurns,
    lastHeard: () => JSON.stringify(requests.at(-1)?.contents),
  };
}

test('a run continues turn by turn until the model has nothing left to do', async () => {
  const words = [['  ', 'And the header', 'Please']];
  const { done, reportedTurns, lastHeard } = run(
    [
      { ...bash('echo b > b.txt'), text: 'I look around first. ' },
      calls(['commit', { message: 'Footer' }]),
      says(' Done. \n'),
    ],
    { startSeq: 57, takeInput: () => words.shift() ?? [] },
  );
  const { events, ...outcome } = await done;
  expect(outcome).toMatchObject({
    status: 'finished',
    message: 'Done.',
    lastSeq: 64,
    modelTurns: 3,
  });
  expect(outcome.costUsd).toBeCloseTo((2 * 1000 * 3.75) / 1e6, 6);
  expect(events.map(({ seq, type }) => [seq, type])).toEqual([
    [58, 'message'],
    [59, 'command'],
    [60, 'diff_block'],
    [61, 'input'],
    [62, 'input'],
    [63, 'commit'],
    [64, 'message'],
  ]);
  expect(reportedTurns.map(({ steps }) => steps.map(({ kind }) => kind))).toEqual([
    ['message', 'command', 'diff', 'input', 'input'],
    ['commit'],
    ['message'],
  ]);
  expect(lastHeard()).toContain(
    String.raw`exit 0\n\n\nThe engineer sent you this while you were working: \"And the header\"\nThe engineer sent`,
  );
});

test('the engineer and the run see each other’s work at once', async () => {
  const { folder, git } = repository;
  const { done, lastHeard } = run(
    [
      bash('echo 1 > asked'),
      calls(['ask_zarn', { question: 'Is that right?' }]),
      bash('cat theirs'),
      says('Done.'),
    ],
    {
      async ask() {
        expect(await git('status', '--short')).toBe('?? asked\n');
        await writeFile(join(folder, 'theirs'), 'from the engineer');
        return 'Yes';
      },
    },
  );
  expect((await done).status).toBe('finished');
  expect(lastHeard()).toContain('from the engineer');
});

test('the prompt contains the engineer’s name', async () => {
  const turns = [bash('git push'), bash('npm publish'), says('Done.')];
  const { done, requests } = run(turns, {
    engineer: 'Mira Solberg',
    approve: () => Promise.resolve(false),
    takeInput: () => ['Go on'],
  });
  await done;
  const heard = JSON.stringify(requests).replaceAll('ask_zarn', '');
  expect(heard).not.toMatch(/zarn|\bhis\b|the engineer/i);
  for (const text of [
    "You are Kelvo, Mira Solberg's work assistant",
    'Mira Solberg said:',
    'Asks Mira Solberg ONE question',
    'pushing it is left to Mira Solberg',
    'Mira Solberg denied this command',
    'Mira Solberg sent you this',
  ]) {
    expect(heard).toContain(text);
  }
});

test('a stop immediately ends a command, a question and an approval, and the model isn’t called again', async () => {
  const never = () => new Promise<never>(() => undefined);
  const mark = join(newTestFolder(), 'running');
  const waiting: Record<string, Turn> = {
    command: bash(`touch '${mark}'; sleep 60`),
    question: calls(['ask_zarn', { question: 'Which?' }]),
    approval: bash('rm -rf ~/x'),
  };
  for (const [what, turn] of Object.entries(waiting)) {
    const asked = vi.fn(never);
    const { done, stop, requests } = run([turn], { ask: asked, approve: asked });
    const isWaiting = () => (what === 'command' ? existsSync(mark) : asked.mock.calls.length > 0);
    await vi.waitFor(() => expect(isWaiting()).toBe(true));
    stop();
    const { status, modelTurns, events } = await done;
    expect([what, status, modelTurns, requests.length]).toEqual([what, 'stopped', 1, 1]);
    expect(events.map(({ type }) => type)).toEqual(what === 'command' ? ['command'] : []);
  }
  const { done, stop } = run([]);
  stop();
  expect(await done).toMatchObject({ status: 'stopped', modelTurns: 0, lastSeq: 0 });
});

test('the changes of a command are recorded even if the model fails right after it', async () => {
  const fail = () => {
    throw new Error('429 Your credits are depleted, see your billing.');
  };
  expect(await run([bash('echo b > b.txt'), fail], {}).done).toMatchObject({
    status: 'failed',
    events: [{ type: 'command' }, { type: 'diff_block', file: 'b.txt' }],
  });
});

test('work that the model breaks off counts as finished only if the model gets to say so', async () => {
  const broken = { candidates: [{ finishReason: 'MALFORMED_FUNCTION_CALL' }] };
  const ends = async (turns: Turn[], maxTurns = 9) => {
    const { status, message, detail } = await run([bash('true'), ...turns], { maxTurns }).done;
    return [status, detail ?? message];
  };
  expect(await ends([broken, says('Done.')])).toEqual(['finished', 'Done.']);
  expect(await ends([broken, broken])).toEqual([
    'failed',
    expect.stringMatching(/in the middle of its answer/),
  ]);
  expect(await ends([says('')], 1)).toEqual(['failed', expect.stringMatching(/used up/)]);
});

/** The test controls the run's time, so it doesn't matter how long the machine takes for the work. */
function stopTheClock(): void {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  onTestFinished(() => void vi.useRealTimers());
}

test('the engineer may take longer than the run’s time limit', async () => {
  stopTheClock();
  const { done, lastHeard } = run([calls(['ask_zarn', { question: 'Which?' }]), says('Done.')], {
    hardTimeoutMs: 3_000,
    takeInput: () => ['Yes'],
    async ask() {
      await vi.advanceTimersByTimeAsync(3_500);
      return 'The first';
    },
  });
  expect(await done).toMatchObject({
    status: 'finished',
    events: [{ answer: 'The first' }, { text: 'Yes' }, {}],
  });
  expect(lastHeard()).toContain(String.raw`sent you this before seeing your question: \"Yes\"`);
});

test('neither the computer’s sleep nor a lost connection ends a run', async () => {
  holdTimers();
  const sleep = () => {
    // On a Mac, this clock goes on.
    vi.spyOn(performance, 'now').mockReturnValue(performance.now() + 3_600_000);
    throw new Error('fetch failed');
  };
  const offline = () => {
    throw new Error('fetch failed');
  };
  const { done, requests } = run([sleep, offline, offline, says('Done.')]);
  await vi.waitFor(() => expect(requests).not.toHaveLength(0));
  await vi.waitFor(async () => {
    await vi.advanceTimersByTimeAsync(5_000);
    expect(requests).toHaveLength(4);
  });
  expect(await done).toMatchObject({ status: 'finished', message: 'Done.', modelTurns: 4 });
});

test('the model may take longer for a long file than other roles have for an answer', async () => {
  vi.stubEnv('KELVO_GOOGLE_CALL_TIMEOUT_MS', '50');
  const server = await startScriptedServer();
  onTestFinished(server.close);
  server.script({ ...geminiAnswer({ text: 'Done.' }), delayMs: 500 });
  const client = createGoogleClient({ apiKey: 'key-of-the-test', baseUrl: server.url });
  expect(await run([], { client }).done).toMatchObject({ status: 'finished', modelTurns: 1 });
});

test('a stopped run doesn’t wait long for the model', async () => {
  stopTheClock();
  const { done, stop, requests } = run([() => new Promise<never>(() => undefined)]);
  await vi.waitFor(() => expect(requests).toHaveLength(1));
  stop();
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await done).toMatchObject({ status: 'stopped', modelTurns: 1 });
});

test('a run that takes too long fails, and its command ends with it', async () => {
  stopTheClock();
  const mark = join(newTestFolder(), 'running');
  const { done } = run([bash(`touch '${mark}'; sleep 900`)], { hardTimeoutMs: 100_000 });
  // Each look at the file moves the clock forward a little.
  await vi.waitFor(() => expect(existsSync(mark)).toBe(true));
  await vi.advanceTimersByTimeAsync(100_000);
  expect(await done).toMatchObject({
    status: 'failed',
    detail: 'Gather timed out after 100000ms (hard deadline)',
    events: [{ type: 'command', exitCode: 130 }],
  });
});

test.each<[string, Partial<CodingRunOptions>, object]>([
  [
    'its money is spent',
    { capUsd: 0.003 },
    { status: 'cost-cap', modelTurns: 2, costUsd: 0.00375 },
  ],
  [
    'its model has no price',
    { model: 'gemini-x' },
    {
      status: 'failed',
      detail: expect.stringContaining('no price for model "gemini-x"') as string,
    },
  ],
  [
    'its worktree is gone',
    { worktree: '/gone' },
    { status: 'failed', detail: 'The worktree /gone is missing.' },
  ],
  ['its turns are used up', { maxTurns: 1 }, { status: 'finished', message: 'Out of turns.' }],
])('a run ends when %s', async (_why, options, outcome) => {
  expect(await run([bash('true'), says('Out of turns.')], options).done).toMatchObject(outcome);
});
