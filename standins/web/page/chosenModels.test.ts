/*
 * Checks which provider and mode are taken to answer for a given choice, and that the text of a
 * failure follows the same answer.
 */
import { expect, test } from 'vitest';

import { chosenModels } from './chosenModels.ts';
import { problemOf } from './cards/problems.ts';
import type { Session } from './session.ts';

/**
 * A session with just the two settings that are read here; null stands for nothing chosen.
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
  // Chosen while the program offered it, and not honoured since.
  ['openai', 'local', false, 'openai', 'cloud'],
])('with %s and %s chosen (offered: %s) %s answers in mode %s', async (...row) => {
  const [provider, mode, localEnabled, answering, honoured] = row;
  const session = choosing(provider, mode, localEnabled);
  expect(await chosenModels(session)).toEqual({ provider: answering, mode: honoured });
});

// Google is chosen, but the mode is local and offered, so the timeout must be told of the local
// model.
test('a failure on this computer isn’t put down to the vendor that is chosen beside it', async () => {
  const { text } = await problemOf(choosing('google', 'local'), 'TIMEOUT');
  expect(text).toContain('local model');
});
