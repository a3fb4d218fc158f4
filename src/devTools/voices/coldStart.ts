import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { extractChannel } from '../../agent/asr/perception/windowVoices.ts';
import { createMeetingVoices, type VoiceCluster } from '../../agent/speaker/meetingVoices.ts';
import type { SpeakerEmbedder } from '../../agent/speaker/speakerEmbedder.ts';
import { ENROLMENT_MIN_SECONDS } from '../../agent/speaker/voiceprintEnrolment.ts';
import { corpusPaths } from '../../data/recording/corpusBundle.ts';
import type { PcmAudio } from '../../shared/encodeWav.ts';
import { decodeWav } from '../recordings/corpusWav.ts';
import { clipName, cutChannel, monoWav } from './clips.ts';
import { farEndTurns } from './farEndTurns.ts';
import { mapInPieces } from './mapInPieces.ts';

const FAR = 0;
/** Enough to recognise somebody. */
const TURNS_IN_CLIP = 3;
const PAUSE_S = 0.25;

interface HeardMeeting {
  readonly audio: PcmAudio;
  readonly turns: number;
  /** The voices of those who spoke long enough to be recognised again. */
  readonly voices: readonly VoiceCluster[];
}

/**
 * Returns the others' voices in a meeting about which nothing is known, or a string that says why there
 * are none.
 */
export async function hearMeeting(
  meeting: string,
  root: string,
  embedder: SpeakerEmbedder,
): Promise<HeardMeeting | string> {
  const bytes = await readFile(corpusPaths(meeting, root).audioWav);
  let audio: PcmAudio;
  try {
    audio = decodeWav(bytes);
  } catch {
    return 'bad wav';
  }
  if (audio.channels < 2) return 'mono — far end cannot be isolated';
  const turns = farEndTurns(audio);
  if (turns.length === 0) return 'no far-end speech found';
  const voices = createMeetingVoices();
  await mapInPieces(turns, `turns of ${meeting}`, ({ start, end }) => {
    const vec = embedder.embed(extractChannel(audio, FAR, start, end), audio.sampleRate);
    const times = { startMs: Math.round(start * 1000), endMs: Math.round(end * 1000) };
    return vec ? [voices.add({ vec, seconds: end - start, ...times })] : [];
  });
  return { audio, turns: turns.length, voices: voices.enrollable(ENROLMENT_MIN_SECONDS) };
}

/** Writes the voice's longest turns to a clip, each followed by a pause. Returns the clip's name. */
export async function writeVoiceClip(
  out: string,
  index: number,
  audio: PcmAudio,
  { samples }: VoiceCluster,
): Promise<string> {
  const { sampleRate } = audio;
  const pause = Array.from({ length: Math.floor(PAUSE_S * sampleRate) }, () => 0);
  const pieces = samples
    .toSorted((one, other) => other.seconds - one.seconds)
    .slice(0, TURNS_IN_CLIP)
    .toSorted((one, other) => one.startMs - other.startMs)
    .flatMap(({ startMs, endMs }) => [
      ...cutChannel(audio, FAR, startMs / 1000, endMs / 1000),
      ...pause,
    ]);
  const name = clipName('voice', index, 3);
  await writeFile(join(out, name), monoWav(Int16Array.from(pieces), sampleRate));
  return name;
}
