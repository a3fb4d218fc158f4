/** The calls whose limits a signed configuration can tune, and which limits. */
export const TUNABLE_ROLES = [
  'enrichment',
  'enrichmentEntries',
  'surfacingDetect',
  'surfacingGather',
  'asr',
] as const;

type TunableRole = (typeof TUNABLE_ROLES)[number];

export interface RoleTunables {
  /** The timeout of each model call. */
  timeoutMs?: number;
  /** The limit for output tokens. */
  maxTokens?: number;
  /** -1: the model decides. 0: no thinking. Above 0: a budget of tokens. */
  thinkingBudget?: number;
}

export type TunablesOverlay = Partial<Record<TunableRole, RoleTunables>>;

let overlay: TunablesOverlay = {};

/** Replaces everything tuned before. Undefined clears it. */
export function setTunablesOverlay(tunables: TunablesOverlay | undefined): void {
  overlay = tunables ?? {};
}

/** Returns the tuned value, or undefined, in which case the caller's own default applies. */
export function roleTunable(role: TunableRole, field: keyof RoleTunables): number | undefined {
  return overlay[role]?.[field];
}
