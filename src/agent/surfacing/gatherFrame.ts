import type { FrameSkipReason, GrabFrame } from '../../data/screen/frameGrabber.ts';
import type { ScreenFrame } from '../../data/screen/screenFrame.ts';
import { isVisionCapableModel } from '../../models/modelTable.ts';
import { debugLine } from './debugLine.ts';

/** What a gather sees of the shared screen. */
export interface GatherVision {
  readonly frame?: ScreenFrame | undefined;
  /** Why there is no frame although one was requested. */
  readonly skipReason?: FrameSkipReason | undefined;
}

/** Requests at most one frame, and none if the model can't see images. */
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
