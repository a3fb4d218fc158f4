import { renderDomainTermsLine } from '../domainTerms.ts';
import type { AsrWindowInput, GeminiGenerateRequest } from '../types.ts';
import { windowParts } from '../windowParts.ts';
import {
  buildFusedSystemPrompt,
  DEFAULT_FUSED_PROMPT_VERSION,
  type FusedPromptVersion,
} from './fusedPrompts.ts';
import { FUSED_PERCEPTION_JSON_SCHEMA } from './fusedSchema.ts';

export interface FusedWindowInput extends AsrWindowInput {
  /** The engineer's channel. Defaults to 1. */
  selfChannel?: number | undefined;
  /** How much louder that channel must be for a line to count as the engineer's. Defaults to 1.0. */
  selfMargin?: number | undefined;
  /** Whether to report the lines dropped because the audio can't have contained them. */
  reportDropped?: boolean | undefined;
  promptVersion?: FusedPromptVersion | undefined;
}

/** A frame as old as a window is long can't show who spoke in it. */
const STALE_FRAME_MS = 30_000;

const LONG_INSTRUCTION =
  "Transcribe this meeting audio window AND decide whether it holds one surfaceable topic. RIGHT channel = the engineer's own microphone. Read the participant NAME LABELS on the tiles to identify and name each speaker. Transcribe ONLY clearly audible speech — do NOT invent, infer, guess, paraphrase, or complete unclear or partial audio, and never fabricate dialogue for a provided name. If this window is silent or unintelligible, return an empty utterances list.";

/** The full rules are in the system prompt, which is also sent with every window. */
const SHORT_INSTRUCTION =
  "Transcribe this audio window and decide whether it holds one surfaceable topic, following your instructions. RIGHT channel = the engineer's own microphone.";

/**
 * Builds the single request for a window: its audio, its frame, and what is known about the meeting so
 * far.
 */
export function buildFusedRequest(
  window: FusedWindowInput,
  systemPrompt?: string,
): GeminiGenerateRequest {
  const { promptVersion = DEFAULT_FUSED_PROMPT_VERSION } = window;
  const isShort = promptVersion === 'v2';
  const blocks = [
    isShort ? SHORT_INSTRUCTION : LONG_INSTRUCTION,
    engineerBlock(window.selfName?.trim(), isShort),
    staleFrameBlock(window),
    namesBlock(window.names),
    renderDomainTermsLine(window.terms),
    priorTranscriptBlock(window.priorTranscript?.trim()),
    surfacedTitlesBlock(window.alreadySurfacedTitles),
  ];
  return {
    system: systemPrompt ?? buildFusedSystemPrompt(promptVersion),
    parts: windowParts(window, blocks),
    jsonSchema: FUSED_PERCEPTION_JSON_SCHEMA,
  };
}

function engineerBlock(name: string | undefined, isShort: boolean): string | null {
  if (!name) return null;
  return isShort
    ? `The engineer this copilot serves is "${name}" — their video tile carries that name. Set isSelf=true for their utterances; judge materiality and affectsUser for THIS person.`
    : `The engineer this copilot serves is "${name}" — their own video tile is labeled with that name. Utterances from that tile (or the RIGHT audio channel) are the engineer speaking: set isSelf=true for them. Judge materiality and affectsUser for THIS person specifically.`;
}

function staleFrameBlock({ frameJpegBase64, frameAgeMs = 0 }: FusedWindowInput): string | null {
  if (!frameJpegBase64 || frameAgeMs < STALE_FRAME_MS) return null;
  return `NOTE: the screenshot is ${Math.round(frameAgeMs / 1000)}s old — it could not be re-captured for this window. Use it ONLY to read participant NAME LABELS off the tiles. Its highlighted/active-speaker tile, mic icons and mute glyphs describe an earlier moment: IGNORE them entirely for deciding who is speaking in this audio, and fall back to the audio and the prior transcript.`;
}

/**
 * Never call this the list of attendees: a model would then assign one of these names to every voice.
 */
function namesBlock(names: readonly string[] = []): string | null {
  if (names.length === 0) return null;
  return `Name spellings seen so far — this list is NOT complete and others may be present: ${names.join(', ')}. Use it ONLY to normalise the spelling of a name you actually heard or read off a tile. A voice you cannot place is "Other-1"/"Other-2", NEVER the closest name on this list.`;
}

function priorTranscriptBlock(transcript: string | undefined): string | null {
  if (!transcript) return null;
  return `Earlier in this meeting (speaker-attributed, most recent last):\n"""\n${transcript}\n"""`;
}

function surfacedTitlesBlock(titles: readonly string[] = []): string | null {
  if (titles.length === 0) return null;
  return [
    'Already surfaced earlier this meeting — a topic matching any of these is NOT new (detected:false if it is the only candidate):',
    ...titles.map((title) => `- ${title}`),
  ].join('\n');
}
