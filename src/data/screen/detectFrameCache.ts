import type { ScreenFrame } from './screenFrame.ts';

/** About three minutes of windows. */
const DEFAULT_MAX_WINDOWS = 6;

/**
 * The frames of the last windows, by the start of the window, so that a gather sees exactly the frame
 * in which its topic was detected.
 */
export interface DetectFrameCache {
  /** Ignores a window without a frame or without a valid start. */
  record(windowStartMs: number, frameJpegBase64: string | undefined): void;
  /** Returns the frame of exactly that window, because a neighbouring one may show another speaker. */
  get(windowStartMs: number | undefined): ScreenFrame | undefined;
  reset(): void;
}

export function createDetectFrameCache(capacity = DEFAULT_MAX_WINDOWS): DetectFrameCache {
  const frames = new Map<number, ScreenFrame>();
  return {
    record(windowStartMs, base64) {
      if (!base64 || !Number.isFinite(windowStartMs)) return;
      frames.delete(windowStartMs);
      frames.set(windowStartMs, { base64, mediaType: 'image/jpeg' });
      for (const oldest of frames.keys()) {
        if (frames.size <= capacity) break;
        frames.delete(oldest);
      }
    },
    get: (windowStartMs) => (windowStartMs === undefined ? undefined : frames.get(windowStartMs)),
    reset: () => frames.clear(),
  };
}

export const detectFrameCache = createDetectFrameCache();
