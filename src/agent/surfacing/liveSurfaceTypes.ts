import type { LlmStatusStore } from '../../core/providers/llmStatus.ts';
import type { InteractionsDump } from '../../core/run/interactionsDump.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import type { SurfacingPromptInput } from '../../data/prompts/gatherPrompt.ts';
import type { DiscoveredContext } from '../../data/prompts/gatherPromptHead.ts';
import type { GrabFrame } from '../../data/screen/frameGrabber.ts';
import type { MeetingId } from '../../shared/ids.ts';
import type { FoundTopics } from './foundTopics.ts';
import type { GatherDeps } from './gatherCard.ts';
import type { SurfaceRunListeners } from './surfaceRun.ts';
import type { SurfacingTopic } from './surfacingTopic.ts';

/** What one run of live surfacing is about. */
export interface LiveSurfaceInput extends Omit<
  SurfacingPromptInput,
  'detectedTopic' | 'visionFrameAttached' | 'discoveredContext'
> {
  /** Only the gather waits for this, because a source may be slow. */
  readonly discoveredContext?: DiscoveredContext | Promise<DiscoveredContext> | undefined;
  /** The verdict that came with the transcript. Without a topic it doesn't count. */
  readonly precomputedDetect?: Partial<SurfacingTopic> | undefined;
  /** When the run's window started: the gather looks at the frame from that moment. */
  readonly triggerWindowMs?: number | undefined;
}

/** What a run needs from the program. */
export interface LiveSurfaceDeps extends SurfaceRunListeners, GatherDeps {
  readonly detectModel: string;
  /** Defaults to the built-in text. */
  readonly detectSystemPrompt?: string | undefined;
  /** What earlier runs of the meeting have found, which is no new topic. */
  readonly foundTopics?: Pick<FoundTopics, 'addTo'> | undefined;
  /** The most turns that the gather may take. Defaults to the environment's value, or 50. */
  readonly maxTurns?: number | undefined;
  readonly bundleVersion?: string | undefined;
  /** While this holds a failure of the provider, no model is called. */
  readonly statusStore?: LlmStatusStore | undefined;
  readonly interactions?: InteractionsDump | undefined;
  readonly meetingId?: MeetingId | undefined;
  readonly grabFrame?: GrabFrame | undefined;
  /** Stores the card before anybody sees it, and returns its id. */
  readonly persistCard?: ((card: SurfacingCardPayload) => Promise<string>) | undefined;
}
