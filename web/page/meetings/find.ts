import { el, fill } from '../../../src/ui/elements.ts';
import { note } from '../../../src/ui/messages.ts';
import type { Session } from '../session.ts';
import { duration } from '../times.ts';
import { type Meeting, nameOf, type Transcripts } from '../transcripts.ts';
import { type Gap, type Turn, turnsOf } from '../transcriptTurns.ts';
import { lookFor, plain, type SearchWords } from '../words.ts';
import type { Entry } from './entries.ts';
import { createWriteUps } from './writeUps.ts';

/** A search only starts once the user has stopped typing. */
const TYPING_MS = 250;

/** The meetings that contain all the words, in the order in which they were given. */
interface FoundMeetings {
  /** There, each is a word of its own or the beginning of one. */
  readonly first: readonly Entry[];
  /** There, some are only inside other words. */
  readonly further: readonly Entry[];
}

export interface Find {
  /** The text field. */
  readonly element: HTMLInputElement;
  readonly searchWords: SearchWords;
  /** Loads what a search needs, and returns the vocabulary of each transcript. */
  prepare(entries: readonly Entry[]): Promise<ReadonlyMap<string, string>>;
  /** Looks in transcripts, write-ups, titles and the names of those who were heard. */
  among(entries: readonly Entry[]): Promise<FoundMeetings>;
  /** Returns whether the transcript is the place to look at. */
  isSaid(entry: Entry): boolean;
  /** Returns which row of the transcript contains most of the words. */
  rowIn(meeting: Meeting): number;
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
  // The browser empties the field. Only the next Escape is for what is open next to it.
  element.addEventListener('keydown', (event) => {
    if (event.key === 'Escape' && element.value !== '') event.stopPropagation();
  });
  const writeUps = createWriteUps(session);
  let searchWords = lookFor('');
  let saidIn: ReadonlySet<string> = new Set();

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
    const meeting = saidIn.has(id) ? await transcripts.get(id) : undefined;
    const turn = meeting && turnsOf(meeting.parts)[fullestRow(meeting, words)];
    if (turn && 'text' in turn) {
      // The name only if it was looked for.
      const texts = [turn.text, withName(turn)];
      return [texts[words.fullest(texts)]!, turn.atMs - meeting.startedAt];
    }
    const lines = writeUps.of(id)?.lines ?? [];
    return [lines[words.fullest(lines)] ?? heard?.firstWords ?? ''];
  };

  const prepare = async (entries: readonly Entry[]): Promise<ReadonlyMap<string, string>> => {
    const rows = entries.flatMap(({ row }) => row ?? []);
    const [vocabularies] = await Promise.all([
      transcripts.vocabularies(),
      writeUps.read(rows).catch(note),
    ]);
    return vocabularies;
  };

  return {
    element,
    prepare,
    get searchWords() {
      return searchWords;
    },
    async among(entries) {
      const words = searchWords;
      if (words.isNothing) {
        saidIn = new Set();
        return { first: entries, further: [] };
      }
      const vocabularies = await prepare(entries);
      const first: Entry[] = [];
      const further: Entry[] = [];
      const said = new Set<string>();
      for (const entry of entries) {
        const { id, title = '' } = entry;
        const heard = vocabularies.get(id) ?? '';
        const rank = words.rankIn(`${heard} ${plain(title)} ${writeUps.of(id)?.words ?? ''}`);
        if (rank === 0) continue;
        (rank === 2 ? first : further).push(entry);
        if (words.rankIn(heard) === rank) said.add(id);
      }
      if (words === searchWords) saidIn = said;
      return { first, further };
    },
    isSaid: ({ id }) => saidIn.has(id),
    rowIn: (meeting) => fullestRow(meeting, searchWords),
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

function fullestRow({ parts }: Meeting, words: SearchWords): number {
  return words.fullest(turnsOf(parts).map(withName));
}

function withName(row: Turn | Gap): string {
  if (!('text' in row)) return '';
  const name = nameOf(row);
  return name === '' ? row.text : `${name}: ${row.text}`;
}
