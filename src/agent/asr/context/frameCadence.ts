import { createHash } from 'node:crypto';

import { type Env, envLeadingInteger } from '../../../shared/env.ts';

/** How often a window's screen frame, which is the largest part of the model call, is included. */
export interface FrameCadenceConfig {
  /** If false, every frame is sent. */
  readonly enabled: boolean;
  /**
   * The first windows of a meeting always include their frame, because that is how the names of its
   * people become known.
   */
  readonly frontLoadWindows: number;
  /** After those, a changed frame is held back until this many windows have gone without one. */
  readonly refreshEveryWindows: number;
}

export const DEFAULT_FRAME_CADENCE: FrameCadenceConfig = {
  enabled: false,
  frontLoadWindows: 5,
  refreshEveryWindows: 3,
};

/** What this decision needs to know about the meeting's earlier windows. */
interface FrameCadenceState {
  readonly windowIndex: number;
  readonly windowsSinceAttached: number;
  readonly lastAttachedHash?: string | undefined;
}

export interface FrameDecision {
  readonly attach: boolean;
  readonly reason: 'no-frame' | 'disabled' | 'front-load' | 'dedup' | 'refresh' | 'cadence';
}

export function hashFrame(frameJpegBase64: string): string {
  return createHash('sha1').update(frameJpegBase64).digest('hex');
}

export function decideFrameAttach(
  state: FrameCadenceState,
  hash: string | undefined,
  config: FrameCadenceConfig,
): FrameDecision {
  if (!hash) return { attach: false, reason: 'no-frame' };
  if (!config.enabled) return { attach: true, reason: 'disabled' };
  if (state.windowIndex < config.frontLoadWindows) return { attach: true, reason: 'front-load' };
  if (hash === state.lastAttachedHash) return { attach: false, reason: 'dedup' };
  return state.windowsSinceAttached >= config.refreshEveryWindows
    ? { attach: true, reason: 'refresh' }
    : { attach: false, reason: 'cadence' };
}

export function resolveFrameCadenceConfig(env: Env = process.env): FrameCadenceConfig {
  const { frontLoadWindows, refreshEveryWindows } = DEFAULT_FRAME_CADENCE;
  const windows = (name: string, fallback: number, least: number): number =>
    Math.max(least, envLeadingInteger(env, name) ?? fallback);
  return {
    enabled: ['1', 'on', 'true'].includes(env['KELVO_ASR_FRAME_CADENCE'] ?? ''),
    frontLoadWindows: windows('KELVO_ASR_FRAME_FRONTLOAD', frontLoadWindows, 0),
    refreshEveryWindows: windows('KELVO_ASR_FRAME_REFRESH', refreshEveryWindows, 1),
  };
}
