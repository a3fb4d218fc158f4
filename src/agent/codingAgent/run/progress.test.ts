import { afterEach, expect, test, vi } from 'vitest';

import type { CodingStep, CodingStepEvent } from '../record/codingStep.ts';
import type { CodingProgress } from '../record/relayContract.ts';
import { toProgress } from './progress.ts';
import { createTurnFeed } from './turnFeed.ts';

afterEach(() => {
  vi.useRealTimers();
});

const events = (...steps: CodingStep[]): CodingStepEvent[] =>
  steps.map((step, index) => ({ ...step, seq: index + 1, at: '2026-05-04T08:00:00.000Z' }));
const command = (cmd: string, exitCode = 0): CodingStep => ({
  type: 'command',
  cmd,
  exitCode,
  outputHead: '',
});
const patch = (file: string, lines: number, truncatedLines?: number): CodingStep => ({
  type: 'diff_block',
  file,
  source: 'bash',
  patch: Array(lines).fill('+x').join('\n'),
  ...(truncatedLines && { truncatedLines }),
});

test('the summary of a turn lists a few files, each once, and counts the others', () => {
  const { steps, moreFiles } = toProgress(
    events(
      patch('a', 30),
      command('x'.repeat(400)),
      { type: 'command', cmd: 'npm test | tail', exitCode: 0, pipeStatus: [1, 0], outputHead: '' },
      { type: 'diff_block', file: 'lock', source: 'bash', summary: 'lock +1 −0' },
      patch('a', 20, 5),
      { type: 'diff_block', file: 'b', source: 'edit', oldString: '1', newString: '2' },
      { type: 'diff_block', file: 'c', source: 'write', created: true, newString: '3' },
      patch('d', 1),
      patch('e', 1),
      patch('d', 1),
      { type: 'diff_block', file: 'and 580 more', source: 'bash', patch: '', moreFiles: 580 },
      { type: 'question', question: 'Which?', answer: 'This' },
    ),
  );
  expect(steps).toEqual([
    { kind: 'diff', file: 'a', lines: Array(40).fill('+x'), moreLines: 15 },
    { kind: 'command', cmd: `${'x'.repeat(299)}…`, exitCode: 0 },
    { kind: 'command', cmd: 'npm test | tail', exitCode: 1 },
    { kind: 'diff', file: 'lock', summary: 'lock +1 −0' },
    { kind: 'diff', file: 'b', lines: ['-1', '+2'] },
    { kind: 'diff', file: 'c', created: true, lines: ['+3'] },
  ]);
  expect(moreFiles).toBe(582);
});

test('the phone gets the turns in order, and a hanging relay holds nobody up for long', async () => {
  const received: CodingProgress[] = [];
  let answer: (() => void) | undefined;
  const feed = createTurnFeed((turn) => {
    received.push(turn);
    return new Promise((resolve) => (answer = resolve));
  });
  for (const cmd of ['one', 'two']) {
    events(command(cmd)).forEach(feed.add);
    feed.flush();
  }
  await vi.waitFor(() => expect(received).toHaveLength(1));
  answer?.();
  await vi.waitFor(() => expect(received).toHaveLength(2));
  vi.useFakeTimers();
  const settled = feed.settle();
  await vi.advanceTimersByTimeAsync(5_000);
  await settled;
});
