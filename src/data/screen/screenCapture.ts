import { type Env, envSwitch } from '../../shared/env.ts';
import type { UserId } from '../../shared/ids.ts';
import type { FrameStore } from '../recording/savedFrames.ts';
import type { DetectFrameCache } from './detectFrameCache.ts';
import { createFrameGrabber, type GrabFrame } from './frameGrabber.ts';
import { createScreenChangeTrigger, type ScreenChangeReason } from './screenChangeTrigger.ts';
import { hashFrame, type ScreenFrame } from './screenFrame.ts';
import type { ScreenReader } from './screenReader.ts';

/**
 * What else depends on the start and end of a capture. Read again each time, because some parts are
 * created late.
 */
interface CaptureListeners {
  /** Keeps the configuration unchanged for the duration of the capture. */
  pinConfig(): void;
  unpinConfig(): void;
  /** The user whose capture is starting, if the page named one. Must not throw. */
  onUserCaptures(userId: UserId): void;
  /** A capture is starting. `onCaptureEnded` always follows, however it ends. */
  onCaptureStarted(): void;
  /** What was held back during the capture may be shown now. */
  onCaptureEnded(): void;
}

interface ScreenCaptureOptions {
  readonly reader: ScreenReader;
  readonly frameStore: Pick<FrameStore, 'persist'>;
  readonly detectFrameCache: Pick<DetectFrameCache, 'get' | 'reset'>;
  /** The engineer's setting. */
  isAllowed(): boolean;
  readonly listeners: CaptureListeners;
  readonly env?: Env;
}

interface CaptureRequest {
  readonly active: boolean;
  readonly userId?: UserId | undefined;
  /** The only source that may be seen, or `NO_SCREEN`. By default, this is the whole screen. */
  readonly sourceId?: string | undefined;
}

/** Whether a meeting is being captured, and what may be seen of the screen in the meantime. */
export interface ScreenCapture {
  isActive(): boolean;
  /**
   * Whether the screen may be seen. Ask immediately before a frame is captured, stored or sent, because
   * the engineer can stop the meeting or change the setting at any time.
   */
  mayUseScreen(): boolean;
  /** The page starts or stops a capture. */
  setActive(request: CaptureRequest): void;
  /** A page that reloads, leaves or crashes can't report the end of its capture. */
  onPageGone(): void;
  /** Returns a frame for a gather, if one may be sent now. */
  readonly grabFrame: GrabFrame;
  readonly screenChangeEnabled: boolean;
  /** Looks at the screen once, and returns whether it has just settled on a new view. */
  screenChangeShouldFire(): Promise<ScreenChangeCheck>;
}

export interface ScreenChangeCheck {
  readonly fire: boolean;
  readonly enabled: boolean;
  readonly reason?: ScreenChangeReason | 'inactive';
}

export function createScreenCapture(options: ScreenCaptureOptions): ScreenCapture {
  const { reader, frameStore, detectFrameCache, listeners, env = process.env } = options;
  const screenChangeEnabled = envSwitch(env, 'KELVO_SCREEN_CHANGE_TRIGGER');
  let screenCaptureActive = false;
  let captureWindowSourceId: string | undefined;
  const mayUseScreen = (): boolean => screenCaptureActive && options.isAllowed();

  const captureCurrentScreenFrame = async (): Promise<ScreenFrame | null> => {
    const frame = await reader.captureFrame(captureWindowSourceId);
    if (frame && mayUseScreen())
      void frameStore.persist('gather', frame.base64).catch(() => undefined);
    return frame;
  };
  const frameGrabber = createFrameGrabber({
    isCaptureActive: mayUseScreen,
    captureFrame: captureCurrentScreenFrame,
    hashFrame,
    maxFramesPerSession: perCaptureCeiling(env['KELVO_VISION_MAX_CALLS'], 40),
  });
  const screenChangeTrigger = createScreenChangeTrigger({
    maxFiresPerSession: perCaptureCeiling(env['KELVO_SCREEN_CHANGE_MAX_FIRES'], 10),
  });

  const setActive = ({ active, userId, sourceId }: CaptureRequest): void => {
    const wasActive = screenCaptureActive;
    screenCaptureActive = active;
    captureWindowSourceId = active ? sourceId || undefined : undefined;
    if (active && !wasActive) {
      listeners.pinConfig();
      frameGrabber.reset();
      screenChangeTrigger.reset();
      listeners.onCaptureStarted();
      if (userId) listeners.onUserCaptures(userId);
    }
    if (!active && wasActive) {
      detectFrameCache.reset();
      listeners.unpinConfig();
      listeners.onCaptureEnded();
    }
  };

  return {
    isActive: () => screenCaptureActive,
    mayUseScreen,
    setActive,
    onPageGone: () => setActive({ active: false }),
    grabFrame: async (triggerWindowMs) =>
      options.isAllowed()
        ? await frameGrabber.grab({ pinned: detectFrameCache.get(triggerWindowMs) })
        : { frame: null },
    screenChangeEnabled,
    async screenChangeShouldFire() {
      if (!screenChangeEnabled) return { fire: false, enabled: false };
      const frame = mayUseScreen() ? await captureCurrentScreenFrame().catch(() => null) : null;
      // If the capture ended during the read, its frame must not be used.
      if (!mayUseScreen()) {
        screenChangeTrigger.observe(null);
        return { fire: false, enabled: true, reason: 'inactive' };
      }
      return { ...screenChangeTrigger.observe(frame && hashFrame(frame)), enabled: true };
    },
  };
}

/** Any value that isn't a positive number means that there is no limit, even an empty one. */
function perCaptureCeiling(value: string | undefined, builtIn: number): number | undefined {
  if (value === undefined) return builtIn;
  const ceiling = Number(value);
  return Number.isFinite(ceiling) && ceiling > 0 ? Math.floor(ceiling) : undefined;
}
