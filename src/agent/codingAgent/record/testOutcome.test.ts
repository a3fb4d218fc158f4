/*
 * Checks when a command's exit code may be taken as the result of the tests in it, and when the
 * answer must stay open. Cases go through `outcome`, which puts the command in a small log, hands
 * that to `testOutcome` and gives back the result for comparison with constants such as `PASS` and
 * `UNKNOWN`. Pipelines also need `pipeStatus`, the exit codes of their single programs, and
 * `pipesTests` tells which commands are of that kind.
 */
import { expect, test } from 'vitest';

import type { CodingStepEvent } from './codingStep.ts';
import { pipesTests, testOutcome } from './testOutcome.ts';

const NONE = { testsRun: false, testSummary: null };
const PASS = { testsRun: true, testSummary: 'tests pass' };
const FAIL = { testsRun: true, testSummary: 'tests fail (exit 1)' };
/**
 * The tests ran, but the exit code may be another program's. This differs from `NONE`, where no
 * tests ran at all.
 */
const UNKNOWN = { testsRun: true, testSummary: null };

/**
 * Logs the command and then a build that succeeds. The build runs no tests, so `testOutcome` has
 * to look past it to find the command under test.
 */
const outcome = (cmd: string, exitCode: number, pipeStatus?: number[], outputHead = '') => {
  const common = { type: 'command', seq: 1, at: '2026-05-04T08:00:00.000Z' } as const;
  const events: CodingStepEvent[] = [
    { ...common, cmd, exitCode, outputHead, ...(pipeStatus && { pipeStatus }) },
    { ...common, cmd: 'npm run build', exitCode: 0, outputHead: '' },
  ];
  return testOutcome(events);
};

// Each row has a command, then what is expected after exit code 0 and after 1. The two can differ:
// `npm run build && npm test` gives 0 only if the tests passed, but 1 may come from the build.
test.each<[string, typeof UNKNOWN | typeof PASS, typeof UNKNOWN | typeof FAIL]>([
  ['npm test', PASS, FAIL],
  ['cd web && CI=1 npx --yes vitest run "a && b" > log 2>&1', PASS, FAIL],
  ['python3 -m unittest discover', PASS, FAIL],
  ['./gradlew :app:check test', PASS, FAIL],
  ['npm run lint; (cd web && timeout 60 yarn test)', PASS, FAIL],
  ['cat > a.test.js <<EOF\nit("works"); # npm publish\nEOF\nnode_modules/.bin/jest', PASS, FAIL],
  ...[
    'npx turbo run lint test',
    'pnpm turbo test',
    'npx nx test a',
    'npx nx run-many -t test',
    'npx nx run-many --target=test',
    'pnpm --filter web test',
    'yarn workspace web test',
    'dotnet test',
    'make -C web test',
    'tox',
    'python manage.py test',
  ].map((cmd) => [cmd, PASS, FAIL] as [string, typeof PASS, typeof FAIL]),
  // Something else may have failed.
  ['npm run build && npm test', PASS, UNKNOWN],
  ['npm test && git commit -qm "Add tests"', PASS, UNKNOWN],
  ['npm test; git status', UNKNOWN, UNKNOWN],
  ['npm test || true', UNKNOWN, UNKNOWN],
  ['npm test 2>&1 | tail -5', UNKNOWN, UNKNOWN],
  ['npm test & sleep 5', UNKNOWN, UNKNOWN],
  // No tests run.
  ...[
    'npm install jest',
    'cat jest.config.js',
    'pnpm --filter test eslint test',
    './gradlew build -x test',
    'npx jest --version',
    'grep unittest notes',
    'ls',
  ].map((cmd) => [cmd, NONE, NONE] as [string, typeof NONE, typeof NONE]),
])('what the exit code of %j says about the tests', (cmd, afterZero, afterOne) => {
  expect([outcome(cmd, 0), outcome(cmd, 1)]).toEqual([afterZero, afterOne]);
});

// In `[1, 0]` the first code belongs to the group in parentheses and the second to `tail`. The
// group ends with `npm test`, so its 1 means failed tests although the whole command returned 0.
test('if the tests’ output goes to another program, their own exit code counts', () => {
  const cmd = 'cd web && (npm ci; npm test) 2>&1 | tail -5';
  expect(pipesTests(cmd)).toBe(true);
  expect([outcome(cmd, 0, [1, 0]), outcome(cmd, 1, [0, 1])]).toEqual([FAIL, PASS]);
  // They also fail if nobody reads the rest of their output.
  expect(outcome('npm test | head -3', 0, [1, 0])).toEqual(UNKNOWN);
  // Another pipeline came last.
  expect(outcome(cmd, 0, [0])).toEqual(UNKNOWN);
  expect(pipesTests('npm test && git log | head')).toBe(false);
});

// A timeout code counts for the whole pipeline, so an empty `pipeStatus` does no harm. With a
// build in front, it may have been the build that was cut off.
test('tests that were cut off didn’t fail', () => {
  const cutOff = { testsRun: true, testSummary: 'tests took too long' };
  expect(outcome('npm test', 124)).toEqual(cutOff);
  expect(outcome('cd web && npm test 2>&1 | tail -5', 124, [])).toEqual(cutOff);
  expect(outcome('npm run build && npm test', 124)).toEqual(UNKNOWN);
});

test('tests that were refused didn’t run', () => {
  expect(outcome('npm test', 126, undefined, 'not run: sandbox unavailable')).toEqual(NONE);
});
