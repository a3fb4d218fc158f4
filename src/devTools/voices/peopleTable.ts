import type { CorpusFacts } from './corpusFacts.ts';

/** Recognises each person by all known spellings, and never guesses. */
export interface PeopleTable {
  personOf(label: string | undefined): string | null;
  /** Returns the people in a list of labels, each only once. */
  peopleIn(labels: readonly string[]): string[];
  /** The labels that weren't found, and how often each was looked up. */
  readonly unmapped: ReadonlyMap<string, number>;
}

export function createPeopleTable(people: CorpusFacts['people']): PeopleTable {
  const byKey = new Map<string, string>();
  for (const [person, spellings] of Object.entries(people)) {
    for (const spelling of spellings) {
      const known = byKey.get(spellingKey(spelling));
      if (known !== undefined && known !== person) {
        throw new Error(`⛔ AMBIGUOUS VARIANT "${spelling}" → ${known} vs ${person}`);
      }
      byKey.set(spellingKey(spelling), person);
    }
  }
  const unmapped = new Map<string, number>();
  function personOf(label = ''): string | null {
    const key = spellingKey(label);
    const person = byKey.get(key) ?? null;
    if (person === null && key !== '') unmapped.set(key, (unmapped.get(key) ?? 0) + 1);
    return person;
  }
  return {
    unmapped,
    personOf,
    peopleIn: (labels) => [...new Set(labels.flatMap((label) => personOf(label) ?? []))],
  };
}

/** Ignores case, punctuation and the dots of a truncated label, which say nothing about the person. */
function spellingKey(text: string): string {
  return text
    .normalize('NFKD')
    .toLowerCase()
    .replace(/[^a-z]+/g, ' ')
    .trim();
}
