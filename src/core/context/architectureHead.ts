import type { ProjectMemory } from '../../data/memory/projectMemory.ts';
import type { RepoDigest } from './repoDigest.ts';

/** The head rides every turn of every gather, so it stays short. */
const DEFAULT_MAX_CHARS = 2000;

/** What changes slowly: only that still holds when a meeting is under way. */
const SLOW_SECTIONS = ['user', 'summary', 'architecture', 'decisions'] as const;

const NOTES_HEADER = 'Project notes (durable, from recent meetings):';

export interface HeadInput {
  readonly repoDigest: RepoDigest | undefined;
  readonly projectMemory: ProjectMemory;
  readonly maxChars?: number;
}

/**
 * What prompts begin with: the repositories' orientation, whole or not at all, then notes of the
 * project memory, the newest of each section first, until one no longer fits.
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
  // A header without a note below it says nothing.
  if (notes[0] !== undefined) append(NOTES_HEADER, `\n${notes[0]}`);
  notes.every((note) => append(note));
  return head;
}

function notesOf({ sections }: ProjectMemory, section: (typeof SLOW_SECTIONS)[number]): string[] {
  return sections[section]
    .toReversed()
    .map(({ content, createdAt }) => ({ text: content.trim(), day: createdAt.slice(0, 10) }))
    .filter(({ text }) => text !== '')
    .map(({ text, day }) => (day ? `- [${day}] ${text}` : `- ${text}`));
}
