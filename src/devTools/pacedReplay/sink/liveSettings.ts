import { type Env, envText } from '../../../shared/env.ts';

export const DEFAULT_LIVE_MODEL = 'gemini-2.5-flash-native-audio-preview-12-2025';

/**
 * Frames are billed individually. A screen that never rests could cost more than the rest of the
 * meeting.
 */
export const DEFAULT_FUSED_MAX_FRAMES_PER_MEETING = 240;

export function resolveLiveModel(env: Env = process.env): string {
  return envText(env, 'KELVO_LIVE_MODEL') ?? DEFAULT_LIVE_MODEL;
}

/**
 * Returns the maximum number of frames per meeting. There is no limit if the variable is set to
 * anything but a number above 0.
 */
export function resolveFusedMaxFrames(env: Env = process.env): number {
  const value = env['KELVO_LIVE_MAX_FRAMES'];
  if (value === undefined) return DEFAULT_FUSED_MAX_FRAMES_PER_MEETING;
  const frames = Number(value);
  return Number.isFinite(frames) && frames > 0 ? Math.floor(frames) : Infinity;
}
