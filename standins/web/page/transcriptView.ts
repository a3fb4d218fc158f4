import type { Line, Notice, Part } from './transcripts.ts';
import { clockTime, el, icon } from './ui.ts';

const COLOURS = 8;

export interface TranscriptView {
  readonly element: HTMLElement;
  /** Holds the place of a part whose text is still to come. */
  expect(startMs: number): void;
  /** Fills the place of the part that starts then; with nothing as long as there is no text. */
  show(startMs: number, part: Part | undefined): void;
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

  const turnOf = ({ speaker, text, mine, atMs, withheld }: Line): HTMLElement => {
    const name = mine ? 'You' : speaker || 'Someone';
    const who = el(
      'p',
      { className: 'who' },
      el('strong', {}, name),
      el('time', {}, clockTime(atMs)),
      withheld !== undefined &&
        el(
          'span',
          {
            className: 'mark',
            title: `The transcription said “${withheld}”, but the sound contradicts it.`,
          },
          'name withheld',
        ),
    );
    const turn = el('div', { className: 'turn' }, who, el('p', {}, text));
    turn.classList.toggle('mine', mine);
    turn.dataset['who'] = `${name} ${withheld ?? ''}`;
    if (!mine && speaker !== '') turn.dataset['colour'] = colourOf(speaker);
    return turn;
  };

  /** Names a speaker once for all that follows without a break, over the ends of parts too. */
  const joinTurns = (): void => {
    let before: string | undefined;
    for (const each of element.querySelectorAll<HTMLElement>('.turn, .notice')) {
      const { who } = each.dataset;
      each.classList.toggle('continued', who !== undefined && who === before);
      before = who;
    }
  };

  /** The part's place between its neighbours. */
  const placeOf = (startMs: number): HTMLElement => {
    const places = [...element.querySelectorAll<HTMLElement>('.part')];
    const startOf = (place: HTMLElement): number => Number(place.dataset['start']);
    const known = places.find((place) => startOf(place) === startMs);
    if (known) return known;
    const place = el('div', { className: 'part' });
    place.dataset['start'] = String(startMs);
    element.insertBefore(place, places.find((other) => startOf(other) > startMs) ?? null);
    return place;
  };

  /** Whoever reads the end goes on reading the end. */
  const follow = (change: () => void): void => {
    const isAtEnd = element.scrollHeight - element.scrollTop - element.clientHeight < 80;
    change();
    if (isAtEnd) element.scrollTop = element.scrollHeight;
  };

  return {
    element,
    expect: (startMs) =>
      follow(() => {
        const place = placeOf(startMs);
        place.classList.add('waiting');
        place.append(el('span', {}, `Writing down what was said from ${clockTime(startMs)}`));
      }),
    show: (startMs, part) =>
      follow(() => {
        const place = placeOf(startMs);
        place.classList.remove('waiting');
        place.replaceChildren(
          ...(part?.lines ?? []).map(turnOf),
          ...(part?.notice ? [noticeOf(part.notice)] : []),
        );
        joinTurns();
      }),
    clear: () => {
      colours.clear();
      element.replaceChildren();
    },
  };
}

/** The whole transcript of a meeting that is over. */
export function showParts(view: TranscriptView, parts: readonly Part[]): void {
  view.clear();
  for (const part of parts) view.show(part.startMs, part);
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
