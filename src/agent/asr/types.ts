import type { ToolLoopUsage } from '../../models/pricing.ts';
import type { UnknownRecord } from '../../shared/input.ts';

/**
 * What the parts of the speech path pass to each other. A window is about half a minute of two-channel
 * audio: channel 0 is the far end, channel 1 the engineer's microphone.
 */

export interface AsrUtterance {
  /** The name as the model returned it. Empty if it returned no name or if the name was withheld. */
  speaker: string;
  text: string;
  /** Whether the engineer said it. Measured from the channels wherever the audio can be read. */
  isZarn: boolean;
  /** Epoch milliseconds. */
  tsMs: number;
  /** Only on a line whose name was withheld: the name that the model claimed. */
  speakerRejected?: string;
}

/** A window's 16-bit PCM file, decoded once. Samples are interleaved by frame, little-endian. */
export interface DecodedWav {
  readonly buf: Buffer;
  /** Byte offset of the first sample. */
  readonly dataOffset: number;
  /** Byte length of the samples that are there. */
  readonly dataLen: number;
  readonly sampleRate: number;
  readonly channels: number;
  readonly bitsPerSample: number;
  /** The samples: a view of `buf` wherever its bytes are aligned. */
  readonly samples: Int16Array;
}

/** Who is speaking in a span of far-end audio, according to a known voice. */
export interface VoiceIdentity {
  readonly name: string;
  /** Cosine similarity of the span and the voice. No threshold has been applied. */
  readonly cos: number;
}

/** What is known about a meeting's voices. */
export interface VoicePrior {
  /**
   * Takes the samples over, which can't be read afterwards. Answers in the order in which it is asked,
   * so that two windows never mix.
   */
  identify(
    samples: Float32Array,
    sampleRate: number,
    span?: { readonly startMs: number; readonly endMs: number },
  ): Promise<VoiceIdentity | null>;
}

/** Who started a line: the engineer, the far end, or no evidence either way. */
export type OnsetVerdict = 'self' | 'other' | 'unknown';

/** Whether the channels can distinguish the engineer from the far end at all. */
export interface ChannelHealth {
  audioChannelHealth: 'silent' | 'mono' | 'dual_mono' | 'stereo' | 'undecodable';
  audioChannels?: number;
  selfChannelIndex?: number;
  selfChannelRms?: number;
  otherChannelRms?: number;
}

/** Whether a window contained a topic worth surfacing to the engineer. */
export interface FusedDetect {
  detected: boolean;
  topic?: string;
  type?: 'context' | 'comparison' | 'investigation';
  triggerPhrase?: string;
  materiality?: 'high' | 'medium' | 'low';
  affectsUser: boolean;
  /** A question that somebody asked the engineer. */
  directedQuestion?: string;
}

/** Counts what the voice prior did to a window, without names or text. */
export interface VoicePriorCounters {
  wired: boolean;
  utterances: number;
  asked: number;
  opinions: number;
  aboveGate: number;
  hedged: number;
  skippedNearEnd: number;
  rosterSize: number;
  topCos: number | null;
}

/** The lines dropped from a window with more words than its audio could contain. */
export interface DroppedWindow {
  reason: 'silence_guard';
  chars: number;
  voicedSeconds: number;
  charsPerVoicedSecond: number | null;
  /** Only the dropped ones. The figures above are those of the whole window. */
  utterances: AsrUtterance[];
  detect: FusedDetect;
}

export interface AsrWindowInput {
  audioWavBase64: string;
  frameJpegBase64?: string | undefined;
  frameAgeMs?: number | undefined;
  /** Spellings of names known for the meeting. */
  names?: readonly string[] | undefined;
  /** Glossary terms. */
  terms?: readonly string[] | undefined;
  /** Epoch milliseconds of the first sample. */
  windowStartMs: number;
  selfName?: string | undefined;
  /** The rendered end of what was said before this window. */
  priorTranscript?: string | undefined;
  alreadySurfacedTitles?: readonly string[] | undefined;
}

/** A window for which every member was considered. One that isn't used is explicitly undefined. */
export type CompleteWindowInput = {
  [Member in keyof Required<AsrWindowInput>]: AsrWindowInput[Member];
};

export interface AsrWindowResult {
  utterances: AsrUtterance[];
  /** The model's answer contained no transcript, not even an empty one. */
  isUnreadable?: true;
  usage?: ToolLoopUsage;
  estimatedCostUsd?: number;
  /** Always present on windows of a fused service, never on others. */
  detect?: FusedDetect;
  tileNames?: string[];
  channelHealth?: ChannelHealth;
  dropped?: DroppedWindow;
  /** One per utterance. */
  onsets?: OnsetVerdict[];
  voicePrior?: VoicePriorCounters;
}

/** Turns one window into utterances with one model call. */
export interface AsrService {
  readonly modelLabel: string;
  readonly channels: 'stereo' | 'mono';
  transcribeWindow(window: AsrWindowInput): Promise<AsrWindowResult>;
}

export type GeneratePart = { inlineData: { mimeType: string; data: string } } | { text: string };

export interface GeminiGenerateRequest {
  system?: string | undefined;
  parts: GeneratePart[];
  /** The answer is the JSON text of a value that matches the schema. */
  jsonSchema: { name: string; schema: UnknownRecord };
}

/** Makes one call to a multimodal model. The answer may have no text. */
export type GeminiGenerate = (request: GeminiGenerateRequest) => Promise<string | undefined>;
