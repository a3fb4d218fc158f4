import type { SurfacingPromptInput } from '../gatherPrompt.ts';
import type { DiscoveredContext } from '../gatherPromptHead.ts';
import type { SurfacingTopic } from '../surfacingTopic.ts';

/** What one run of live surfacing is about. */
export interface LiveSurfaceInput extends Omit<
  SurfacingPromptInput,
  'detectedTopic' | 'visionFrameAttached' | 'discoveredContext'
> {
  /** Only the gather waits for it: a source may be slow. */
  readonly discoveredContext?: DiscoveredContext | Promise<DiscoveredContext> | undefined;
  /** The verdict that came with the transcript. Without a topic it isn't one. */
  readonly precomputedDetect?: Partial<SurfacingTopic> | undefined;
  /** Start of the window that the run is about: the frame of that moment is looked at. */
  readonly triggerWindowMs?: number | undefined;
}
