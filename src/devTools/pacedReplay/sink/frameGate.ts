import { createHash } from 'node:crypto';

/** What to do with a frame. "ceiling" is only returned for the first one that exceeds the limit. */
type FrameVerdict = 'pass' | 'drop' | 'ceiling';

/**
 * Returns a function that lets a frame through if the screen has changed, up to a maximum per meeting.
 */
export function createFrameGate(maxFrames: number): (jpegBase64: string) => FrameVerdict {
  let lastHash: string | undefined;
  let forwarded = 0;
  let isCeilingReported = false;
  return (jpegBase64) => {
    const hash = createHash('sha256').update(jpegBase64).digest('hex');
    if (hash === lastHash) return 'drop';
    if (forwarded >= maxFrames) {
      if (isCeilingReported) return 'drop';
      isCeilingReported = true;
      return 'ceiling';
    }
    lastHash = hash;
    forwarded += 1;
    return 'pass';
  };
}
