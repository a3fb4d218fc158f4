/** How deep live surfacing may dig for a card, from the cheapest to the deepest. */
export const COST_MODES = ['light', 'workhorse', 'ultra'] as const;

export type CostMode = (typeof COST_MODES)[number];

export const DEFAULT_COST_MODE: CostMode = 'workhorse';

export interface ModeKnobs {
  /** The most model turns of one gather: each sends all that was said before it again. */
  readonly maxTurns: number;
  /** When a gather is to see the screen. Nothing acts on it yet. */
  readonly visionPolicy: 'on-change' | 'always';
}

const MODE_KNOBS: Readonly<Record<CostMode, ModeKnobs>> = {
  light: { maxTurns: 3, visionPolicy: 'on-change' },
  workhorse: { maxTurns: 6, visionPolicy: 'on-change' },
  ultra: { maxTurns: 11, visionPolicy: 'always' },
};

export function isCostMode(value: unknown): value is CostMode {
  return COST_MODES.some((mode) => mode === value);
}

/** The knobs of the mode; those of the default one for anything else. */
export function resolveModeKnobs(mode: unknown): ModeKnobs {
  return MODE_KNOBS[isCostMode(mode) ? mode : DEFAULT_COST_MODE];
}
