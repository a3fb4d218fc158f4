import type { MemoryDb } from '../../data/memory/database.ts';
import { isPlaceholderName } from '../../data/memory/speakerLabels.ts';
import type { MeetingId } from '../../shared/ids.ts';
import type { ArchivedAnalysis } from './archivedAnalysis.ts';
import { meetingSpeakers } from './utterances.ts';

/**
 * Returns the people in a meeting: who spoke, who decided, and who took something on. Without
 * duplicates, in the order in which they first occur.
 */
export function peopleOf(
  db: MemoryDb,
  meetingId: MeetingId,
  analysis: ArchivedAnalysis | undefined,
): string[] {
  const names = [
    ...meetingSpeakers(db, meetingId),
    ...(analysis?.decisions.flatMap(({ participants }) => participants) ?? []),
    ...(analysis?.actions.map(({ owner }) => owner) ?? []),
  ].map((name) => name.trim());
  const people = new Map<string, string>();
  for (const name of names) {
    const key = name.toLowerCase();
    if (!isPlaceholderName(name) && !people.has(key)) people.set(key, name);
  }
  return [...people.values()];
}
