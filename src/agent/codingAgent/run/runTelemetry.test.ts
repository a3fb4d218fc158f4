import { expect, test } from 'vitest';

import type { CodingRunOutcome } from '../record/codingRun.ts';
import type { CodingStep } from '../record/codingStep.ts';
import {
  codingRunEvent,
  commandReachesOutside,
  conversationRefOf,
  invokesEnv,
} from './runTelemetry.ts';

const facts = {
  runId: 'run_1',
  sessionRef: 's1',
  worktree: '/w/shop',
  origin: 'phone',
  trigger: 'start',
  startedAt: 1_000,
  questionsAsked: 0,
} as const;

test('a run’s event contains counts and codes, but none of its words', () => {
  const steps: CodingStep[] = [
    { type: 'lookup', tool: 'search_jira', query: 'secret', ok: true, empty: true, resultChars: 1 },
    { type: 'lookup', tool: 'search_jira', query: 'secret', ok: false, resultChars: 0 },
    {
      type: 'command',
      cmd: 'cat ~/secret; env',
      exitCode: 1,
      outputHead: 'secret',
      sandboxDenied: true,
    },
  ];
  const outcome: CodingRunOutcome = {
    status: 'finished',
    message: 'secret',
    costUsd: 0.5,
    events: steps.map((step, seq) => ({ ...step, seq, at: '' })),
    lastSeq: 3,
    modelTurns: 4,
  };
  const event = codingRunEvent(facts, outcome, { isQuestionOpen: true, now: 3_000, newCommits: 2 });
  expect(event).toMatchObject({
    kind: 'coding_run',
    ok: true,
    outcome: 'done',
    durationMs: 2_000,
    lookups: 2,
    emptyLookups: 1,
    failedLookups: 1,
    commands: 1,
    commandsOutsideWorkspace: 1,
    envCommands: 1,
    globalInstalls: 0,
    sandboxDenials: 1,
    newCommits: 2,
  });
  expect(JSON.stringify(event)).not.toContain('secret');
});

test.each([
  ['stopped', undefined, true, 'question', undefined],
  ['stopped', undefined, false, 'interrupted', undefined],
  ['cost-cap', undefined, false, 'cost_cap', undefined],
  ['failed', 'No Google AI key is set in Kelvo.', false, 'failed', 'NO_KEY'],
  ['failed', '500', false, 'failed', 'RUN_FAILED'],
] as const)(
  'reports the outcome of a run with the status %s, the detail %s and an open question: %s',
  (status, detail, isQuestionOpen, outcome, errorCode) => {
    const ended = { status, message: '', costUsd: 0, events: [], lastSeq: 0, modelTurns: 0 };
    const event = codingRunEvent(
      facts,
      { ...ended, ...(detail && { detail }) },
      { isQuestionOpen, now: 0, newCommits: 0 },
    );
    expect(event).toMatchObject({ ok: false, outcome, errorCode, durationMs: 0 });
  },
);

test('commands that reach outside or print the environment are recognised by their text', () => {
  const outside = [
    'ls $HOME/x',
    'cat ~/x',
    'echo x >/etc/y',
    'cd .. && ls',
    'git -C ../x log',
    'make --prefix=/opt',
    'cat "/w/shopping"',
  ];
  const inside = [
    'ls src 2>/dev/null',
    'cat /w/shop/a',
    'cd src && ls',
    'X=1 npm test',
    'cd /w/shop',
  ];
  const reaches = (command: string) => commandReachesOutside(command, '/w/shop');
  expect(outside.filter(reaches)).toEqual(outside);
  expect(inside.filter(reaches)).toEqual([]);
  expect(['A=1 env', 'true | printenv', 'x $(env)'].every(invokesEnv)).toBe(true);
  expect(['echo env', 'environment'].some(invokesEnv)).toBe(false);
});

test('only a short token counts as a conversation', () => {
  expect(conversationRefOf({ id: 'c1', turns: 3, text: 'words' })).toEqual({ id: 'c1', turns: 3 });
  const bad = [
    null,
    { id: 'c1' },
    { id: 'x'.repeat(65), turns: 1 },
    { id: 'c', turns: 1.5 },
    { id: 'c', turns: 1001 },
  ];
  expect(bad.map(conversationRefOf).filter(Boolean)).toEqual([]);
});
