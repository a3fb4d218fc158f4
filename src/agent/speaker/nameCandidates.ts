import { isPersonName } from '../asr/roster/personName.ts';
import { namesMatch } from '../asr/roster/namesMatch.ts';

/** A name on offer for a voice. */
export interface NameCandidate {
  /** What to send back as the name. */
  readonly value: string;
  /** What to show: the longest spelling of the person's name that is known. */
  readonly label: string;
  /** The name is on file, so the voice joins what is known of it. */
  readonly continues: boolean;
}

export interface NameCandidates {
  readonly attendees: NameCandidate[];
  readonly heard: NameCandidate[];
  readonly known: NameCandidate[];
}

/** Each person once. Voices only find together under one spelling, so the one on file goes first. */
export function nameCandidates(
  knownNames: readonly string[],
  attendeeNames: readonly string[],
  heardNames: readonly string[],
): NameCandidates {
  const known = personNames(knownNames).map((name) => ({
    value: name,
    label: name,
    continues: true,
  }));
  const taken = new Set(known.map(({ value }) => value.toLowerCase()));

  function newAmong(names: readonly string[]): NameCandidate[] {
    const candidates: NameCandidate[] = [];
    for (const name of personNames(names)) {
      const onFile = known.find(({ label }) => isSamePerson(name, label));
      if (onFile) {
        if (name.length > onFile.label.length) onFile.label = name;
      } else if (!taken.has(name.toLowerCase())) {
        taken.add(name.toLowerCase());
        candidates.push({ value: name, label: name, continues: false });
      }
    }
    return candidates;
  }

  return { attendees: newAmong(attendeeNames), heard: newAmong(heardNames), known };
}

/** What the speech model calls those whom it can't name is no name to offer. */
function personNames(names: readonly string[]): string[] {
  return names.map((name) => name.trim()).filter(isPersonName);
}

/**
 * Stricter than `namesMatch`, for which a shared first name or surname is enough: here two colleagues
 * would become one, and the voice of one would get the other's name.
 */
function isSamePerson(one: string, other: string): boolean {
  return namesMatch(one, other) && (isShortFormOf(one, other) || isShortFormOf(other, one));
}

/** Whether each word of the short name stands for one of the long name's, as "Bella Q." does. */
function isShortFormOf(short: string, long: string): boolean {
  const words = wordsOf(long);
  return wordsOf(short).every((word) =>
    words.some((whole) => whole.startsWith(word) || namesMatch(word, whole)),
  );
}

function wordsOf(name: string): string[] {
  return name
    .toLowerCase()
    .split(/[\s.]+/)
    .filter((word) => word !== '');
}
