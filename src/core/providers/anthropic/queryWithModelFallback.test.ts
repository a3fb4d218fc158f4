/*
 * Checks when a run is started again with the fallback model and what its consumer then sees. Most
 * tests use small generators in place of the agent SDK, which makes the order of messages and
 * failures exact; the last one runs the SDK against local servers to confirm that it reports an
 * unknown model in a form that is recognised. The recurring rule is that a restart is possible
 * only until the model has answered.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { query } from '@anthropic-ai/claude-agent-sdk';
import { expect, test, vi } from 'vitest';

import { anthropicFailures } from '../../../../standins/models/anthropic.ts';
import { startModelStandins } from '../../../../standins/models/modelStandins.ts';
import { queryWithModelFallback } from './queryWithModelFallback.ts';

interface Message {
  type: string;
  error?: string;
  model?: string | undefined;
}

/** A run as the agent SDK reports it: first messages about itself, then what the model says. */
async function* run(model: string | undefined, ...said: (Message | Error)[]) {
  // Comes before any failure, so a restarted run has already produced a message that the consumer
  // must not see.
  yield { type: 'system', model } as Message;
  for (const message of said) {
    // An error in the list is thrown at its place, after the messages before it were delivered.
    if (message instanceof Error) throw message;
    yield message;
  }
}

const answer: Message = { type: 'assistant' };
const refusal: Message = { type: 'assistant', error: 'model_not_found' };

/**
 * Reads to the end, so a failure of the run rejects the returned promise.
 */
async function collect(messages: AsyncIterable<Message>): Promise<Message[]> {
  const all: Message[] = [];
  for await (const message of messages) all.push(message);
  return all;
}

// The second row names no model at all, which shows that a restart doesn't depend on one being
// given.
test.each<[string, string | undefined, Message | Error]>([
  ['reported as an answer', 'pushed', refusal],
  ['thrown', undefined, new Error('not_found_error: model')],
])('an unknown model, %s, restarts the run with the fallback', async (_name, model, failure) => {
  const onFallback = vi.fn();
  // Only the fallback gets an answer; any other model fails in the way of the row.
  const runQuery = (asked: string | undefined) =>
    run(asked, asked === 'built-in' ? answer : failure);
  const options = { model, fallbackModel: 'built-in', onFallback };
  // The first run's system message is missing here, so it must be held back until the model is
  // known to work.
  expect(await collect(queryWithModelFallback(runQuery, options))).toEqual([
    { type: 'system', model: 'built-in' },
    answer,
  ]);
  expect(onFallback.mock.calls).toEqual([[model, 'built-in']]);
});

test('nothing is restarted after an answer', async () => {
  const failure = new Error('404 not_found');
  // After the answer come both forms of the failure, reported and thrown, and neither may start a
  // second run although a fallback is given.
  const runQuery = vi.fn((model: string | undefined) => run(model, answer, refusal, failure));
  const messages = queryWithModelFallback(runQuery, { model: 'a', fallbackModel: 'b' });
  await expect(collect(messages)).rejects.toBe(failure);
  expect(runQuery).toHaveBeenCalledTimes(1);
});

test('without a fallback model, the refusal fails with its own class', async () => {
  const messages = queryWithModelFallback((model) => run(model, refusal), { model: 'a' });
  // The refusal arrives as a message, not as an error, so the error and its text have to be made
  // from it, including the model's name.
  await expect(collect(messages)).rejects.toThrow('404 not_found unknown model: a');
});

test('a consumer that stops early closes the run', async () => {
  const closed = vi.fn();
  // Never ends by itself, so its finally block runs only if the wrapper passes the consumer's
  // early stop on to it.
  async function* endless(): AsyncGenerator<Message> {
    try {
      for (;;) yield answer;
    } finally {
      closed();
    }
  }
  for await (const _message of queryWithModelFallback(endless, {})) break;
  expect(closed).toHaveBeenCalledTimes(1);
});

test('the agent SDK itself reports an unknown model', async () => {
  // An empty folder serves as working, home and configuration folder, so the settings of whoever
  // runs the test have no influence.
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-sdk-'));
  const standins = await startModelStandins({ prepared: [() => ({ text: 'Hello' })] });
  const refuse = () => anthropicFailures.unknownModel('pushed');
  // The SDK tries twice.
  standins.anthropic.script(refuse, refuse);
  // The default steps in when no model is asked for. This test always names one, so "none" should
  // not reach the server.
  const runQuery = (model = 'none') =>
    query({
      prompt: 'Hi',
      options: {
        model,
        cwd: folder,
        tools: [],
        settingSources: [],
        env: {
          PATH: process.env['PATH'],
          HOME: folder,
          CLAUDE_CONFIG_DIR: folder,
          ANTHROPIC_API_KEY: 'key-of-the-test',
          ANTHROPIC_BASE_URL: standins.anthropic.url,
          CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
        },
      },
    });
  try {
    const options = { model: 'pushed', fallbackModel: 'built-in' };
    const messages = await collect(queryWithModelFallback<Message>(runQuery, options));
    // The refused run's first message would name "pushed", so this also shows that it was dropped.
    expect(messages[0]).toMatchObject({ type: 'system', model: 'built-in' });
    expect(messages.at(-1)).toMatchObject({ type: 'result', result: 'Hello' });
  } finally {
    // Runs also when a check fails, so neither the servers nor the folder outlive the test.
    await standins.close();
    await rm(folder, { recursive: true, force: true });
  }
});
