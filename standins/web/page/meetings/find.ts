import type { Session } from '../session.ts';
import { duration } from '../times.ts';
import type { Transcripts } from '../transcripts.ts';
import { turnsOf } from '../transcriptTurns.ts';
import { el, fill, note } from '../ui.ts';
import { lookFor, vocabulary, type SearchWords } from '../words.ts';
import type { Entry } from './entries.ts';
import { createWriteUps } from './writeUps.ts';

/** A search only starts once the user has stopped typing. */
const TYPING_MS = 250;

export interface Find {
  /** The text field. */
  readonly element: HTMLInputElement;
  readonly searchWords: SearchWords;
  /**
   * Loads what a search needs, and returns the ids of the meetings whose transcript contains all the
   * words.
   */
  prepare(entries: readonly Entry[]): Promise<ReadonlySet<string>>;
  /** Returns the meetings whose transcript or write-up contains all the words. */
  among(entries: readonly Entry[]): Promise<readonly Entry[]>;
  /** Returns whether all the words are in the transcript. */
  isSaid(entry: Entry): boolean;
  /** Shows the words that were found once the line scrolls into view. */
  showWords(entry: Entry, line: HTMLElement): void;
}

export function createFind(
  session: Session,
  transcripts: Transcripts,
  onFound: () => Promise<void>,
): Find {
  const element = el('input', {
    className: 'field find',
    type: 'search',
    placeholder: 'Search your meetings',
    ariaLabel: 'Search your meetings',
  });
  const writeUps = createWriteUps(session);
  let searchWords = lookFor('');
  let matchingIds: ReadonlySet<string> = new Set();

  let latest = 0;
  element.addEventListener('input', () => {
    latest += 1;
    const request = latest;
    setTimeout(() => {
      if (request !== latest) return;
      searchWords = lookFor(element.value);
      onFound().catch(note);
    }, TYPING_MS);
  });

  /** Of a year of meetings, only the visible ones are read. */
  const shown = new WeakMap<Element, () => Promise<void>>();
  const watch = new IntersectionObserver((lines) => {
    for (const { isIntersecting, target } of lines) {
      if (!isIntersecting) continue;
      watch.unobserve(target);
      shown.get(target)?.().catch(note);
    }
  });

  const foundIn = async (
    { id, heard }: Entry,
    words: SearchWords,
  ): Promise<[text: string, atMs?: number]> => {
    const meeting = matchingIds.has(id) ? await transcripts.get(id) : undefined;
    if (meeting) {
      const turns = turnsOf(meeting.parts).filter((turn) => 'text' in turn);
      const turn = turns[words.fullest(turns.map(({ text }) => text))];
      if (turn) return [turn.text, turn.atMs - meeting.startedAt];
    }
    const lines = writeUps.of(id)?.lines ?? [];
    return [lines[words.fullest(lines)] ?? heard?.firstWords ?? ''];
  };

  const prepare = async (entries: readonly Entry[]): Promise<ReadonlySet<string>> => {
    const rows = entries.flatMap(({ row }) => row ?? []);
    const [ids] = await Promise.all([
      transcripts.find(searchWords),
      writeUps.read(rows).catch(note),
    ]);
    return ids;
  };

  return {
    element,
    prepare,
    get searchWords() {
      return searchWords;
    },
    async among(entries) {
      const words = searchWords;
      const ids = words.isNothing ? new Set<string>() : await prepare(entries);
      if (words === searchWords) matchingIds = ids;
      if (words.isNothing) return entries;
      return entries.filter(
        ({ id, title = '' }) =>
          ids.has(id) || words.areIn(`${vocabulary([title])} ${writeUps.of(id)?.words ?? ''}`),
      );
    },
    isSaid: ({ id }) => matchingIds.has(id),
    showWords(entry, line) {
      const words = searchWords;
      shown.set(line, async () => {
        const [text, atMs] = await foundIn(entry, words);
        const time = atMs !== undefined && el('span', { className: 'time' }, duration(atMs));
        fill(line, time, ' ', words.from(text));
        words.mark(line);
      });
      watch.observe(line);
    },
  };
}
