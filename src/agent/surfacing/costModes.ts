/** How deep live surfacing may dig for a card, from the cheapest to the deepest. */
export const COST_MODES = ['light', 'workhorse', 'ultra'] as const;

export type CostMode = (typeof COST_MODES)[number];

export const DEFAULT_COST_MODE: CostMode = 'workhorse';

export function isCostMode(value: unknown): value is CostMode {
  return COST_MODES.some((mode) => mode === value);
}
