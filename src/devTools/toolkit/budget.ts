import type { GenerateContentParameters } from '@google/genai';

import { createCostCappedClient } from '../../agent/codingAgent/ownLoop/costCap.ts';
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import { estimateCostUsd, hasPrice } from '../../models/pricing.ts';

/** What all runs of a bench may spend together. */
export interface Budget {
  /** Every request goes through it, and none once the money is spent: one may cross the line. */
  readonly client: GoogleModelsClient;
  readonly limitUsd: number;
  spentUsd(): number;
  isSpent(): boolean;
}

const CHARS_PER_TOKEN = 4;

function estimatedCost({ model, contents, config }: GenerateContentParameters): number {
  const sent = JSON.stringify([contents, config?.systemInstruction, config?.tools]);
  const usage = { inputTokens: sent.length / CHARS_PER_TOKEN, outputTokens: 0 };
  return estimateCostUsd('google', model, usage) ?? 0;
}

/** Refuses a model without a price: it would seem to cost nothing. */
export function openBudget({
  limitUsd,
  models,
  client,
}: {
  readonly limitUsd: number;
  readonly models: readonly string[];
  readonly client: GoogleModelsClient;
}): Budget {
  for (const model of models) {
    if (!hasPrice('google', model)) {
      throw new Error(`"${model}" has no price: its runs couldn't be held to a budget`);
    }
  }
  const ledger = { spentUsd: 0 };
  const counting: GoogleModelsClient = {
    models: {
      async generateContent(request) {
        let isTold = false;
        try {
          const response = await client.models.generateContent(request);
          isTold = response.usageMetadata !== undefined;
          return response;
        } finally {
          // A failure tells no usage, nor does every answer, and it may be billed all the same.
          if (!isTold) ledger.spentUsd += estimatedCost(request);
        }
      },
    },
  };
  const caps = { perRunCapUsd: Infinity, totalCapUsd: limitUsd, ledger };
  return {
    client: createCostCappedClient(counting, caps).client,
    limitUsd,
    spentUsd: () => ledger.spentUsd,
    isSpent: () => ledger.spentUsd >= limitUsd,
  };
}
