import { LEVELS, levelOnlyFloor, type ThinkingLevelName } from '../../../models/modelTable.ts';
import type { Env } from '../../../shared/env.ts';

/** How much a model may think: exactly one of the two forms, whichever it takes. */
export type ThinkingSetting =
  /** 0: none; -1: as much as the model likes; above: at most so many tokens. */
  { readonly thinkingBudget: number } | { readonly thinkingLevel: ThinkingLevelName };

export function requiresThinkingLevel(model: string): boolean {
  return levelOnlyFloor(model) !== undefined;
}

/** The budget in the form that the model accepts. */
export function buildThinkingConfig(model: string, budget: number): ThinkingSetting {
  const floor = levelOnlyFloor(model);
  if (floor === undefined) return { thinkingBudget: budget };
  if (budget === 0) return { thinkingLevel: floor };
  return { thinkingLevel: LEVELS[LEVELS.indexOf(floor) + 1] ?? 'high' };
}

/**
 * The thinking budget of a tool run's calls; none leaves it to the model. Whatever the variable holds
 * wins over the pushed value, and what can't be read as a budget means no thinking.
 */
export function resolveGatherThinkingBudget(
  env: Env = process.env,
  pushed?: number,
): number | undefined {
  const text = env['KELVO_GATHER_THINKING_BUDGET']?.trim();
  if (!text) return pushed ?? 0;
  if (text.toLowerCase() === 'default') return undefined;
  const budget = Number(text);
  return Number.isFinite(budget) && budget >= 0 ? Math.floor(budget) : 0;
}
