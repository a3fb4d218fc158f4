import type { GenerateContentParameters } from '@google/genai';

import { createCostCappedClient } from '../../agent/codingAgent/run/costCap.ts';
import type { GoogleModelsClient } from '../../core/providers/google/client.ts';
import { estimateCostUsd, hasPrice } from '../../models/pricing.ts';

/** The budget that all runs of a bench share. */
export interface Budget {
  /**
   * Every request has to go through this client. It refuses requests once the money is spent, so the
   * last one before that may exceed the limit.
   */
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

/** Throws for a model without a price, which would seem to cost nothing. */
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
      throw new Error(`"${model}" has no price, so its runs can't be kept within a budget`);
    }
  }
  const ledger = { spentUsd: 0 };
  const counting: GoogleModelsClient = {
    models: {
      async generateContent(request) {
        let hasUsage = false;
        try {
          const response = await client.models.generateContent(request);
          hasUsage = response.usageMetadata !== undefined;
          return response;
        } finally {
          // Failures report no usage, and neither do some answers, but they may still be billed.
          if (!hasUsage) ledger.spentUsd += estimatedCost(request);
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
