import { decodeWav, readWav, wavSeconds } from '../../src/agent/asr/audio/wav.ts';
import type { ModelAsk, PreparedAnswer } from '../models/answers.ts';
import { findInRecording } from './findInRecording.ts';
import { QUESTION, QUESTION_LINE, SCRIPT, type ScriptLine, TOPIC_LINE } from './script.ts';
import { ASKED, NOTHING_DETECTED, TOPIC } from './verdicts.ts';

/** A line of the script as far as it was heard. */
interface HeardLine {
  readonly line: ScriptLine;
  readonly text: string;
  readonly offsetMs: number;
  readonly endMs: number;
}

/** Each field that the program asks a model for when it sends a meeting's sound. */
const FIELDS: Readonly<Record<string, (heard: readonly HeardLine[], ask: ModelAsk) => unknown>> = {
  utterances: (heard, ask) =>
    heard.map(({ line, text, offsetMs }) => {
      return { speaker: nameOf(line, ask), text, isSelf: line.channel === 1, offsetMs };
    }),
  segments(heard) {
    // Such a model tells voices apart, but knows nobody's name.
    const voices = [...new Set(heard.map(({ line }) => line.speaker))];
    return heard.map(({ line, text, offsetMs, endMs }) => {
      const speaker = 'ABC'.charAt(voices.indexOf(line.speaker));
      return { start: offsetMs / 1000, end: endMs / 1000, speaker, text };
    });
  },
  tileNames: (heard, ask) =>
    ask.hasPicture && heard.length > 0 ? [...new Set(SCRIPT.map((line) => nameOf(line, ask)))] : [],
  detect: (heard) => {
    if (isHeardOut(QUESTION_LINE, heard)) return ASKED;
    return isHeardOut(TOPIC_LINE, heard) ? TOPIC : NOTHING_DETECTED;
  },
  calledOut: (heard) => isHeardOut(QUESTION_LINE, heard),
  question: (heard) => (isHeardOut(QUESTION_LINE, heard) ? QUESTION : ''),
};

/**
 * What a model would make of any window of the sample meeting. Other speech isn't understood: its
 * windows come back empty.
 */
export function sampleMeetingAnswers(wav: Buffer): PreparedAnswer {
  const recording = readWav(wav);
  if (!recording) throw new Error('The sample meeting is no WAV file.');
  const hear = (audio: string): HeardLine[] => {
    const window = decodeWav(audio);
    const start = window ? findInRecording(recording, window) : undefined;
    return window && start !== undefined ? linesBetween(start, start + wavSeconds(window)) : [];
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

/** A word belongs to the window that holds its middle: each is heard exactly once. */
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

/** Whoever signed in has the microphone: the program tells their name. */
function nameOf({ speaker, channel }: ScriptLine, { userTexts }: ModelAsk): string {
  if (channel === 0) return speaker;
  const told = /The engineer this copilot serves is "([^"]+)"/.exec(userTexts.join('\n'));
  return told?.[1] ?? speaker;
}
