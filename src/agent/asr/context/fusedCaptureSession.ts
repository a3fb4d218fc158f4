import { type Env, envSwitch } from '../../../shared/env.ts';
import { isLateForCard } from '../lateForCard.ts';
import { accumulateTileNames, tileRosterSeedEnabled } from '../roster/tileNames.ts';
import type { AsrUtterance, FusedDetect } from '../types.ts';
import { withNewTexts } from '../uniqueTexts.ts';
import { dropEchoedUtterances } from './echoGuard.ts';
import {
  DEFAULT_FRAME_CADENCE,
  decideFrameAttach,
  type FrameCadenceConfig,
  type FrameDecision,
  hashFrame,
} from './frameCadence.ts';
import { renderPriorTranscriptTail } from './priorTranscript.ts';
import { accumulateSpeakerVocab, EMPTY_SPEAKER_VOCAB, type SpeakerVocab } from './speakerVocab.ts';

/** What earlier windows of a meeting contribute to the next one. */
interface WindowContext {
  readonly names: string[];
  readonly priorTranscript?: string;
  readonly alreadySurfacedTitles: string[];
}

/**
 * The rolling context of one meeting at a time. Windows may overlap: each reads its context when it
 * arrives, and is committed when its model call ends.
 */
export interface FusedCaptureSession {
  /** A window of another meeting starts with an empty context. */
  windowContext(
    meetingKey: string,
    windowStartMs: number,
    baseNames?: readonly string[],
    rendererTitles?: readonly string[],
  ): WindowContext;
  /** Decides whether to include the window's frame in the model call. Call this once per window. */
  frameDecision(meetingKey: string, frameJpegBase64: string | undefined): FrameDecision;
  /** Every name read from the meeting's video tiles so far. */
  tileNamesSeen(meetingKey: string): string[];
  /**
   * Stores the outcome of a window, unless another meeting has started since. `echoDropped` is the
   * number of lines that only repeated earlier ones.
   */
  commitWindow(
    meetingKey: string,
    utterances: readonly AsrUtterance[],
    detect?: FusedDetect,
    tileNames?: readonly string[],
    windowStartMs?: number,
  ): { echoDropped: number };
}

interface FusedCaptureSessionOptions {
  /** How far back a window's context goes. */
  readonly priorWindowMs?: number;
  readonly maxTailUtterances?: number;
  readonly maxTopics?: number;
  readonly frameCadence?: FrameCadenceConfig;
  /** The topics without a card because making it failed. */
  readonly failedTopics?: ReadonlySet<string> | undefined;
  readonly env?: Env;
}

interface DetectedTopic {
  readonly topic: string;
  readonly atMs: number;
  /** Found too late for a card. If people still discuss it, a window that is in time finds it again. */
  readonly isLate: boolean;
}

interface MeetingState {
  readonly meetingKey: string | undefined;
  vocab: SpeakerVocab;
  tileRoster: string[];
  utterances: AsrUtterance[];
  /**
   * A card takes longer than a window, and some topics come to nothing. Without these, both would be
   * found and paid for again. `failedTopics` may come up again.
   */
  detectedTopics: DetectedTopic[];
  windowIndex: number;
  windowsSinceAttached: number;
  lastAttachedHash: string | undefined;
}

export function createFusedCaptureSession(
  options: FusedCaptureSessionOptions = {},
): FusedCaptureSession {
  const {
    priorWindowMs = 120_000,
    maxTailUtterances = 400,
    maxTopics = 60,
    frameCadence = DEFAULT_FRAME_CADENCE,
    failedTopics = new Set(),
    env = process.env,
  } = options;
  let state = newState(undefined);
  const enter = (meetingKey: string): MeetingState => {
    if (state.meetingKey !== meetingKey) state = newState(meetingKey);
    return state;
  };

  return {
    windowContext(meetingKey, windowStartMs, baseNames = [], rendererTitles = []) {
      const { tileRoster, vocab, utterances, detectedTopics } = enter(meetingKey);
      const tileNames = tileRosterSeedEnabled(env) ? tileRoster : [];
      const tail = utterances.filter(
        ({ tsMs }) => tsMs >= windowStartMs - priorWindowMs && tsMs < windowStartMs,
      );
      const priorTranscript = renderPriorTranscriptTail(tail);
      const isKnown = ({ topic, atMs, isLate }: DetectedTopic): boolean =>
        isLate
          ? isLateForCard(windowStartMs)
          : !failedTopics.has(topic) || atMs >= windowStartMs - priorWindowMs;
      const knownTopics = detectedTopics.filter(isKnown).map(({ topic }) => topic);
      return {
        names: withNewTexts(withNewTexts(baseNames, tileNames), vocab.names),
        ...(priorTranscript ? { priorTranscript } : {}),
        alreadySurfacedTitles: withNewTexts(rendererTitles, knownTopics),
      };
    },

    frameDecision(meetingKey, frameJpegBase64) {
      const current = enter(meetingKey);
      const hash = frameJpegBase64 ? hashFrame(frameJpegBase64) : undefined;
      const decision = decideFrameAttach(current, hash, frameCadence);
      current.windowIndex += 1;
      if (decision.attach) current.lastAttachedHash = hash;
      current.windowsSinceAttached = decision.attach ? 0 : current.windowsSinceAttached + 1;
      return decision;
    },

    tileNamesSeen: (meetingKey) => (state.meetingKey === meetingKey ? [...state.tileRoster] : []),

    commitWindow(meetingKey, heard, detect, tileNames = [], windowStartMs = Date.now()) {
      if (state.meetingKey !== meetingKey) return { echoDropped: 0 };
      state.tileRoster = accumulateTileNames(state.tileRoster, tileNames);

      const firstMs = heard.length > 0 ? Math.min(...heard.map(({ tsMs }) => tsMs)) : 0;
      const shown = state.utterances.filter(({ tsMs }) => tsMs >= firstMs - priorWindowMs);
      const kept = dropEchoedUtterances(heard, shown);
      const echoDropped = heard.length - kept.length;
      if (echoDropped > 0 && envSwitch(env, 'KELVO_SURFACE_DEBUG')) {
        console.log(
          `[live-asr] contamination guard: dropped ${echoDropped}/${heard.length} echoed utterance(s) from the rolling tail`,
        );
      }
      state.utterances = [...state.utterances, ...kept].slice(-maxTailUtterances);
      state.vocab = accumulateSpeakerVocab(state.vocab, heard);
      if (detect?.detected && detect.topic) {
        const found = {
          topic: detect.topic,
          atMs: heard.at(-1)?.tsMs ?? 0,
          isLate: isLateForCard(windowStartMs),
        };
        state.detectedTopics = [...state.detectedTopics, found].slice(-maxTopics);
      }
      return { echoDropped };
    },
  };
}

function newState(meetingKey: string | undefined): MeetingState {
  return {
    meetingKey,
    vocab: EMPTY_SPEAKER_VOCAB,
    tileRoster: [],
    utterances: [],
    detectedTopics: [],
    windowIndex: 0,
    windowsSinceAttached: 0,
    lastAttachedHash: undefined,
  };
}
