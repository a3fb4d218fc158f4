/*
 * Checks which model is said to answer, and how its failures are worded. Each test builds a
 * session from `choosing`, whose bridge knows only the chosen provider and mode, and adds whatever
 * else its path through the code asks for.
 */
import { expect, test } from 'vitest';

import { problemOfChat } from './chat/problemOfChat.ts';
import { chosenModels } from './chosenModels.ts';
import { problemOf } from './problems.ts';
import type { Session } from './session.ts';

/**
 * The cast hides that the rest of the session is absent; code that reaches for more of the bridge
 * fails here.
 */
const choosing = (provider: string | null, mode: string | null, localEnabled = true) =>
  ({
    bridge: {
      provider: { get: () => Promise.resolve({ provider }) },
      inferenceMode: { get: () => Promise.resolve({ mode, localEnabled }) },
    },
  }) as unknown as Session;

// Each row has the stored provider, the stored mode and whether local is offered, then the
// expected provider and mode. With nothing stored, `google` and `cloud` are expected.
test.each([
  [null, null, true, 'google', 'cloud'],
  ['openai', 'hybrid', true, 'openai', 'hybrid'],
  ['openai', 'local', true, 'local', 'local'],
  // Chosen while the program offered it, and not honoured since.
  ['openai', 'local', false, 'openai', 'cloud'],
])('with %s and %s chosen (offered: %s) %s answers in mode %s', async (...row) => {
  const [provider, mode, localEnabled, answering, honoured] = row;
  const session = choosing(provider, mode, localEnabled);
  expect(await chosenModels(session)).toEqual({ provider: answering, mode: honoured });
});

test('a failure on this computer isn’t put down to the vendor that is chosen beside it', async () => {
  const { text } = await problemOf(choosing('google', 'local'), 'TIMEOUT');
  expect(text).toContain('local model');
});

test('a run that only says that it failed is explained by what the vendor says of the key', async () => {
  const session = choosing('openai', null);
  // `QUERY_THREW` has no words of its own, so `problemOf` asks `modelTrouble`. That finds the
  // key's service listed, has the key validated and passes on the reply's text; `AUTH` isn't a
  // passing failure, hence `isInSettings`.
  Object.assign(session.bridge, {
    keys: {
      status: () => Promise.resolve({ services: ['openai'] }),
      validate: () => Promise.resolve({ ok: false, errorClass: 'AUTH', error: 'Invalid key.' }),
    },
  });
  const problem = await problemOf(session, 'QUERY_THREW');
  expect(problem).toEqual({ text: 'Invalid key.', isInSettings: true });
});

test('a chat that failed says so in plain words, not in the vendor’s', async () => {
  const session = choosing('openai', null);
  const say = async (reason: string) => (await problemOfChat(session, reason)).text;
  expect(await say('401 invalid api key: 401 Incorrect API key provided: ***.')).toBe(
    'OpenAI refused your key.',
  );
  expect(await say('No OpenAI API key available (BYOK).')).toContain('no key for OpenAI');
  expect(await say('Connection error.')).toContain('OpenAI can’t be reached');
  // A reason that fits none of the known failures is expected back unchanged.
  expect(await say('No answer after 50 steps.')).toBe('No answer after 50 steps.');
});
