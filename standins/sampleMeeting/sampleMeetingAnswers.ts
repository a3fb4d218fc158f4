import { decodeWav, readWav, wavSeconds } from '../../src/agent/asr/audio/wav.ts';
import type { PcmAudio } from '../../src/shared/encodeWav.ts';
import type { ModelAsk, PreparedAnswer } from '../models/answers.ts';
import { MIRA, TOMAS } from '../services/people.ts';
import { findInRecording } from './findInRecording.ts';
import {
  peopleWith,
  QUESTION,
  QUESTION_LINE,
  SCRIPT,
  type ScriptLine,
  speakerOf,
  TOPIC_LINE,
} from './script.ts';
import { ASKED, NOTHING_DETECTED, OVERHEARD, TOPIC } from './verdicts.ts';

/** The part of a line in the script that was heard. */
interface HeardLine {
  readonly line: ScriptLine;
  readonly text: string;
  readonly offsetMs: number;
  readonly endMs: number;
}

/** Each field that the program requests from a model when it sends a meeting's audio. */
const FIELDS: Readonly<Record<string, (heard: readonly HeardLine[], ask: ModelAsk) => unknown>> = {
  utterances: (heard, ask) =>
    heard.map(({ line, text, offsetMs }) => {
      const speaker = speakerOf(line, engineerIn(ask));
      return { speaker, text, isSelf: line.channel === 1 && !isListening(ask), offsetMs };
    }),
  segments(heard) {
    // Such a model separates voices, but knows nobody's name.
    const voices = [...new Set(heard.map(({ line }) => line.speaker))];
    return heard.map(({ line, text, offsetMs, endMs }) => {
      const speaker = 'ABC'.charAt(voices.indexOf(line.speaker));
      return { start: offsetMs / 1000, end: endMs / 1000, speaker, text };
    });
  },
  tileNames: (heard, ask) => (ask.hasImage && heard.length > 0 ? peopleWith(engineerIn(ask)) : []),
  detect: (heard, ask) => {
    if (isHeardOut(QUESTION_LINE, heard)) return isListening(ask) ? OVERHEARD : ASKED;
    return isHeardOut(TOPIC_LINE, heard) ? TOPIC : NOTHING_DETECTED;
  },
  calledOut: (heard, ask) => isHeardOut(QUESTION_LINE, heard) && !isListening(ask),
  question: (heard, ask) => (isHeardOut(QUESTION_LINE, heard) && !isListening(ask) ? QUESTION : ''),
};

/**
 * What a model would make of any window of the sample meeting. It doesn't understand other speech, and
 * returns nothing for it.
 */
export function sampleMeetingAnswers(wav: Buffer): PreparedAnswer {
  const recording = readWav(wav);
  if (!recording) throw new Error('The sample meeting is no WAV file.');
  const overheard = inOneChannel(recording);
  const hear = (audio: string): HeardLine[] => {
    const window = decodeWav(audio);
    if (!window) return [];
    const start = findInRecording(recording, window) ?? findInRecording(overheard, window);
    return start === undefined ? [] : linesBetween(start, start + wavSeconds(window));
  };
  return (ask) => {
    const [audio] = ask.audio;
    const asked = Object.keys(ask.schema?.['properties'] ?? {});
    const isKnown = asked.length > 0 && asked.every((field) => field in FIELDS);
    if (audio === undefined || !isKnown) return undefined;
    const heard = hear(audio);
    const answer = asked.map((field) => [field, FIELDS[field]?.(heard, ask)]);
    return { text: JSON.stringify(Object.fromEntries(answer)) };
  };
}

/** A word belongs to the window that contains its middle, so each is heard exactly once. */
function linesBetween(start: number, end: number): HeardLine[] {
  return SCRIPT.flatMap((line) => {
    const { from, to, text } = line;
    let chars = 0;
    const words = text.split(' ').filter((word) => {
      const middle = from + ((to - from) * (chars + word.length / 2)) / text.length;
      chars += word.length + 1;
      return start <= middle && middle < end;
    });
    const offsetMs = Math.round(Math.max(0, from - start) * 1000);
    const endMs = Math.round((Math.min(to, end) - start) * 1000);
    return words.length > 0 ? [{ line, text: words.join(' '), offsetMs, endMs }] : [];
  });
}

function isHeardOut(line: ScriptLine, heard: readonly HeardLine[]): boolean {
  return heard.some((part) => part.line === line && line.text.endsWith(part.text));
}

/** The signed-in user has the microphone, and the program sends their name. */
function engineerIn({ userTexts }: ModelAsk): string {
  const match = /The engineer this copilot serves is "([^"]+)"/.exec(userTexts.join('\n'));
  return match?.[1] ?? MIRA.name;
}

/** Tomas is in the meeting, but nobody asks him anything. */
function isListening({ userTexts }: ModelAsk): boolean {
  return userTexts.some((text) => text.includes(TOMAS.name));
}

/** What somebody who doesn't speak hears: everybody at the far end. */
function inOneChannel({ samples, channels, sampleRate }: PcmAudio): PcmAudio {
  const mixed = samples.map((sample, index) =>
    index % channels === 0 ? sample + (samples[index + 1] ?? 0) : 0,
  );
  return { samples: mixed, channels, sampleRate };
}
