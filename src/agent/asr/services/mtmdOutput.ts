import type { AsrUtterance } from '../types.ts';

const NEUTRAL_SPEAKER = 'Unknown';

/** A time as the model writes it, for example 2m3s400ms. */
const CLOCK = String.raw`(\d+)m(\d+)s(\d+)ms`;

const TIMESTAMPED_TURN = new RegExp(
  String.raw`\[\s*${CLOCK}\s*-\s*${CLOCK}\s*\](.*?)(?=\[\s*${CLOCK}|$)`,
  'gs',
);

/** Where a transcript starts after thinking that has no end marker. */
const TRANSCRIPT_START = new RegExp(String.raw`\[\s*${CLOCK}|\bSpeaker\s+\d|\s-\s+[A-Z]`);

const THOUGHT_END = '<channel|>';

/**
 * Returns the lines of a free-text transcript. The model answers with timestamped turns, with a speaker
 * before each line or with plain text, and sometimes thinks aloud first.
 */
export function parseMtmdOutput(
  raw: string,
  windowStartMs: number,
  names: readonly string[] = [],
): AsrUtterance[] {
  const text = stripThought(raw).trim();
  if (text === '') return [];
  const timed = parseTimestamped(text, windowStartMs);
  if (timed.length > 0) return timed;
  const labelled = parseSpeakerLines(text, windowStartMs, names);
  if (labelled.length > 0) return labelled;
  return [makeUtterance(NEUTRAL_SPEAKER, text, windowStartMs)];
}

function stripThought(text: string): string {
  const end = text.indexOf(THOUGHT_END);
  if (end >= 0) return text.slice(end + THOUGHT_END.length);
  if (!/^\s*(?:<\|channel>|thought\b)/i.test(text)) return text;
  const start = text.search(TRANSCRIPT_START);
  return start < 0 ? '' : text.slice(start);
}

function parseTimestamped(text: string, windowStartMs: number): AsrUtterance[] {
  return [...text.matchAll(TIMESTAMPED_TURN)]
    .map(([, minutes, seconds, ms, , , , speech = '']) => {
      const offset = Number(minutes) * 60_000 + Number(seconds) * 1000 + Number(ms);
      return makeUtterance(NEUTRAL_SPEAKER, speech.trim(), windowStartMs + offset);
    })
    .filter((utterance) => utterance.text !== '');
}

/** Several turns on one line, as in a list that has lost its line breaks. */
const INLINE_BULLET = /\s-\s+(?=(?:Speaker\s+\d+|[A-Z][a-z]+)[^:]{0,200}:)/g;

/** A label, optionally a note in parentheses, a colon, and what was said. */
const SPEAKER_LINE = /^([^:(]+)(?:\([^)]*\)\s*)?:(.+)$/s;

function parseSpeakerLines(
  text: string,
  windowStartMs: number,
  names: readonly string[],
): AsrUtterance[] {
  return text
    .replace(INLINE_BULLET, '\n')
    .split(/[\r\n]+/)
    .flatMap((line) => {
      const [, label = '', quoted = ''] =
        SPEAKER_LINE.exec(line.trim().replace(/^[-*\s]+/, '')) ?? [];
      const speech = quoted.trim().replace(/^["']/, '').replace(/["']$/, '').trim();
      return speech === ''
        ? []
        : [makeUtterance(rosterName(label.trim(), names), speech, windowStartMs)];
    });
}

/** Returns the first name that contains the label or is contained in it; otherwise the label. */
function rosterName(label: string, names: readonly string[]): string {
  const isPart = (part: string, whole: string): boolean => part !== ' ' && whole.includes(part);
  const asked = wholeWords(label);
  const known = names.find((name) => {
    const words = wholeWords(name);
    return isPart(words, asked) || isPart(asked, words);
  });
  return known ?? label;
}

/** Puts single spaces around the words, so that no name is found inside another one's word. */
function wholeWords(name: string): string {
  const words = name.toLowerCase().match(/[\p{L}\p{M}\p{N}]+/gu) ?? [];
  return [' ', ...words.map((word) => `${word} `)].join('');
}

function makeUtterance(speaker: string, text: string, tsMs: number): AsrUtterance {
  return { speaker, text, isZarn: false, tsMs };
}
