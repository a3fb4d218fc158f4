import { isPlaceholderName } from '../asr/nameResolution/anonymousLabels.ts';
import { namesMatch } from '../asr/roster/namesMatch.ts';
import { isPersonName } from '../asr/roster/personName.ts';

/** A name suggested for a voice. */
export interface NameCandidate {
  /** What to send back as the name. */
  readonly value: string;
  /** What to show: the longest known spelling of the person's name. */
  readonly label: string;
  /** Whether the name is on file. If so, the voice is added to what is known about that person. */
  readonly continues: boolean;
}

export interface NameCandidates {
  readonly attendees: NameCandidate[];
  readonly heard: NameCandidate[];
  readonly known: NameCandidate[];
}

/**
 * Returns each person once. Voices are matched only under the same spelling, so the one on file comes
 * first.
 */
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
  const usedNames = new Set(known.map(({ value }) => value.toLowerCase()));

  function newAmong(names: readonly string[]): NameCandidate[] {
    const candidates: NameCandidate[] = [];
    for (const name of personNames(names)) {
      const onFile =
        known.find(({ value }) => value.toLowerCase() === name.toLowerCase()) ??
        known.find(({ value, label }) => namesMatch(name, value) && isSamePerson(name, label));
      if (onFile) {
        if (name.length > onFile.label.length) onFile.label = name;
      } else if (!usedNames.has(name.toLowerCase())) {
        usedNames.add(name.toLowerCase());
        candidates.push({ value: name, label: name, continues: false });
      }
    }
    return candidates;
  }

  return { attendees: newAmong(attendeeNames), heard: newAmong(heardNames), known };
}

/** Leaves out what the speech model calls people it can't name. */
function personNames(names: readonly string[]): string[] {
  return names
    .map((name) => name.trim())
    .filter((name) => isPersonName(name) && !isPlaceholderName(name));
}

/**
 * Returns whether each word of the shorter name matches a different word of the longer one, as in
 * "Bella Q" and "Annabella Quill". If one common word were enough, two colleagues would become one, and
 * the voice of one would get the other's name.
 */
function isSamePerson(one: string, other: string): boolean {
  const [short = [], long = []] = [one, other].map(wordsOf).toSorted((a, b) => a.length - b.length);
  return canPair(short, long);
}

interface Word {
  readonly text: string;
  readonly isFirst: boolean;
}

function canPair([word, ...others]: readonly Word[], words: readonly Word[]): boolean {
  if (word === undefined) return true;
  return words.some(
    (whole, at) => isCounterpart(word, whole) && canPair(others, words.toSpliced(at, 1)),
  );
}

/** Part of a first name doesn't match a surname: Erik is not Mika Eriksson. */
function isCounterpart(one: Word, other: Word): boolean {
  if (one.text === other.text) return true;
  if (one.isFirst !== other.isFirst) return false;
  const [a, b] = [one.text, other.text];
  return a.startsWith(b) || b.startsWith(a) || namesMatch(a, b);
}

function wordsOf(name: string): Word[] {
  const words = name.toLowerCase().match(/[^\s.]+/g) ?? [];
  return words.map((text, at) => ({ text, isFirst: at === 0 }));
}
