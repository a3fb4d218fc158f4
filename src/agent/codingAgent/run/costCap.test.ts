/*
 * Checks that a capped client adds up what its calls cost and refuses further ones once a cap is
 * reached. `capped` wraps a fake client that reports the same usage for each call, so the spending
 * is known beforehand. The fake also counts its calls, which shows whether a refusal came before
 * the model was asked.
 */
import { expect, test } from 'vitest';

import type { GoogleUsage } from '../../../core/providers/google/usage.ts';
import { createCostCappedClient } from './costCap.ts';

const MODEL = 'gemini-3.8-flash';
/** Output that costs one dollar. */
const DOLLAR = { candidatesTokenCount: 1_000_000 / 3.75 };

/**
 * Without a `ledger` argument, each call of this function gets a new one, so runs share spending
 * only if a test passes the same object.
 */
function capped(
  usage: GoogleUsage,
  caps: { run?: number; total?: number },
  ledger = { spentUsd: 0 },
) {
  let asked = 0;
  const inner = {
    models: {
      generateContent: () => {
        asked += 1;
        return Promise.resolve({ usageMetadata: usage });
      },
    },
  };
  // A cap that a test doesn't name is infinite and can't be what stops the call.
  const { run = Infinity, total = Infinity } = caps;
  const options = { perRunCapUsd: run, totalCapUsd: total, ledger };
  const client = createCostCappedClient(inner, options);
  const call = (model = MODEL) => client.client.models.generateContent({ model, contents: [] });
  return { ...client, call, asked: () => asked };
}

// The cost is known only after the reply. The second call starts with $1 spent and is let through;
// the third finds $2 and is refused, so the fake has counted two.
test('a call may exceed the cap, but the next one is refused before it is made', async () => {
  const run = capped(DOLLAR, { run: 2 });
  await run.call();
  await run.call();
  await expect(run.call()).rejects.toThrow(
    'COST_CAP_EXCEEDED: per-run cap $2.00 reached ($2.0000 spent)',
  );
  expect([run.asked(), run.spentUsd()]).toEqual([2, 2]);
});

// The second client has made no call of its own. It is refused for the dollar that the first one
// left in the ledger.
test('runs that share a ledger also share its cap', async () => {
  const ledger = { spentUsd: 0 };
  await capped(DOLLAR, { total: 1 }, ledger).call();
  await expect(capped(DOLLAR, { total: 1 }, ledger).call()).rejects.toMatchObject({
    scope: 'total',
    spentUsd: 1,
  });
});

// Both caps are infinite here, and the call is still refused: without a price, its cost couldn't
// be counted.
test('a model without a price is never called', async () => {
  const run = capped(DOLLAR, {});
  await expect(run.call('gemini-of-tomorrow')).rejects.toThrow(
    'COST_CAP: no price for model "gemini-of-tomorrow" in pricing — refusing to run uncapped',
  );
  expect(run.asked()).toBe(0);
});

test('cached input and thinking have their own prices', async () => {
  const run = capped(
    {
      promptTokenCount: 1000,
      cachedContentTokenCount: 400,
      candidatesTokenCount: 100,
      thoughtsTokenCount: 50,
    },
    {},
  );
  await run.call();
  // The 400 cached tokens are part of the 1000, not added to them, while the 50 for thinking are
  // added to the 100 of output.
  expect(run.tokens()).toEqual({ input: 1000, output: 150 });
  // 600 uncached and 400 cached tokens in, 150 out, rounded like all prices.
  expect(run.spentUsd()).toBe(0.001043);
});
