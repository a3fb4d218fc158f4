import type { Line, Notice, Part } from './transcripts.ts';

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
 * incomplete sentence is held back while the rest of it is on its way.
 */
export function turnsOf(parts: readonly ShownPart[], goesOn = false): (Turn | Gap)[] {
  const rows: (Turn | Gap)[] = [];
  let before: Turn | undefined;
  const holdBack = (): Turn | undefined => {
    if (!before || !hasOnlyBegun(before.text)) return undefined;
    rows.pop();
    return before;
  };
  for (const part of parts) {
    if (!('lines' in part)) {
      const held = part.isLate ? undefined : holdBack();
      rows.push({ fromMs: held?.atMs ?? part.startMs, isLate: part.isLate });
      before = undefined;
      continue;
    }
    const source = part.notice && sourceOf(part.notice, part.lines);
    part.lines.forEach((line, index) => {
      const noticed = line === source ? part.notice?.kind : undefined;
      const isSame = before !== undefined && isSameSpeaker(before, line);
      const whole = isSame && index === 0 ? joinTorn(before!.text, line.text) : undefined;
      if (whole !== undefined) rows.pop();
      const turn: Turn =
        whole !== undefined
          ? { ...before!, text: whole, noticed: noticed ?? before!.noticed }
          : {
              speaker: line.speaker,
              mine: line.mine,
              atMs: line.atMs,
              text: line.text,
              withheld: line.withheld,
              isContinued: isSame,
              noticed,
            };
      rows.push(turn);
      before = turn;
    });
    // After a silence, nobody continues a sentence.
    if (part.lines.length === 0) before = undefined;
  }
  const held = goesOn ? holdBack() : undefined;
  if (held) rows.push({ fromMs: held.atMs, isLate: false });
  return rows;
}

function isSameSpeaker(one: Turn, other: Line): boolean {
  return (
    one.mine === other.mine &&
    (one.mine || (one.speaker === other.speaker && one.withheld === other.withheld))
  );
}

export const ENDED = /[.!?…。！？]["'”’»)\]]*$/u;
const SENTENCE_END = /[.!?。！？]["'”’»)\]]*\s/u;
const GOES_ON = /^(?:…|\.{3})?\s*\p{Ll}/u;
const DOTS_AT_END = /\s*(?:…|\.{3})$/;
const DOTS_AT_START = /^(?:…|\.{3})\s*/;

/** If there are whole sentences before the incomplete one, they are worth showing immediately. */
function hasOnlyBegun(text: string): boolean {
  const withoutDots = text.replace(DOTS_AT_END, '');
  return (withoutDots !== text || !ENDED.test(text)) && !SENTENCE_END.test(withoutDots);
}

/** Returns a single sentence again if the end of a part has split it in two. */
function joinTorn(before: string, after: string): string | undefined {
  if (ENDED.test(before) && !GOES_ON.test(after)) return undefined;
  return `${before.replace(DOTS_AT_END, '')} ${after.replace(DOTS_AT_START, '')}`;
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
  return new Set(text.toLowerCase().match(/[\p{L}\p{N}]{4,}/gu));
}
