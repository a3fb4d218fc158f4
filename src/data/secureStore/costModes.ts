/** How thoroughly live surfacing may research a card, from the cheapest to the most thorough. */
export const COST_MODES = ['light', 'workhorse', 'ultra'] as const;

export type CostMode = (typeof COST_MODES)[number];

export const DEFAULT_COST_MODE: CostMode = 'workhorse';

export interface ModeKnobs {
  /** The most model turns in one gather. Each of them sends the whole conversation again. */
  readonly maxTurns: number;
  /** When a gather should see the screen. Not used yet. */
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

/** Returns the settings of the mode. For anything else, those of the default mode. */
export function resolveModeKnobs(mode: unknown): ModeKnobs {
  return MODE_KNOBS[isCostMode(mode) ? mode : DEFAULT_COST_MODE];
}
