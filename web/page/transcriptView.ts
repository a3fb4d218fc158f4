import { el } from '../../src/ui/elements.ts';
import { createRows } from './rows.ts';
import { duration } from './times.ts';
import type { Meeting, Part } from './transcripts.ts';
import { type Gap, type ShownPart, type Turn, turnsOf } from './transcriptTurns.ts';

interface TranscriptView {
  readonly element: HTMLElement;
  /** Starts again with this meeting. If it is still going on, more will follow. */
  open(meeting: Pick<Meeting, 'startedAt' | 'parts'>, goesOn?: boolean): void;
  /** The meeting that was going on is over. */
  end(): void;
  /** Reserves the place of a part whose text is still to come. */
  expect(startMs: number): void;
  /**
   * Fills the place of the part that starts at this time, or leaves it empty if there is no text yet.
   */
  show(startMs: number, part: Part | undefined): void;
  /** Closes the places that were left empty. */
  leaveOut(): void;
}

/** Shows who said what, and when in the meeting. */
export function createTranscriptView(): TranscriptView {
  const element = el('div', { className: 'turns' });
  let startedAt = 0;
  let parts: ShownPart[] = [];
  let isGoingOn = false;

  const sinceStart = (ms: number): string => duration(ms - startedAt);
  const showRows = createRows<Turn | Gap>(element, (row) =>
    'fromMs' in row ? drawGap(row, sinceStart) : drawTurn(row, sinceStart),
  );
  const draw = (): void => showRows(turnsOf(parts, isGoingOn));
  const put = (part: ShownPart): void => {
    const others = parts.filter(({ startMs }) => startMs !== part.startMs);
    const at = others.findLastIndex(({ startMs }) => startMs < part.startMs) + 1;
    parts = others.toSpliced(at, 0, part);
    draw();
  };

  return {
    element,
    open(meeting, goesOn = false) {
      // The same words at another time in the meeting are another row.
      showRows([]);
      startedAt = meeting.startedAt;
      parts = [...meeting.parts];
      isGoingOn = goesOn;
      draw();
    },
    end() {
      isGoingOn = false;
      draw();
    },
    expect: (startMs) => put({ startMs, isLate: false }),
    show: (startMs, part) => put(part ?? { startMs, isLate: true }),
    leaveOut() {
      parts = parts.filter((part) => 'lines' in part || !part.isLate);
      draw();
    },
  };
}

function drawTurn(turn: Turn, sinceStart: (ms: number) => string): HTMLElement {
  const { speaker, mine, atMs, text, withheld, isContinued, noticed } = turn;
  const classes = [
    'turn',
    mine && 'mine',
    isContinued && 'continued',
    noticed && 'source',
    noticed === 'question' && 'asked',
  ];
  return el(
    'div',
    { className: classes.filter(Boolean).join(' ') },
    !isContinued &&
      el(
        'p',
        { className: 'who' },
        el('strong', {}, mine ? 'You' : speaker || 'Someone'),
        el('span', { className: 'time' }, sinceStart(atMs)),
        withheld !== undefined &&
          el(
            'span',
            {
              className: 'quiet',
              title: `The transcription said “${withheld}”, but the voice doesn’t match.`,
            },
            'name withheld',
          ),
      ),
    el('p', {}, text),
  );
}

function drawGap({ fromMs, isLate }: Gap, sinceStart: (ms: number) => string): HTMLElement {
  const from = sinceStart(fromMs);
  return el(
    'p',
    { className: isLate ? 'waiting' : 'waiting busy' },
    isLate
      ? `What was said from ${from} is waiting for another try`
      : `Writing down what was said from ${from}`,
  );
}
