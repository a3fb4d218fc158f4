/*
 * Checks that validateToolLoopRequest looks only at the types of the fields.
 */
import { expect, test } from 'vitest';

import { validateToolLoopRequest } from './contracts.ts';

/**
 * NaN is a number by type, and the gate is never called, so this passes.
 */
const request = {
  systemPrompt: '',
  userPrompt: 'hi',
  tools: [],
  model: 'm',
  maxTurns: Number.NaN,
  gate: () => undefined,
};

// A missing callback may be undefined, but not null.
test.each([
  [true, request],
  [true, { ...request, onChunk: undefined }],
  [false, { ...request, onChunk: null }],
  [false, { ...request, maxTurns: 'many' }],
  [false, { ...request, tools: 'all' }],
  [false, { ...request, gate: undefined }],
  [false, null],
])('recognises whether a value is a request: %s', (expected, value) => {
  expect(validateToolLoopRequest(value)).toBe(expected);
});
