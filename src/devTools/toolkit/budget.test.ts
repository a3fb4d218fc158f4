/*
 * Checks that requests without reported usage are charged by estimate. At 4 characters per token,
 * 40,000 characters are about 10,000 tokens, and two such requests use up the limit.
 */
import { expect, test } from 'vitest';

import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import { openBudget } from './budget.ts';

const model = 'gemini-3.8-flash';
const request = { model, contents: 'x'.repeat(40_000) };

test.each([
  ['fails', () => Promise.reject(new Error('500'))],
  ['reports no usage', () => Promise.resolve({})],
])(
  'a request that %s still counts, and no more are made once the money is spent',
  async (_, answer) => {
    let asked = 0;
    const client: GoogleModelsClient = {
      models: {
        generateContent: () => {
          asked += 1;
          return answer();
        },
      },
    };
    const budget = openBudget({ limitUsd: 0.01, models: [model], client });
    for (let count = 0; count < 10; count += 1) {
      // Swallows failures and refusals alike, so that all ten attempts are made and `asked` shows
      // how many got through.
      await budget.client.models.generateContent(request).catch(() => undefined);
    }
    expect(asked).toBe(2);
    expect(budget.isSpent()).toBe(true);
  },
);
