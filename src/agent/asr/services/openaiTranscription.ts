import type OpenAI from 'openai';

import { createOpenAIClient } from '../../../core/providers/openai/client.ts';
import { normaliseOpenAIError } from '../../../core/providers/openai/errors.ts';
import { maskedError } from '../../../shared/failureText.ts';
import { asRecord, textField } from '../../../shared/input.ts';
import { readWav, segmentIsSelf, wavSeconds } from '../audio/wav.ts';
import type { AsrUtterance, AsrWindowInput, DecodedWav } from '../types.ts';

/** Takes a window's audio and returns the vendor's answer, with its usage record if there is one. */
export type TranscribePort = (
  wav: Buffer<ArrayBuffer>,
) => Promise<{ response: unknown; usage?: unknown }>;

/** A stretch spoken by one voice, in seconds from the start of the window. */
interface DiarizedSegment {
  /** The vendor's anonymous label, or an empty string. */
  speaker: string;
  text: string;
  start: number;
  end: number;
}

const CALL_TIMEOUT_MS = 60_000;

export function createOpenAITranscribe(
  apiKey: string,
  model: string,
  createClient: typeof createOpenAIClient = createOpenAIClient,
  buildFile: (wav: Buffer<ArrayBuffer>) => File = (wav) => new File([wav], 'window.wav'),
): TranscribePort {
  let client: Promise<OpenAI> | undefined;
  return async (wav) => {
    try {
      client ??= createClient({ apiKey, timeoutMs: CALL_TIMEOUT_MS, fetch });
      const request = { file: buildFile(wav), model };
      const { audio } = await client;
      const response: unknown = await audio.transcriptions.create(
        model.includes('diarize')
          ? { ...request, response_format: 'diarized_json', chunking_strategy: 'auto' }
          : { ...request, response_format: 'json' },
      );
      const { usage } = asRecord(response);
      return usage ? { response, usage } : { response };
    } catch (failure) {
      throw maskedError(normaliseOpenAIError(failure), [apiKey]);
    }
  };
}

/**
 * The vendor separates voices but doesn't know whose they are, so the engineer's lines are found by
 * measuring the channels.
 */
export async function transcribeOpenAIWindow(
  { audioWavBase64, windowStartMs }: Pick<AsrWindowInput, 'audioWavBase64' | 'windowStartMs'>,
  options: { transcribe: TranscribePort; selfChannel: number; margin: number },
): Promise<{ utterances: AsrUtterance[]; durationSec: number; usage?: unknown }> {
  const bytes = Buffer.from(audioWavBase64, 'base64');
  if (bytes.length === 0) return { utterances: [], durationSec: 0 };
  const wav = readWav(bytes);
  const { response, usage } = await options.transcribe(bytes);
  if (!isTranscript(response)) throw new Error('the answer contains no transcript');
  const segments = parseDiarizedSegments(response);
  const { selfChannel, margin } = options;
  return {
    utterances: segmentsToUtterances(segments, windowStartMs, wav, selfChannel, margin),
    durationSec: wav ? wavSeconds(wav) : 0,
    ...(usage ? { usage } : {}),
  };
}

/**
 * Even silence has a transcript, if an empty one. Accepting any other answer would lose what was said.
 */
function isTranscript(response: unknown): boolean {
  return Array.isArray(asRecord(response)['segments']) || textField(response, 'text') !== undefined;
}

export function parseDiarizedSegments(response: unknown): DiarizedSegment[] {
  const { segments } = asRecord(response);
  // A model that doesn't separate voices returns one text for the whole window.
  const spoken: unknown[] = Array.isArray(segments)
    ? segments
    : [{ text: textField(response, 'text') }];
  return spoken
    .map((segment) => {
      const { start, end } = asRecord(segment);
      return {
        speaker: textField(segment, 'speaker')?.trim() ?? '',
        text: textField(segment, 'text')?.trim() ?? '',
        start: typeof start === 'number' ? start : 0,
        end: typeof end === 'number' ? end : 0,
      };
    })
    .filter(({ text }) => text !== '');
}

export function segmentsToUtterances(
  segments: readonly DiarizedSegment[],
  windowStartMs: number,
  wav: DecodedWav | null,
  selfChannel: number,
  margin: number,
): AsrUtterance[] {
  return segments.map(({ speaker, text, start, end }) => ({
    speaker: speaker || 'Speaker',
    text,
    isZarn: segmentIsSelf(wav, selfChannel, start, end, margin),
    tsMs: windowStartMs + Math.round(start * 1000),
  }));
}
