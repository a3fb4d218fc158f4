/*
 * Tests that a run's deadline stands still while a gate waits for a decision. A scripted
 * conversation requests two gated calls, then gives a last answer whose delay decides whether the
 * run ends in time. Fake timers drive the model, the gate and the deadline alike.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import * as z from 'zod';

import type { ModelTurn } from './conversation.ts';
import { startRunDeadline } from './runDeadline.ts';
import { runToolLoop } from './runToolLoop.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

const answer = (more: Partial<ModelTurn>): ModelTurn => ({
  calls: [],
  text: '',
  usage: { inputTokens: 0, outputTokens: 0 },
  textParts: [],
  ...more,
});

test.each([
  [100, 'ok'],
  [200, 'The run timed out after 250ms (hard deadline)'],
])(
  'the time that a person takes to decide doesn’t count towards the run: a last answer after %i ms',
  async (lastMs, expected) => {
    const deadline = startRunDeadline(250);
    const write = { name: 'write', args: {} };
    // Of the 250 ms, the first answer uses 100 and leaves 150. A last answer after 100 ms fits,
    // one after 200 ms doesn't. Two calls make the gate's waits overlap, so the clock may resume
    // only after both.
    const turns: [number, ModelTurn][] = [
      [100, answer({ calls: [write, write] })],
      [lastMs, answer({ text: 'ok' })],
    ];
    const run = runToolLoop(
      {
        systemPrompt: '',
        userPrompt: '',
        model: 'm',
        maxTurns: 4,
        tools: [
          {
            name: 'write',
            description: '',
            inputSchema: z.object({}),
            gated: true,
            execute: () => Promise.resolve({ content: [] }),
          },
        ],
        async gate(_name, updatedInput) {
          await wait(5000);
          return { behavior: 'allow', updatedInput };
        },
      },
      {
        provider: 'google',
        deadline,
        conversation: {
          async ask() {
            const [ms, turn] = turns.shift() ?? [0, answer({})];
            await wait(ms);
            deadline.signal.throwIfAborted();
            return turn;
          },
          // The answers come from the queue, so nothing needs to be kept.
          addReplies: () => undefined,
          addDemand: () => undefined,
        },
      },
    ).then(
      ({ text }) => text,
      ({ message }: Error) => message,
    );
    // Enough for 100 + 5000 + 200 ms, provided that both gates wait at the same time.
    await vi.advanceTimersByTimeAsync(6000);
    expect(await run).toBe(expected);
  },
);

const wait = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));
