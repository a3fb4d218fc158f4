import type { Readable } from '../../core/providers/inferenceRouting.ts';
import type { LlmStatusStore } from '../../core/providers/llmStatus.ts';
import type { StampCaptureSession } from '../../core/telemetry/captureSession.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import type { CaptureDump } from '../../data/recording/captureDump.ts';
import type { CorpusRecorderPort } from '../../data/recording/corpusRecorder.ts';
import type { FrameStore } from '../../data/recording/savedFrames.ts';
import type { DetectFrameCache } from '../../data/screen/detectFrameCache.ts';
import type { GlossarySettings } from '../../data/secureStore/glossarySettings.ts';
import type { InferenceMode } from '../../data/secureStore/inferenceModes.ts';
import type { SecureKeyStore } from '../../data/secureStore/keyStore.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { Env } from '../../shared/env.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { DiscoveredNames } from './domainTerms.ts';
import type { AttendeeSeeder } from './roster/attendeeSeeder.ts';
import type { VoicePrior } from './types.ts';
import type { TranscriptKeeper } from './window/transcriptKeeper.ts';

/**
 * What live transcription needs from the rest of the program. Everything is read again for each window,
 * so a changed setting applies from the next one. Optional members may be missing; windows then work
 * without them.
 */
export interface LiveAsrDeps {
  readonly telemetry: TelemetrySink;
  /** Marks the capture in the event log, once per meeting. */
  readonly emitCaptureSession: StampCaptureSession;
  /** If there is no store, only the keys from the environment are used. */
  readonly keyStore?: Pick<SecureKeyStore, 'get'> | undefined;
  /** The provider as agent runs see it: "local" while all inference is local. */
  readonly providerSettings?: Readable<ProviderId> | undefined;
  readonly inferenceModeSettings?: Readable<InferenceMode> | undefined;
  readonly glossarySettings?: Pick<GlossarySettings, 'get'> | undefined;

  /**
   * Cleared when a vendor's key works, so that the cards held back by its failure are made after all.
   */
  readonly statusStore?: Pick<LlmStatusStore, 'clear'> | undefined;
  /** Where transcripts are stored. Returns undefined until the memory is open. */
  readonly getMemory?: (() => Pick<MemoryManager, 'forUser'> | undefined) | undefined;
  readonly keeper: TranscriptKeeper;
  /**
   * The account's name, for windows that don't include the engineer's. Returns undefined until it is
   * known.
   */
  readonly getSelfName?: ((userId?: UserId) => string | undefined) | undefined;
  /**
   * The people invited to the meeting, according to the calendar. A window waits for them only briefly.
   */
  readonly attendeeSeeder?: AttendeeSeeder | undefined;
  /** The repositories, projects and spaces that are already loaded. Must not load them. */
  readonly peekDiscovery?: (() => DiscoveredNames | undefined) | undefined;
  /** The topics that may come up again, because making their card failed. */
  readonly failedTopics?: ReadonlySet<string> | undefined;
  /** Returns the user's known voices for a meeting, or undefined. */
  readonly voicePriorFor?:
    | ((userId: UserId, captureMeetingId: MeetingId) => Promise<VoicePrior | undefined>)
    | undefined;

  /** Whether the frame that comes with a window may be stored and sent now. */
  mayUseScreen(): boolean;
  /** Keeps the frame for a card about this window. */
  readonly detectFrameCache: Pick<DetectFrameCache, 'record'>;
  /** The recordings of a development build. They never delay a window or make it fail. */
  readonly frameStore: Pick<FrameStore, 'setMeeting' | 'persist'>;
  readonly captureDump: Pick<CaptureDump, 'append'>;
  readonly getCorpusRecorder?: (() => CorpusRecorderPort | undefined) | undefined;

  readonly env?: Env | undefined;
}
