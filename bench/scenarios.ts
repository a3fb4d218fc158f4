/*
 * Asks the same question up to 100 times against a model client that rejects each request, with a
 * small budget shared by all of them. The client counts the requests, and the budget keeps track
 * of the money. The excess over the limit is then converted into requests.
 */
import { askPhone } from '../src/devTools/phone/askPhone.ts';
import { seedTestWorldStore } from '../src/devTools/sources/seedTestWorld.ts';
import { openBudget } from '../src/devTools/toolkit/budget.ts';
import type { Report } from './report.ts';

const MODEL = 'gemini-3.5-flash';
const AT = '2026-10-12T07:00:00.000Z';
const LIMIT_USD = 0.02;
const MAX_QUESTIONS = 100;

/** How far questions to a failing model exceed their budget, in requests. */
export default async function benchScenarios(report: Report): Promise<void> {
  let requests = 0;
  const budget = openBudget({
    limitUsd: LIMIT_USD,
    models: [MODEL],
    client: {
      models: {
        generateContent() {
          // Counted before the rejection, so failed requests are included.
          requests += 1;
          return Promise.reject(new Error('400 the model fails'));
        },
      },
    },
  });
  const meetings = await seedTestWorldStore({ userId: 'bench-user', now: AT });
  const question = { id: 'q', at: AT, question: 'What did we decide?', briefDate: '2026-10-12' };
  const { error } = console;
  console.error = () => undefined;
  for (let asked = 0; asked < MAX_QUESTIONS; asked += 1) {
    await askPhone(question, { budget, model: MODEL, apiKey: 'key', meetings });
  }
  console.error = error;
  // The average price of a request. If 50 requests had cost 0.025, each would be 0.0005, and the
  // 0.005 above the limit would make 10 requests.
  const perRequest = budget.spentUsd() / requests;
  report('budget.overrun', Math.max(0, budget.spentUsd() - LIMIT_USD) / perRequest, 'requests');
}
