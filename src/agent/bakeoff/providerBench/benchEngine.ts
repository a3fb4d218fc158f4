import type { ReasoningEffort } from '../../providers/contracts.ts';

/** What one leg of the bench runs on. */
export interface BenchEngine {
  readonly provider: 'openai' | 'anthropic' | 'google';
  readonly model: string;
  readonly apiKey: string;
  /** OpenAI's models only; as the model likes unless given. */
  readonly reasoningEffort?: ReasoningEffort | undefined;
}

/** The sum, or none when one of them isn't known: half a sum would look cheap. */
export function knownSum(costs: readonly (number | undefined)[]): number | undefined {
  return costs.includes(undefined)
    ? undefined
    : costs.reduce<number>((sum, cost) => sum + (cost ?? 0), 0);
}

export function perOne(total: number | undefined, count: number): number | undefined {
  return total === undefined || count === 0 ? undefined : total / count;
}
