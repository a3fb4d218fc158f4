import { uniqueTexts } from '../uniqueTexts.ts';
import { isPersonName } from './personName.ts';

type NameSource = () => readonly string[] | Promise<readonly string[]>;

/**
 * Returns the names that the program itself knows for a meeting. A source that fails counts as empty.
 */
export async function resolveAsrNames(sources: {
  readonly projectMemoryNames?: NameSource | undefined;
  readonly attendeeNames?: NameSource | undefined;
}): Promise<string[]> {
  const lists = await Promise.all([sources.projectMemoryNames, sources.attendeeNames].map(namesOf));
  return uniqueTexts(lists.flat().filter(isPersonName));
}

async function namesOf(source: NameSource | undefined): Promise<readonly string[]> {
  try {
    return (await source?.()) ?? [];
  } catch {
    return [];
  }
}
