import type { Transcripts } from '../transcripts.ts';
import { el, note } from '../ui.ts';
import type { Entry } from './entries.ts';

/** While one still types, no search begins. */
const TYPING_MS = 250;

/** A field for words: the meetings in which all of them were said, or stand in the list, are found. */
export function createFind(transcripts: Transcripts, onFound: () => Promise<void>) {
  const element = el('input', {
    className: 'field find',
    type: 'search',
    placeholder: 'Find what was said',
    ariaLabel: 'Find what was said',
  });
  let words: readonly string[] = [];
  let heard: ReadonlySet<string> = new Set();
  let latest = 0;
  const find = async (request: number): Promise<void> => {
    const wanted = element.value.toLowerCase().match(/\S+/g) ?? [];
    const found = wanted.length === 0 ? new Set<string>() : await transcripts.find(wanted);
    if (request !== latest) return;
    words = wanted;
    heard = found;
    await onFound();
  };
  element.addEventListener('input', () => {
    latest += 1;
    const request = latest;
    setTimeout(() => {
      if (request === latest) find(request).catch(note);
    }, TYPING_MS);
  });
  return {
    element,
    has({ id, title = '', row }: Entry): boolean {
      const listed = `${title} ${row?.shortSummary ?? ''}`.toLowerCase();
      return heard.has(id) || words.every((word) => listed.includes(word));
    },
  };
}
