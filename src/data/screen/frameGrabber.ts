import type { ScreenFrame } from './screenFrame.ts';

export type FrameSkipReason = 'inactive' | 'error' | 'no_source' | 'unchanged' | 'ceiling';

/** A frame to send, or none. If there is no reason, the engineer has switched frames off. */
export interface FrameGrabResult {
  readonly frame: ScreenFrame | null;
  readonly skipReason?: FrameSkipReason;
}

/**
 * Returns the screen as it was in the given window of the meeting, identified by its start, or as it is
 * now.
 */
export type GrabFrame = (triggerWindowMs: number | undefined) => Promise<FrameGrabResult>;

export interface FrameGrabberDeps {
  isCaptureActive(): boolean;
  captureFrame(): Promise<ScreenFrame | null>;
  hashFrame?(frame: ScreenFrame): string;
  /** How many frames may be sent in one meeting. If missing, there is no limit. */
  readonly maxFramesPerSession?: number | undefined;
}

/** The only way for a gather to see the screen. */
interface FrameGrabber {
  /** Never fails. A pinned frame replaces the read, and passes the same checks. */
  grab(options?: { pinned?: ScreenFrame | undefined }): Promise<FrameGrabResult>;
  /** Starts a new meeting. */
  reset(): void;
}

export function createFrameGrabber(deps: FrameGrabberDeps): FrameGrabber {
  const { hashFrame = (frame) => frame.base64, maxFramesPerSession = Infinity } = deps;
  const newMeeting = () => ({ sentCount: 0, lastSentKey: undefined as string | undefined });
  let meeting = newMeeting();

  const skip = (skipReason: FrameSkipReason): FrameGrabResult => ({ frame: null, skipReason });

  return {
    async grab({ pinned } = {}) {
      if (!deps.isCaptureActive()) return skip('inactive');
      const meetingAtStart = meeting;
      let frame: ScreenFrame | null;
      try {
        frame = pinned ?? (await deps.captureFrame());
      } catch {
        return skip('error');
      }
      // The engineer may have stopped while the screen was being read. No frame may leave after that.
      if (!deps.isCaptureActive() || meeting !== meetingAtStart) return skip('inactive');
      if (!frame) return skip('no_source');
      const key = hashFrame(frame);
      if (key === meeting.lastSentKey) return skip('unchanged');
      if (meeting.sentCount >= maxFramesPerSession) return skip('ceiling');
      meeting.lastSentKey = key;
      meeting.sentCount += 1;
      return { frame };
    },
    reset() {
      meeting = newMeeting();
    },
  };
}
