import { isPlaceholderName } from '../../src/data/memory/speakerLabels.ts';
import type { Line, Notice, Part } from './transcripts.ts';
import { UNSPACED } from './words.ts';

/** What one person said without interruption. */
export interface Turn {
  /** Empty if the speaker is unknown. */
  readonly speaker: string;
  readonly mine: boolean;
  readonly atMs: number;
  readonly text: string;
  readonly withheld: string | undefined;
  /** The same person continues, and the name is shown above. */
  readonly isContinued: boolean;
  /** What Kelvo noticed in these words. */
  readonly noticed: Notice['kind'] | undefined;
}

/** A stretch of audio that has no text yet. */
export interface Gap {
  readonly fromMs: number;
  /** It got no answer, and waits for another attempt. */
  readonly isLate: boolean;
}

export type ShownPart = Part | { readonly startMs: number; readonly isLate: boolean };

/**
 * Returns what a transcript shows of its parts, hiding where one ends and the next starts. An
 * incomplete sentence is held back while the rest of it is on its way, but only until the next part
 * has arrived: some scripts don't mark where a sentence ends.
 */
export function turnsOf(parts: readonly ShownPart[], goesOn = false): (Turn | Gap)[] {
  const rows: (Turn | Gap)[] = [];
  /** The latest turn, if its speaker is known and may go on in the next part. */
  let open: Turn | undefined;
  let isFromOnePart = true;
  const holdBack = (): Turn | undefined => {
    if (!open || !isFromOnePart || !hasOnlyBegun(open.text)) return undefined;
    rows.pop();
    return open;
  };
  for (const part of parts) {
    if (!('lines' in part)) {
      const held = part.isLate ? undefined : holdBack();
      rows.push({ fromMs: held?.atMs ?? part.startMs, isLate: part.isLate });
      open = undefined;
      continue;
    }
    const source = part.notice && sourceOf(part.notice, part.lines);
    const before = open;
    // After a silence, nobody continues a sentence.
    open = undefined;
    part.lines.forEach((line, index) => {
      const noticed = line === source ? part.notice?.kind : undefined;
      const previous = index === 0 ? before : part.lines[index - 1];
      const isSame = previous !== undefined && isSameSpeaker(previous, line);
      const whole = isSame && index === 0 ? joinTorn(before!.text, line.text) : undefined;
      if (whole !== undefined) rows.pop();
      const isKnown = line.mine || !isPlaceholderName(line.speaker);
      const turn: Turn =
        whole !== undefined
          ? { ...before!, text: whole, noticed: noticed ?? before!.noticed }
          : {
              speaker: isKnown ? line.speaker : '',
              mine: line.mine,
              atMs: line.atMs,
              text: line.text,
              withheld: line.withheld,
              isContinued: isSame,
              noticed,
            };
      rows.push(turn);
      open = isKnown ? turn : undefined;
      isFromOnePart = whole === undefined;
    });
  }
  const held = goesOn ? holdBack() : undefined;
  if (held) rows.push({ fromMs: held.atMs, isLate: false });
  return rows;
}

function isSameSpeaker(one: Line | Turn, other: Line): boolean {
  return (
    one.mine === other.mine &&
    (one.mine || (one.speaker === other.speaker && one.withheld === other.withheld))
  );
}

const CLOSED = String.raw`[\s"'“\p{Pe}\p{Pf}]*`;
export const ENDED = new RegExp(String.raw`[\p{Sentence_Terminal}…]${CLOSED}$`, 'u');
/** Only the signs of the Latin script also occur within a word, as in "3.5", and need a space. */
const SENTENCE_END = new RegExp(String.raw`[.!?]${CLOSED}\s|[^\P{Sentence_Terminal}.!?]`, 'u');
const GOES_ON = /^(?:…|\.{3})?\s*\p{Ll}/u;
const DOTS_AT_END = /\s*(?:…|\.{3})+$/;
const DOTS_AT_START = /^(?:…|\.{3})+\s*/;
/** Two letters of scripts that have no space between words. */
const TWO_UNSPACED = new RegExp(`^[${UNSPACED}]{2}$`, 'u');

/** If there are whole sentences before the incomplete one, they are worth showing immediately. */
function hasOnlyBegun(text: string): boolean {
  const withoutDots = text.replace(DOTS_AT_END, '');
  return (withoutDots !== text || !ENDED.test(text)) && !SENTENCE_END.test(withoutDots);
}

/** Returns a single sentence again if the end of a part has split it in two. */
function joinTorn(before: string, after: string): string | undefined {
  if (ENDED.test(before) && !GOES_ON.test(after)) return undefined;
  const [start, end] = [before.replace(DOTS_AT_END, ''), after.replace(DOTS_AT_START, '')];
  const space = TWO_UNSPACED.test(`${start.at(-1)}${end.at(0)}`) ? '' : ' ';
  return `${start}${space}${end}`;
}

/** Returns the line that a notice is about: the one that has most words in common with it. */
export function sourceOf(notice: Notice, lines: readonly Line[]): Line | undefined {
  const noticeWords = wordsOf(notice.said ?? notice.text);
  let best: Line | undefined;
  let most = 0;
  for (const line of lines) {
    // Nobody asks themselves a question.
    if (notice.kind === 'question' && line.mine) continue;
    const shared = [...wordsOf(line.text)].filter((word) => noticeWords.has(word)).length;
    if (shared >= most) [best, most] = [line, shared];
  }
  return best;
}

/** Short words say little about the subject of a sentence. */
function wordsOf(text: string): Set<string> {
  return new Set(text.toLowerCase().match(/[\p{L}\p{M}\p{N}]{4,}/gu));
}
