/** The calls whose limits a signed configuration can tune, and what can be tuned. */
export const TUNABLE_ROLES = [
  'enrichment',
  'enrichmentEntries',
  'surfacingDetect',
  'surfacingGather',
  'asr',
] as const;

export type TunableRole = (typeof TUNABLE_ROLES)[number];

export interface RoleTunables {
  /** Time-out of each model call. */
  timeoutMs?: number;
  /** Output token cap. */
  maxTokens?: number;
  /** -1: the model decides; 0: no thinking; above: a token budget. */
  thinkingBudget?: number;
}

export type TunablesOverlay = Partial<Record<TunableRole, RoleTunables>>;

let overlay: TunablesOverlay = {};

/** Replaces everything that was tuned before; none clears it. */
export function setTunablesOverlay(tunables: TunablesOverlay | undefined): void {
  overlay = tunables ?? {};
}

/** The tuned value, or none: the caller's own default holds then. */
export function roleTunable(role: TunableRole, field: keyof RoleTunables): number | undefined {
  return overlay[role]?.[field];
}
