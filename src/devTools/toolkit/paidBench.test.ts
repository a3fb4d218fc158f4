/*
 * Checks how a bench's settings are read, passing in an `env` object instead of changing
 * `process.env`. Ids are compared with case, so "r1" isn't R1.
 */
import { expect, test } from 'vitest';

import { chosenQuestions, repetitions } from './paidBench.ts';

test('an unknown question or an impossible number of repetitions is rejected by name', () => {
  const questions = [{ id: 'R1' }, { id: 'R2' }];
  expect(chosenQuestions('CM_ONLY', questions, { CM_ONLY: 'R2' })).toEqual([{ id: 'R2' }]);
  expect(() => chosenQuestions('CM_ONLY', questions, { CM_ONLY: 'R2,r1' })).toThrow(
    'CM_ONLY: unknown: r1 (available: R1, R2)',
  );
  expect(repetitions('CM_REPS', 2, {})).toEqual([1, 2]);
  // "two" already fails in `numberSwitch`, the others in `repetitions`.
  for (const count of ['0', '2.5', 'two']) {
    expect(() => repetitions('CM_REPS', 2, { CM_REPS: count })).toThrow('CM_REPS must be');
  }
});
