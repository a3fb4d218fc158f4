/*
 * Turns a meeting's parts into a list of cards, one for each part that carries a notice. Each
 * `show` derives the findings afresh from the whole meeting and hands them to the row helper, so
 * nothing about the meeting is kept here.
 */
import { createRows } from '../rows.ts';
import { duration } from '../times.ts';
import type { Meeting, Notice } from '../transcripts.ts';
import { sourceOf } from '../transcriptTurns.ts';
import { el } from '../ui.ts';

interface Finding extends Notice {
  readonly time: string;
  readonly speaker: string;
  readonly quote: string;
}

export interface Findings {
  readonly element: HTMLElement;
  show(meeting: Meeting): void;
}

/** What Kelvo noticed in the meeting, in the order in which it came up. */
export function createFindings(): Findings {
  const element = el('div');
  const showRows = createRows<Finding>(element, draw);
  return {
    element,
    show: (meeting) => showRows(findingsOf(meeting)),
  };
}

/**
 * Parts without a notice yield an empty array, which `flatMap` drops. The order of the parts is
 * kept.
 */
function findingsOf({ startedAt, parts }: Meeting): Finding[] {
  return parts.flatMap(({ startMs, lines, notice }) => {
    if (!notice) return [];
    const source = sourceOf(notice, lines);
    // Both times are on the same clock, so the difference is the time into the meeting: a start at
    // 1,000,000 and a line at 1,065,000 give 65,000 ms. Without a source line, the part's start
    // stands in.
    const time = duration((source?.atMs ?? startMs) - startedAt);
    return [{ ...notice, time, speaker: source?.speaker ?? '', quote: source?.text ?? '' }];
  });
}

/**
 * An empty speaker leaves out the colon as well, and an empty quote leaves out the whole block.
 */
function draw({ kind, text, time, speaker, quote }: Finding): HTMLElement {
  const asked = kind === 'question';
  return el(
    'article',
    { className: 'finding' },
    el(
      'p',
      { className: asked ? 'kind asked' : 'kind' },
      asked ? 'You were asked' : 'Noticed',
      el('span', { className: 'time' }, time),
    ),
    el('h2', {}, text),
    quote !== '' && el('blockquote', {}, speaker && `${speaker}: `, `“${quote}”`),
  );
}
