import type { ProjectMemory } from '../../data/memory/projectMemory.ts';
import { dayOf } from '../meetings/meetingIndex.ts';
import type { RepoDigest } from './repoDigest.ts';

/** Every turn of every gather includes this, so it stays short. */
const DEFAULT_MAX_CHARS = 2000;

/** What rarely changes. Nothing else would still be true in the middle of a meeting. */
const SLOW_SECTIONS = ['user', 'summary', 'architecture', 'decisions'] as const;

const NOTES_HEADER = 'Project notes (durable, from recent meetings):';

interface HeadInput {
  readonly repoDigest: RepoDigest | undefined;
  readonly projectMemory: ProjectMemory;
  readonly maxChars?: number;
}

/**
 * Returns the start of every prompt: the description of the repositories, either all of it or none,
 * followed by notes from the project memory. The newest of each section come first, until one doesn't
 * fit any more.
 */
export function composeArchitectureHead(input: HeadInput): string {
  const { repoDigest, projectMemory, maxChars = DEFAULT_MAX_CHARS } = input;
  let head = '';
  const append = (part: string, followedBy = ''): boolean => {
    const longer = head === '' ? part : `${head}\n${part}`;
    if (longer.length + followedBy.length > maxChars) return false;
    head = longer;
    return true;
  };

  const orientation = repoDigest?.archDigest.trim();
  if (orientation) append(orientation);
  const notes = SLOW_SECTIONS.flatMap((section) => notesOf(projectMemory, section));
  // A heading without any notes below it is no use.
  if (notes[0] !== undefined) append(NOTES_HEADER, `\n${notes[0]}`);
  notes.every((note) => append(note));
  return head;
}

function notesOf({ sections }: ProjectMemory, section: (typeof SLOW_SECTIONS)[number]): string[] {
  return sections[section]
    .toReversed()
    .map(({ content, createdAt }) => ({ text: content.trim(), day: dayOf(createdAt) }))
    .filter(({ text }) => text !== '')
    .map(({ text, day }) => (day ? `- [${day}] ${text}` : `- ${text}`));
}
