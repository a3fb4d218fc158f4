import type { LlmStatusStore } from '../../core/providers/llmStatus.ts';
import type { InteractionsDump } from '../../core/run/interactionsDump.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import type { SurfacingPromptInput } from '../../data/prompts/gatherPrompt.ts';
import type { DiscoveredContext } from '../../data/prompts/gatherPromptHead.ts';
import type { GrabFrame } from '../../data/screen/frameGrabber.ts';
import type { MeetingId } from '../../shared/ids.ts';
import type { GatherDeps } from './gatherCard.ts';
import type { SurfaceRunListeners } from './surfaceRun.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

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

/** What it uses of the program. */
export interface LiveSurfaceDeps extends SurfaceRunListeners, GatherDeps {
  readonly detectModel: string;
  /** The built-in text unless given. */
  readonly detectSystemPrompt?: string | undefined;
  /** The most turns of the gather; the environment's unless given, else 50. */
  readonly maxTurns?: number | undefined;
  readonly bundleVersion?: string | undefined;
  /** While it holds a failure of the provider, no model is called. */
  readonly statusStore?: LlmStatusStore | undefined;
  readonly interactions?: InteractionsDump | undefined;
  readonly meetingId?: MeetingId | undefined;
  readonly grabFrame?: GrabFrame | undefined;
  /** Stores the card before anybody sees it, and gives its id. */
  readonly persistCard?: ((card: SurfacingCardPayload) => Promise<string>) | undefined;
}
