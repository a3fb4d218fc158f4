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
 * What live transcription uses of the rest of the program. All of it is asked anew for each window,
 * so that a changed setting holds from the next one on. Without an optional member its windows do
 * without what it would have given.
 */
export interface LiveAsrDeps {
  readonly telemetry: TelemetrySink;
  /** Marks the capture in the event log, once for each meeting. */
  readonly emitCaptureSession: StampCaptureSession;
  /** Without a store, the keys of the environment alone. */
  readonly keyStore?: Pick<SecureKeyStore, 'get'> | undefined;
  /** The provider as agent runs see it: "local" while all inference is local. */
  readonly providerSettings?: Readable<ProviderId> | undefined;
  readonly inferenceModeSettings?: Readable<InferenceMode> | undefined;
  readonly glossarySettings?: Pick<GlossarySettings, 'get'> | undefined;

  /** Told of a vendor whose key works: cards that its failure held back are made again. */
  readonly statusStore?: Pick<LlmStatusStore, 'clear'> | undefined;
  /** Where transcripts are stored; none until the memory is up. */
  readonly getMemory?: (() => Pick<MemoryManager, 'forUser'> | undefined) | undefined;
  readonly keeper: TranscriptKeeper;
  /** The account's name, for windows that come without the engineer's; none until it is known. */
  readonly getSelfName?: ((userId?: UserId) => string | undefined) | undefined;
  /** Who is invited to the meeting, by the calendar. A window waits only a moment for it. */
  readonly attendeeSeeder?: AttendeeSeeder | undefined;
  /** Repositories, projects and spaces that are at hand. It must not load them. */
  readonly peekDiscovery?: (() => DiscoveredNames | undefined) | undefined;
  /** The user's known voices for a meeting, or none. */
  readonly voicePriorFor?:
    | ((userId: UserId, captureMeetingId: MeetingId) => Promise<VoicePrior | undefined>)
    | undefined;

  /** Keeps the frame that a card about the window is made with. */
  readonly detectFrameCache: Pick<DetectFrameCache, 'record'>;
  /** The records of a development build: none of them delays a window or fails it. */
  readonly frameStore: Pick<FrameStore, 'setMeeting' | 'persist'>;
  readonly captureDump: Pick<CaptureDump, 'append'>;
  readonly getCorpusRecorder?: (() => CorpusRecorderPort | undefined) | undefined;

  readonly env?: Env | undefined;
}
