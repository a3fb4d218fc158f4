import type { CaptureDump } from '../../capture/captureDump.ts';
import type { FrameStore } from '../../capture/savedFrames.ts';
import type { MemoryManager } from '../../memory/memoryManager.ts';
import type { DetectFrameCache } from '../../screenVision/detectFrameCache.ts';
import type { GlossarySettings } from '../../secureStore/glossarySettings.ts';
import type { InferenceMode } from '../../secureStore/inferenceModes.ts';
import type { SecureKeyStore } from '../../secureStore/keyStore.ts';
import type { Env } from '../../shared/env.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { Readable } from '../providers/inferenceRouting.ts';
import type { LlmStatusStore } from '../providers/llmStatus.ts';
import type { ProviderId } from '../providers/providerIds.ts';
import type { StampCaptureSession } from '../telemetry/captureSession.ts';
import type { DiscoveredNames } from './domainTerms.ts';
import type { TranscriptKeeper } from './window/transcriptKeeper.ts';
import type { AttendeeSeeder } from './roster/attendeeSeeder.ts';
import type { VoicePrior } from './types.ts';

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
  readonly getSelfName?: ((userId?: string) => string | undefined) | undefined;
  /** Who is invited to the meeting, by the calendar. A window waits only a moment for it. */
  readonly attendeeSeeder?: AttendeeSeeder | undefined;
  /** Repositories, projects and spaces that are at hand. It must not load them. */
  readonly peekDiscovery?: (() => DiscoveredNames | undefined) | undefined;
  /** The user's known voices for a meeting, or none. */
  readonly voicePriorFor?:
    | ((userId: string, captureMeetingId: string) => Promise<VoicePrior | undefined>)
    | undefined;

  /** Keeps the frame that a card about the window is made with. */
  readonly detectFrameCache: Pick<DetectFrameCache, 'record'>;
  /** The records of a development build: none of them delays a window or fails it. */
  readonly frameStore: Pick<FrameStore, 'setMeeting' | 'persist'>;
  readonly captureDump: Pick<CaptureDump, 'append'>;
  readonly getCorpusRecorder?: (() => CorpusRecorderPort | undefined) | undefined;

  readonly env?: Env | undefined;
}

/** What the corpus recorder takes of live windows. Without a recording under way it does nothing. */
export interface CorpusRecorderPort {
  pushTranscript(entry: {
    readonly text: string;
    /** 1 for the engineer's side, 0 for the far end. */
    readonly channel: 0 | 1;
    readonly channelEvidence: ChannelEvidence;
    readonly speakerName?: string;
    readonly speakerRejected?: string;
    readonly isFinal: boolean;
    readonly absTsMs: number;
  }): unknown;
  noteFrameSupply(hasFrame: boolean): void;
  noteTileNames(names: readonly string[]): void;
}

/** How a line's side was decided. */
export type ChannelEvidence = 'name' | 'onset' | 'dominance' | 'default';
