import { LEVELS, levelOnlyFloor, type ThinkingLevelName } from '../../../models/modelTable.ts';
import type { Env } from '../../../shared/env.ts';

/** How much a model may think: exactly one of the two forms, depending on the model. */
type ThinkingSetting =
  /**
   * 0 means none, -1 as much as the model likes, and anything above 0 is the maximum number of tokens.
   */
  { readonly thinkingBudget: number } | { readonly thinkingLevel: ThinkingLevelName };

export function requiresThinkingLevel(model: string): boolean {
  return levelOnlyFloor(model) !== undefined;
}

/** Returns the budget in the form that the model accepts. */
export function buildThinkingConfig(model: string, budget: number): ThinkingSetting {
  const floor = levelOnlyFloor(model);
  if (floor === undefined) return { thinkingBudget: budget };
  if (budget === 0) return { thinkingLevel: floor };
  return { thinkingLevel: LEVELS[LEVELS.indexOf(floor) + 1] ?? 'high' };
}

/**
 * Returns the thinking budget for the calls of a tool run, or undefined to leave it to the model. The
 * environment variable always overrides the pushed value. If it isn't a valid budget, there is no
 * thinking.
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
