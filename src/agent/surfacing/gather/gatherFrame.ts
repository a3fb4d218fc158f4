import type { FrameGrabResult, FrameSkipReason } from '../../../screenVision/frameGrabber.ts';
import type { ScreenFrame } from '../../../screenVision/screenFrame.ts';
import { isVisionCapableModel } from '../../providers/roleModels.ts';
import { debugLine } from '../debugLine.ts';

/** The screen as it was in the given window of the meeting, by its start, or as it is now. */
export type GrabFrame = (triggerWindowMs: number | undefined) => Promise<FrameGrabResult>;

/** What a gather sees of the shared screen. */
export interface GatherVision {
  readonly frame?: ScreenFrame | undefined;
  /** Why there is none although one was asked for. */
  readonly skipReason?: FrameSkipReason | undefined;
}

/** Asks for one frame at the most, and for none that the model couldn't see. */
export async function lookAtScreen(
  grabFrame: GrabFrame | undefined,
  model: string,
  triggerWindowMs: number | undefined,
): Promise<GatherVision> {
  if (!grabFrame) return {};
  if (!isVisionCapableModel(model)) {
    debugLine(`gather model ${model} is not vision-capable — skipping frame (text-only gather)`);
    return {};
  }
  const { frame, skipReason } = await grabFrame(triggerWindowMs);
  return frame ? { frame } : { skipReason };
}
