import type { ReasoningEffort } from '../../models/modelTable.ts';

/** The provider and model for one leg of the bench. */
export interface BenchEngine {
  readonly provider: 'openai' | 'anthropic' | 'google';
  readonly model: string;
  readonly apiKey: string;
  /** Only for OpenAI's models. If undefined, the model decides. */
  readonly reasoningEffort?: ReasoningEffort | undefined;
}

/** What is known about every leg, whatever its stage. */
export interface LegProgress {
  /** The number of windows that needed a model. Silence is never sent to one. */
  readonly asked: number;
  /** How many of these failed. They don't count in any figure. */
  readonly errored: number;
  /** The run was cut off, so the last windows are missing. */
  readonly unfinished?: true;
}

/** Called after each window, with a function that returns the leg as far as it is known. */
export type OnWindow<Leg> = (soFar: () => Leg) => Promise<void>;

/** Returns whether nothing was answered. The leg's figures are then unknown, not 0. */
export function isUnanswered({ asked, errored }: LegProgress): boolean {
  return errored > 0 && errored === asked;
}

/**
 * Returns the total and the mean. The result is empty if any cost is unknown, since a partial total
 * would look cheap.
 */
export function costOf(
  answered: readonly { readonly costUsd?: number | undefined }[],
  leg: LegProgress,
): { readonly total?: number; readonly each?: number } {
  let total = 0;
  for (const { costUsd } of answered) {
    if (costUsd === undefined) return {};
    total += costUsd;
  }
  return isUnanswered(leg)
    ? {}
    : { total, each: answered.length > 0 ? total / answered.length : 0 };
}
