import type { ReasoningEffort } from '../../core/providers/contracts.ts';

/** What one leg of the bench runs on. */
export interface BenchEngine {
  readonly provider: 'openai' | 'anthropic' | 'google';
  readonly model: string;
  readonly apiKey: string;
  /** OpenAI's models only; as the model likes unless given. */
  readonly reasoningEffort?: ReasoningEffort | undefined;
}

/** What is known of every leg, whatever its stage. */
export interface LegProgress {
  /** The windows for which a model was needed; nobody asks about silence. */
  readonly asked: number;
  /** Those of them that failed: they count in no figure. */
  readonly errored: number;
  /** The run was cut off, and the leg is without its last windows. */
  readonly unfinished?: true;
}

/** Called after each window, with what makes the leg of all that is known so far. */
export type OnWindow<Leg> = (soFar: () => Leg) => Promise<void>;

/** Nothing was answered: its figures are unknown, not 0. */
export function isLost({ asked, errored }: LegProgress): boolean {
  return errored > 0 && errored === asked;
}

/** The sum and the mean, or none when one of the costs isn't known: half a sum would look cheap. */
export function costOf(
  answered: readonly { readonly costUsd?: number | undefined }[],
  leg: LegProgress,
): { readonly total?: number; readonly each?: number } {
  let total = 0;
  for (const { costUsd } of answered) {
    if (costUsd === undefined) return {};
    total += costUsd;
  }
  return isLost(leg) ? {} : { total, each: answered.length > 0 ? total / answered.length : 0 };
}
