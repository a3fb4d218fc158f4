import type { FrameSkipReason, GrabFrame } from '../../data/screen/frameGrabber.ts';
import type { ScreenFrame } from '../../data/screen/screenFrame.ts';
import { isVisionCapableModel } from '../../models/modelTable.ts';
import { debugLine } from './debugLine.ts';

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
