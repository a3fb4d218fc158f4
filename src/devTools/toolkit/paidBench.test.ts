import { expect, test } from 'vitest';

import { chosenQuestions, repetitions } from './paidBench.ts';

test('what is asked, and how often, is refused by name when it can’t be done', () => {
  const questions = [{ id: 'R1' }, { id: 'R2' }];
  expect(chosenQuestions('CM_ONLY', questions, { CM_ONLY: 'R2' })).toEqual([{ id: 'R2' }]);
  expect(() => chosenQuestions('CM_ONLY', questions, { CM_ONLY: 'R2,r1' })).toThrow(
    'CM_ONLY: not known: r1 (there are R1, R2)',
  );
  expect(repetitions('CM_REPS', 2, {})).toEqual([1, 2]);
  for (const count of ['0', '2.5', 'two']) {
    expect(() => repetitions('CM_REPS', 2, { CM_REPS: count })).toThrow('CM_REPS must be');
  }
});
