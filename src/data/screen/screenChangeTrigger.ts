export type ScreenChangeReason =
  | 'no_frame'
  | 'not_settled'
  | 'no_change'
  | 'duplicate'
  | 'ceiling'
  | 'fired';

interface ScreenChangeDecision {
  readonly fire: boolean;
  readonly reason: ScreenChangeReason;
}

/** Detects when the shared screen has settled on a view that wasn't there before. */
interface ScreenChangeTrigger {
  /** Processes one look at the screen: the frame's hash, or null if there was none. */
  observe(frameHash: string | null): ScreenChangeDecision;
  /** Starts a new meeting. */
  reset(): void;
}

/**
 * Scrolling, video and typing change a screen all the time, and each false alarm costs a gather. So a
 * view counts only if it has changed and then stayed the same for one look, and only once per meeting.
 */
export function createScreenChangeTrigger({
  maxFiresPerSession = Infinity,
}: { maxFiresPerSession?: number | undefined } = {}): ScreenChangeTrigger {
  let previous: string | null = null;
  let beforePrevious: string | null = null;
  const firedOn = new Set<string>();

  const judge = (hash: string | null): ScreenChangeReason => {
    if (hash === null) return 'no_frame';
    if (hash !== previous) return 'not_settled';
    if (beforePrevious === null || beforePrevious === hash) return 'no_change';
    if (firedOn.has(hash)) return 'duplicate';
    if (firedOn.size >= maxFiresPerSession) return 'ceiling';
    return 'fired';
  };

  return {
    observe(hash) {
      const reason = judge(hash);
      const fire = reason === 'fired';
      if (fire && hash !== null) firedOn.add(hash);
      beforePrevious = previous;
      previous = hash;
      return { fire, reason };
    },
    reset() {
      previous = null;
      beforePrevious = null;
      firedOn.clear();
    },
  };
}
