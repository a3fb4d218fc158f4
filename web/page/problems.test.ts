/*
 * Checks how a failure becomes a sentence for the engineer: which provider is blamed, which words
 * its class gets, and when the vendor is asked again. `choosing` supplies a session with a choice
 * of models, and tests that reach the key store add `keys` to its bridge themselves. The results
 * of key checks live in a map of the module, so they outlast a single test.
 */
import { expect, test } from 'vitest';

import { call } from './bridge.ts';
import { chosenModels } from './chosenModels.ts';
import { knownKeyProblem, modelProblem, problemOf, problemOfRefusal } from './problems.ts';
import type { Session } from './session.ts';

/**
 * The bridge has nothing but these two getters. A case that unexpectedly tested a key would throw
 * instead of passing unnoticed.
 */
const choosing = (provider: string | null, mode: string | null, localEnabled = true) =>
  ({
    bridge: {
      provider: { get: () => Promise.resolve({ provider }) },
      inferenceMode: { get: () => Promise.resolve({ mode, localEnabled }) },
    },
  }) as unknown as Session;

test.each([
  [null, null, true, 'google', 'cloud'],
  ['openai', 'hybrid', true, 'openai', 'hybrid'],
  ['openai', 'local', true, 'local', 'local'],
  // Chosen while the program offered it, but no longer applied.
  ['openai', 'local', false, 'openai', 'cloud'],
])('with %s and %s chosen (offered: %s), %s answers in mode %s', async (...row) => {
  const [provider, mode, localEnabled, answering, honoured] = row;
  const session = choosing(provider, mode, localEnabled);
  expect(await chosenModels(session)).toEqual({ provider: answering, mode: honoured });
});

test('a failure on this computer isn’t blamed on the selected vendor', async () => {
  // Without an `errorClass`, the `errorCode` is looked up. Mode "local" makes the provider
  // "local", although "google" is still stored.
  const { text } = await problemOf(choosing('google', 'local'), { errorCode: 'TIMEOUT' });
  expect(text).toContain('local model');
});

// AUTH already has its own words. The two ERROR rows are classified by their message: "aborted"
// gives TIMEOUT, and a leading "503 " gives SERVER.
test.each([
  ['AUTH', 'Invalid key.', 'OpenAI rejected your key.', true],
  ['ERROR', 'This operation was aborted', 'OpenAI didn’t answer in time.', false],
  ['ERROR', '503 server error: oops', 'OpenAI is having problems right now.', false],
])(
  'a run that only reports that it failed is explained by testing the key: %s, %s',
  async (...row) => {
    const [errorClass, error, text, isInSettings] = row;
    const session = choosing('openai', null);
    Object.assign(session.bridge, {
      keys: {
        // If the slot weren't listed, `modelProblem` would return the NO_KEY problem without
        // calling `validate`.
        status: () => Promise.resolve({ services: ['openai'] }),
        validate: () => Promise.resolve({ ok: false, errorClass, error }),
      },
    });
    expect(await modelProblem(session)).toEqual({ text, isInSettings });
  },
);

test('a failure is blamed on the vendor that was asked, even if another has been chosen since', async () => {
  const session = choosing('anthropic', null);
  const failure = { errorClass: 'AUTH', provider: 'google' } as const;
  const refused = call(Promise.resolve({ ok: false, error: 'No.', ...failure }));
  const error: unknown = await refused.catch((thrown: unknown) => thrown);
  const text = 'Google rejected your key.';
  expect(await problemOfRefusal(session, error)).toMatchObject({ text });
  expect(await problemOf(session, failure)).toMatchObject({ text });
});

test('a failure is explained by its class, without another request to the vendor', async () => {
  const session = choosing('openai', null);
  const saying = async (reply: object) => {
    const refused = call(Promise.resolve({ ok: false, ...reply })).catch((error: unknown) => error);
    return (await problemOfRefusal(session, await refused)).text;
  };
  // The vendor's words may mention anything.
  const error = '500 server error: our billing is down';
  expect(await saying({ error, errorClass: 'OVERLOADED' })).toBe('OpenAI is overloaded right now.');
  expect(await saying({ error, errorClass: 'NO_KEY' })).toContain('no key for OpenAI');
  expect(await saying({ error, errorClass: 'BLOCKED' })).toContain('A VPN, a proxy');
  // ERROR has no words of its own, so the message of the refusal is the fallback. The same holds
  // for a reply without a class.
  expect(await saying({ error, errorClass: 'ERROR' })).toBe(error);
  expect(await saying({ error: 'No answer after 50 steps.' })).toBe('No answer after 50 steps.');

  // The class takes precedence over the code, so QUERY_THREW is ignored here.
  const { text } = await problemOf(session, { errorCode: 'QUERY_THREW', errorClass: 'AUTH' });
  expect(text).toBe('OpenAI rejected your key.');
  expect((await problemOf(session, { errorCode: 'EMIT_MISSING' })).text).toBe(
    'OpenAI didn’t answer.',
  );
});

test('a key that worked is checked again once it is the reason for a failure', async () => {
  const session = choosing('openai', null);
  let checks = 0;
  // The second check fails and the others succeed, so a repeated check is noticeable in its result
  // as well as in `checks`.
  const validate = () => Promise.resolve({ ok: ++checks !== 2, errorClass: 'CREDITS', error: '' });
  Object.assign(session.bridge, { keys: { validate } });
  const check = async () => (await knownKeyProblem(session, 'openai'))?.text;
  expect(await check()).toBeUndefined();
  await problemOf(session, { errorClass: 'OVERLOADED' });
  expect(await check()).toBeUndefined();
  // OVERLOADED can't be fixed in the settings, so the accepted key stayed remembered and the
  // second call sent nothing. CREDITS below discards it, which leads to check number two.
  expect(checks).toBe(1);
  await problemOf(session, { errorClass: 'CREDITS' });
  expect(await check()).toBe('Your OpenAI account has no credit left.');
});
