import { createHash } from 'node:crypto';

/** What becomes of a picture; "ceiling" only for the first one that the ceiling holds back. */
export type FrameVerdict = 'pass' | 'drop' | 'ceiling';

/** Lets a picture through when the screen has changed, and only so many in a meeting. */
export function createFrameGate(maxFrames: number): (jpegBase64: string) => FrameVerdict {
  let lastHash: string | undefined;
  let forwarded = 0;
  let isCeilingTold = false;
  return (jpegBase64) => {
    const hash = createHash('sha256').update(jpegBase64).digest('hex');
    if (hash === lastHash) return 'drop';
    if (forwarded >= maxFrames) {
      if (isCeilingTold) return 'drop';
      isCeilingTold = true;
      return 'ceiling';
    }
    lastHash = hash;
    forwarded += 1;
    return 'pass';
  };
}
