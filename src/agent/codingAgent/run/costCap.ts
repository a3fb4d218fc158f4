import type { GoogleModelsClient } from '../../../core/providers/google/client.ts';
import { normalizeGoogleUsage } from '../../../core/providers/google/usage.ts';
import { estimateCostUsd, hasPrice } from '../../../models/pricing.ts';

/** What several runs have spent in total. */
interface CostLedger {
  spentUsd: number;
}

interface CostCapOptions {
  readonly perRunCapUsd: number;
  readonly totalCapUsd: number;
  readonly ledger: CostLedger;
}

/**
 * Refuses calls once a cap is reached. The price of a call is only known afterwards, so one call may
 * exceed the cap.
 */
interface CostCappedClient {
  readonly client: GoogleModelsClient;
  spentUsd(): number;
  /** The number of calls that were answered. */
  calls(): number;
  tokens(): { input: number; output: number };
}

export class CostCapExceededError extends Error {
  override readonly name = 'CostCapExceededError';
  readonly scope: 'run' | 'total';
  readonly spentUsd: number;
  readonly capUsd: number;

  constructor(scope: 'run' | 'total', spentUsd: number, capUsd: number) {
    const cap = `${scope === 'run' ? 'per-run' : 'total'} cap $${capUsd.toFixed(2)}`;
    super(`COST_CAP_EXCEEDED: ${cap} reached ($${spentUsd.toFixed(4)} spent)`);
    this.scope = scope;
    this.spentUsd = spentUsd;
    this.capUsd = capUsd;
  }
}

export function createCostCappedClient(
  inner: GoogleModelsClient,
  { perRunCapUsd, totalCapUsd, ledger }: CostCapOptions,
): CostCappedClient {
  let spentUsd = 0;
  let calls = 0;
  const tokens = { input: 0, output: 0 };

  return {
    client: {
      models: {
        async generateContent(request) {
          if (spentUsd >= perRunCapUsd) {
            throw new CostCapExceededError('run', spentUsd, perRunCapUsd);
          }
          if (ledger.spentUsd >= totalCapUsd) {
            throw new CostCapExceededError('total', ledger.spentUsd, totalCapUsd);
          }
          const { model } = request;
          if (!hasPrice('google', model)) {
            throw new Error(
              `COST_CAP: no price for model "${model}" in pricing — refusing to run uncapped`,
            );
          }
          const response = await inner.models.generateContent(request);
          const usage = normalizeGoogleUsage(response.usageMetadata);
          const { cacheReadInputTokens = 0, reasoningTokens = 0 } = usage;
          calls += 1;
          tokens.input += usage.inputTokens + cacheReadInputTokens;
          tokens.output += usage.outputTokens + reasoningTokens;
          const costUsd = estimateCostUsd('google', model, usage) ?? 0;
          spentUsd += costUsd;
          ledger.spentUsd += costUsd;
          return response;
        },
      },
    },
    spentUsd: () => spentUsd,
    calls: () => calls,
    tokens: () => ({ ...tokens }),
  };
}
