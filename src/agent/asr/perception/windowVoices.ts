import type { PcmAudio } from '../../../shared/encodeWav.ts';
import { type AudioSpan, utteranceSpans } from '../audio/utteranceSpans.ts';
import { MIN_VOICED_FRAMES, VOICED_FLOOR, wholeTenths } from '../audio/voicedFrames.ts';
import { farChannel, frameCount, frameRms } from '../audio/wav.ts';
import type { AsrUtterance, DecodedWav, VoiceIdentity, VoicePrior } from '../types.ts';
import { MIN_PRIOR_SPAN_SECONDS } from './nameHedge.ts';

export interface WindowVoices {
  /** One per utterance. */
  identities: (VoiceIdentity | null)[];
  /** How many spans the voice prior was asked about. */
  asked: number;
}

/**
 * Identifies who is speaking in each line's stretch of the far end, using the meeting's known voices.
 * Asks about all of them at once, before another window can. Never fails: without an opinion, the labels
 * stay as they are.
 */
export async function identifyWindowVoices(
  wav: DecodedWav | null,
  utterances: readonly AsrUtterance[],
  windowStartMs: number,
  selfChannel: number,
  prior: VoicePrior | null | undefined,
): Promise<WindowVoices> {
  // A single channel mixes the engineer with the far end.
  const canTell = wav !== null && wav.channels > 1;
  if (!prior || !canTell) return { identities: utterances.map(() => null), asked: 0 };
  const channel = farChannel(selfChannel);
  const asked: AudioSpan[] = [];
  const answers = utteranceSpans(wav, utterances, windowStartMs).map(async (line, index) => {
    const span = unheardPart(line, asked);
    if (secondsOf(span) < MIN_PRIOR_SPAN_SECONDS) return null;
    if (!hasVoice(wav, channel, span, utterances[index]?.isZarn)) return null;
    asked.push(span);
    try {
      return await prior.identify(
        extractChannel(wav, channel, span.start, span.end),
        wav.sampleRate,
        {
          startMs: windowStartMs + Math.round(span.start * 1000),
          endMs: windowStartMs + Math.round(span.end * 1000),
        },
      );
    } catch {
      return null;
    }
  });
  return { identities: await Promise.all(answers), asked: asked.length };
}

/**
 * Returns the part of a line's span that no earlier line covers. A model that loops assigns the same
 * seconds to a hundred lines. Listening to them each time would block the program, and they would
 * outweigh every other voice.
 */
function unheardPart({ start, end }: AudioSpan, heard: readonly AudioSpan[]): AudioSpan {
  let from = start;
  for (const other of heard.toSorted((a, b) => a.start - b.start)) {
    const gap = { start: from, end: Math.min(end, other.start) };
    if (secondsOf(gap) >= MIN_PRIOR_SPAN_SECONDS) return gap;
    from = Math.max(from, other.end);
  }
  return { start: from, end };
}

/** Times are whole milliseconds, which seconds can't always represent exactly. */
function secondsOf({ start, end }: AudioSpan): number {
  return Math.round((end - start) * 1000) / 1000;
}

/**
 * While the engineer speaks, the far end says no more than an occasional "yes". Such a span would
 * become a voice that belongs to nobody, so a voice counts only if it can be heard for half of the
 * span.
 */
function hasVoice(
  wav: DecodedWav,
  channel: number,
  { start, end }: AudioSpan,
  isEngineers = false,
): boolean {
  const toFrame = (seconds: number): number => Math.floor(seconds * wav.sampleRate);
  const tenths = wholeTenths(wav, toFrame(start), toFrame(end));
  const voiced = tenths.filter(([from, to]) => frameRms(wav, channel, from, to) >= VOICED_FLOOR);
  return voiced.length >= Math.max(MIN_VOICED_FRAMES, isEngineers ? tenths.length / 2 : 0);
}

/** Returns one channel of a span, as numbers from -1 to 1. */
export function extractChannel(
  wav: PcmAudio,
  channel: number,
  startSeconds: number,
  endSeconds: number,
): Float32Array {
  const first = Math.max(0, Math.floor(startSeconds * wav.sampleRate));
  const last = Math.min(frameCount(wav), Math.floor(endSeconds * wav.sampleRate));
  const cut = new Float32Array(Math.max(0, last - first));
  for (let frame = 0; frame < cut.length; frame += 1) {
    cut[frame] = (wav.samples[(first + frame) * wav.channels + channel] ?? 0) / 32_768;
  }
  return cut;
}
