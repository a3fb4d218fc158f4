import { isPlaceholderName } from '../../data/memory/speakerLabels.ts';
import { isPersonName } from '../asr/roster/personName.ts';
import { isShortFor } from '../asr/roster/samePerson.ts';
import { uniqueTexts, withNewTexts } from '../asr/uniqueTexts.ts';

/** A name suggested for a voice. */
export interface NameCandidate {
  /** What to send back as the name. */
  readonly value: string;
  /** The longest known spelling of the person's name, to be shown with it. */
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
 * Returns each person once, under the name on file if there is one: voices are matched only under the
 * same spelling.
 */
export function nameCandidates(
  knownNames: readonly string[],
  attendeeNames: readonly string[],
  heardNames: readonly string[],
): NameCandidates {
  const onFile = personNames(knownNames);
  const attendees = uniqueTexts(personNames(attendeeNames));
  const heard = withNewTexts(attendees, uniqueTexts(personNames(heardNames))).slice(
    attendees.length,
  );
  const others = withNewTexts(onFile, [...attendees, ...heard]).slice(onFile.length);
  const known = onFile.map((value) => {
    return { value, label: fullNameOf(value, others), continues: true };
  });
  const newAmong = (names: readonly string[]): NameCandidate[] =>
    names
      .filter((name) => !known.some(({ label }) => isAbbreviation(name, label)))
      .map((name) => ({ value: name, label: name, continues: false }));
  return { attendees: newAmong(attendees), heard: newAmong(heard), known };
}

/** Leaves out what the speech model calls people it can't name. */
function personNames(names: readonly string[]): string[] {
  return names
    .map((name) => name.trim())
    .filter((name) => isPersonName(name) && !isPlaceholderName(name));
}

/** Returns the longest of the names that this one may stand for, unless they belong to two people. */
function fullNameOf(name: string, others: readonly string[]): string {
  const longer = others.filter((other) => isAbbreviation(name, other));
  const [longest = name] = [name, ...longer].toSorted((a, b) => b.length - a.length);
  return longer.every((other) => isAbbreviation(other, longest)) ? longest : name;
}

/** Both names must contain the first name. Otherwise, a voice would get the name of a colleague. */
function isAbbreviation(short: string, full: string): boolean {
  const [first = ''] = full.split(/\s+/);
  return isShortFor(short, full) && isShortFor(first, short);
}
