import type { Line, Notice, Part } from './transcripts.ts';
import { clockTime, el, icon } from './ui.ts';

const COLOURS = 8;

export interface TranscriptView {
  readonly element: HTMLElement;
  /** Holds the place of a part whose text is still to come; the function it gives fills it. */
  expect(startMs: number): (part: Part | undefined) => void;
  clear(): void;
}

/** Shows who said what: the others on the left, each in a colour of their own, the engineer right. */
export function createTranscriptView(): TranscriptView {
  const colours = new Map<string, number>();
  const element = el('div', { className: 'transcript', role: 'log', ariaLabel: 'Transcript' });

  const colourOf = (speaker: string): string => {
    if (!colours.has(speaker)) colours.set(speaker, colours.size % COLOURS);
    return String(colours.get(speaker));
  };

  const turn = (lines: readonly Line[]): HTMLElement => {
    const [first] = lines;
    const bubble = el('div', { className: 'turn' });
    if (!first) return bubble;
    bubble.classList.toggle('mine', first.mine);
    if (!first.mine && first.speaker !== '') bubble.dataset['colour'] = colourOf(first.speaker);
    const name = first.mine ? 'You' : first.speaker || 'Someone';
    const who = el(
      'p',
      { className: 'who' },
      el('strong', {}, name),
      el('time', {}, clockTime(first.atMs)),
    );
    if (first.withheld !== undefined) {
      who.append(
        el(
          'span',
          {
            className: 'mark',
            title: `The transcription said “${first.withheld}”, but the sound contradicts it.`,
          },
          'name withheld',
        ),
      );
    }
    bubble.append(who, ...lines.map((line) => el('p', {}, line.text)));
    return bubble;
  };

  return {
    element,
    expect(startMs) {
      const place = el('div', { className: 'part waiting' });
      place.append(el('span', {}, `Writing down what was said from ${clockTime(startMs)}`));
      const followed = isAtEnd(element);
      element.append(place);
      if (followed) element.scrollTop = element.scrollHeight;
      return (part) => {
        const follow = isAtEnd(element);
        place.classList.remove('waiting');
        place.replaceChildren(
          ...turnsOf(part?.lines ?? []).map(turn),
          ...(part?.notice ? [noticeOf(part.notice)] : []),
        );
        if (follow) element.scrollTop = element.scrollHeight;
      };
    },
    clear: () => {
      colours.clear();
      element.replaceChildren();
    },
  };
}

/** The whole transcript of a meeting that is over. */
export function showParts(view: TranscriptView, parts: readonly Part[]): void {
  view.clear();
  for (const part of parts) view.expect(part.startMs)(part);
}

/** Lines that one person said in a row. */
function turnsOf(lines: readonly Line[]): Line[][] {
  const turns: Line[][] = [];
  for (const line of lines) {
    const last = turns.at(-1);
    const [before] = last ?? [];
    const same =
      before?.mine === line.mine &&
      before.speaker === line.speaker &&
      before.withheld === line.withheld;
    if (last && same) last.push(line);
    else turns.push([line]);
  }
  return turns;
}

function noticeOf(notice: Notice): HTMLElement {
  const asked = notice.kind === 'question';
  return el(
    'p',
    { className: `notice ${notice.kind}` },
    icon(asked ? 'ask' : 'spark'),
    el('span', {}, asked ? 'You were asked: ' : 'Noticed: ', el('strong', {}, notice.text)),
  );
}

function isAtEnd(element: HTMLElement): boolean {
  return element.scrollHeight - element.scrollTop - element.clientHeight < 80;
}
