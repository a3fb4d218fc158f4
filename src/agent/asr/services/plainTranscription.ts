/*
 * Asks a multimodal model for the transcript of a window and turns its JSON answer into
 * utterances. transcribeWindow gives the result of buildAsrRequest to the generate function it
 * receives, parses the text that comes back and passes the list to readUtterances with the
 * window's start. The system prompt, the instruction and the schema describe the same channels,
 * speaker labels and fields, so a change to one has to be carried over to the others. No state is
 * kept between windows.
 */
import { asRecord, parseJson } from '../../../shared/input.ts';
import { closedObject } from '../closedObject.ts';
import { renderDomainTermsLine } from '../domainTerms.ts';
import { readUtterances } from '../modelUtterances.ts';
import type {
  AsrWindowInput,
  AsrWindowResult,
  GeminiGenerate,
  GeminiGenerateRequest,
} from '../types.ts';
import { windowParts } from '../windowParts.ts';

/**
 * Members such as selfName and priorTranscript are left out, so code here can't rely on them.
 */
type PlainWindowInput = Pick<
  AsrWindowInput,
  'audioWavBase64' | 'frameJpegBase64' | 'names' | 'terms' | 'windowStartMs'
>;

/**
 * Goes out with each window as the first text block, and is the only one when there are no names
 * or terms. The right channel is channel 1 of the recording.
 */
const INSTRUCTION =
  "Transcribe this meeting audio window. RIGHT channel = the user's own microphone. Read the " +
  'participant NAME LABELS on the tiles to identify and name each speaker. Transcribe ONLY clearly ' +
  'audible speech — do NOT infer, invent, guess, paraphrase, or complete unclear or partial audio. ' +
  'If this window is silent or unintelligible, return an empty utterance list.';

/**
 * The prompt refers to isSelf by name, so renaming that property in the schema means changing it
 * here as well. The "Other-1" labels also appear in the schema's description of the speaker.
 */
const SYSTEM_PROMPT = `You are a meeting transcription specialist. You will receive stereo meeting audio and optionally a screenshot of the video call gallery.

TRANSCRIBE ONLY WHAT IS ACTUALLY AUDIBLE. This is the overriding rule:
- Write only words that were genuinely spoken. Never infer, invent, fabricate, guess, paraphrase, complete or clean up speech.
- Sparse, brief or partial speech stays sparse. Never expand it into a fluent, plausible sentence or discussion: a coherent invented transcript is worse than a fragmentary true one.
- A silent, inaudible or unintelligible channel or window yields no utterance. Return an empty list, never filler: emitting nothing is the correct answer for silence.

Stereo channel semantics:
- LEFT channel = the room / everyone else (system audio from the meeting)
- RIGHT channel = the user's own microphone
Use the channel attribution to set isSelf=true for utterances from the RIGHT channel (the user speaking) and isSelf=false for all others.

When a screenshot is provided:
- Read the participant name labels on the tiles to identify speakers by name.
- Note which tile is the active or highlighted speaker to attribute the spoken lines.

Names or domain terms given in the user prompt are a spelling reference ONLY, for proper nouns that you actually hear. They are neither a cast list nor a word list:
- Attribute an utterance to a listed name only when that person is clearly the one speaking.
- Never invent dialogue for a name because it was provided.
- Never insert a domain term that you did not hear.

Return a diarised transcript that follows the JSON schema exactly. Label speakers who cannot be identified from the tiles "Other-1", "Other-2" and so on, never with a personal name.`;

/**
 * The model gives times relative to the window; transcribeWindow supplies the window's start when
 * it reads the answer.
 */
export const ASR_TRANSCRIPT_JSON_SCHEMA: GeminiGenerateRequest['jsonSchema'] = {
  name: 'asr_transcript_result',
  schema: closedObject({
    utterances: {
      type: 'array',
      description: 'Diarized transcript utterances in chronological order.',
      items: closedObject({
        speaker: {
          type: 'string',
          description:
            'Speaker name as read from the video tile, or "Other-1"/"Other-2" etc. if unknown (never a personal name).',
        },
        text: { type: 'string', description: 'Verbatim transcribed text for this utterance.' },
        isSelf: {
          type: 'boolean',
          description:
            "true when this utterance came from the RIGHT audio channel (the user's own microphone).",
        },
        offsetMs: {
          type: 'number',
          description:
            'Start time of this utterance relative to the start of this audio window, in milliseconds.',
        },
      }),
    },
  }),
};

export function buildAsrSystemPrompt(): string {
  return SYSTEM_PROMPT;
}

/**
 * A systemPrompt of undefined selects the standard prompt. transcribeWindow relies on this when
 * its caller passes none.
 */
export function buildAsrRequest(
  window: PlainWindowInput,
  systemPrompt = buildAsrSystemPrompt(),
): GeminiGenerateRequest {
  const { names = [], terms } = window;
  // The order is instruction, names, terms, and an absent list of names leaves null in its place.
  // Names are joined exactly as given, whereas terms go through renderDomainTermsLine, which
  // removes duplicates and stops at forty.
  const blocks = [
    INSTRUCTION,
    names.length > 0
      ? `Known attendee names (use as spelling vocabulary): ${names.join(', ')}.`
      : null,
    renderDomainTermsLine(terms),
  ];
  return {
    system: systemPrompt,
    parts: windowParts(window, blocks),
    jsonSchema: ASR_TRANSCRIPT_JSON_SCHEMA,
  };
}

/** Transcribes one window without measuring its audio. Fails only if the model call does. */
export async function transcribeWindow(
  window: PlainWindowInput,
  { generate, systemPrompt }: { generate: GeminiGenerate; systemPrompt?: string },
): Promise<Pick<AsrWindowResult, 'utterances' | 'isUnreadable'>> {
  // An error from generate isn't caught, so the caller has to tell a failed call from an
  // unreadable answer.
  const answer = await generate(buildAsrRequest(window, systemPrompt));
  const { utterances } = asRecord(parseJson(answer ?? ''));
  // Separates an answer without a list from silence. A list with no entries passes this check and
  // gives a result without isUnreadable, while a missing text or a JSON value without utterances
  // is marked.
  if (!Array.isArray(utterances)) return { utterances: [], isUnreadable: true };
  return { utterances: readUtterances(utterances, window.windowStartMs) };
}
