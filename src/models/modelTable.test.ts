/*
 * Checks image support, read from a model's table row or, without one, judged by its id's family
 * prefix, ignoring case and outer spaces.
 */
import { expect, test } from 'vitest';

import { isVisionCapableModel } from './modelTable.ts';

test.each([
  [' CLAUDE-Sonnet-4-6 ', true],
  ['gpt-4o-transcribe', true],
  ['o4-mini', true],
  ['gemini-3.1-flash-lite', true],
  ['gpt-99-turbo', false],
  ['gemma-4-12b', false],
  ['olmo', false],
  ['', false],
])('knows whether %j accepts images: %s', (model, expected) => {
  expect(isVisionCapableModel(model)).toBe(expected);
});
