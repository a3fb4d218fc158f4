import type { MeetingId, UserId } from '../../shared/ids.ts';
import { asRecord } from '../../shared/input.ts';
import { prepared } from '../../shared/sqlite.ts';
import type { MemoryDb } from './database.ts';
import type { LocalStore, MemoryRecord } from './localStore.ts';
import { newestRecords } from './newestRecords.ts';
import { payloadMember } from './schema.ts';

/** What the assistant knows permanently, in the order in which it is shown and added to prompts. */
export const PROJECT_MEMORY_SECTIONS = [
  'summary',
  'architecture',
  'decisions',
  'team',
  'user',
  'meetingTypes',
  'codebase',
  'activeWork',
  'themes',
] as const;

export type ProjectMemorySection = (typeof PROJECT_MEMORY_SECTIONS)[number];

/** What callers pass to store an entry. Empty optional fields aren't stored. */
interface NewProjectMemoryEntry {
  readonly content: string;
  /** Why it is believed. May be empty. */
  readonly reason: string;
  readonly sourceMeetingId?: MeetingId | undefined;
  /** "qa-context-note" for what was noted while answering a question. */
  readonly origin?: string | undefined;
  /** "correction", "user_fact" or "project_fact", if a note says so. */
  readonly kind?: string | undefined;
  /** The text of the belief that this entry replaces, never an id. */
  readonly supersedes?: string | undefined;
  /** The phone's question during whose answer it was noted. */
  readonly sourceQuestionId?: string | undefined;
}

export interface ProjectMemoryEntry extends NewProjectMemoryEntry {
  readonly id: string;
  readonly createdAt: string;
}

export interface ProjectMemory {
  /** All nine sections, each in the order of writing, without replaced entries. */
  readonly sections: Record<ProjectMemorySection, ProjectMemoryEntry[]>;
}

export const PROJECT_MEMORY_RECORD_TYPE = 'project_memory_entry';

const LABELS: Readonly<Record<ProjectMemorySection, string>> = {
  summary: 'Project Summary',
  architecture: 'Architecture',
  decisions: 'Key Decisions',
  team: 'Team',
  user: 'About the user',
  meetingTypes: 'Meeting Types',
  codebase: 'Codebase',
  activeWork: 'Active Work',
  themes: 'Recurring Themes',
};

const OPTIONAL_FIELDS = [
  'sourceMeetingId',
  'origin',
  'kind',
  'supersedes',
  'sourceQuestionId',
] as const;

export function isProjectMemorySection(value: unknown): value is ProjectMemorySection {
  return (PROJECT_MEMORY_SECTIONS as readonly unknown[]).includes(value);
}

export function emptyProjectMemorySections(): ProjectMemory['sections'] {
  const sections = PROJECT_MEMORY_SECTIONS.map((section) => [section, []]);
  return Object.fromEntries(sections) as unknown as ProjectMemory['sections'];
}

/** Callers must check the section with `isProjectMemorySection`. */
export async function addProjectMemoryEntry(
  store: LocalStore,
  userId: UserId,
  section: ProjectMemorySection,
  entry: NewProjectMemoryEntry,
): Promise<void> {
  const payload = projectMemoryPayload(section, entry);
  store.append({ recordType: PROJECT_MEMORY_RECORD_TYPE, userId, payload });
}

/**
 * Adds the entries whose section and text aren't in the memory yet, and returns how many there were. A
 * known fact is added anyway if it replaces another one.
 */
export async function addNewFacts(
  store: LocalStore,
  userId: UserId,
  entries: readonly (NewProjectMemoryEntry & { readonly section: ProjectMemorySection })[],
): Promise<number> {
  const { sections } = await readProjectMemory(store.db);
  const known = new Set(
    PROJECT_MEMORY_SECTIONS.flatMap((section) =>
      sections[section].map(({ content }) => factIn(section, content)),
    ),
  );
  let added = 0;
  for (const { section, ...entry } of entries) {
    const fact = factIn(section, entry.content);
    const retired = factIn(section, entry.supersedes ?? '');
    if (known.has(fact) && (retired === fact || !known.has(retired))) continue;
    await addProjectMemoryEntry(store, userId, section, entry);
    known.delete(retired);
    known.add(fact);
    added += 1;
  }
  return added;
}

/** Returns an entry in the form in which its record stores it. */
export function projectMemoryPayload(section: ProjectMemorySection, entry: NewProjectMemoryEntry) {
  const { content, reason, sourceMeetingId, ...others } = entry;
  return {
    section,
    content,
    reason,
    ...presentFields({ ...others, sourceMeetingId: sourceMeetingId?.trim() && sourceMeetingId }),
  };
}

export function getProjectMemory(store: LocalStore): ProjectMemory {
  const view = createView();
  for (const record of store.readAll(PROJECT_MEMORY_RECORD_TYPE).toReversed()) view.add(record);
  return view.end();
}

/** Reads the project memory a few entries at a time, for background work during a live meeting. */
export async function readProjectMemory(db: MemoryDb): Promise<ProjectMemory> {
  const view = createView();
  for await (const record of newestRecords(db, PROJECT_MEMORY_RECORD_TYPE)) view.add(record);
  return view.end();
}

/** Returns when the engineer last corrected something that had come up in the meeting. */
export function lastCorrectedAt({ db }: LocalStore, meetingId: MeetingId): string | undefined {
  return prepared<[MeetingId], { createdAt: string }>(
    db,
    `SELECT created_at AS createdAt FROM memory_records
     WHERE record_type = '${PROJECT_MEMORY_RECORD_TYPE}'
       AND ${payloadMember('sourceMeetingId')} = ? AND ${payloadMember('kind')} = 'correction'
     ORDER BY seq DESC LIMIT 1`,
  ).get(meetingId)?.createdAt;
}

/**
 * Takes the newest entry first. An entry is left out if a later one states the same fact, names it as
 * what it replaces, or corrects the same card again. If it is stated again after that, it appears
 * again.
 */
function createView() {
  const sections = emptyProjectMemorySections();
  const outdated = new Set<string>();
  return {
    add({ id, payload, createdAt }: Pick<MemoryRecord, 'id' | 'payload' | 'createdAt'>): void {
      const stored = asRecord(payload);
      const { section, content, reason } = stored;
      if (typeof content !== 'string' || typeof reason !== 'string') return;
      if (!isProjectMemorySection(section)) return;
      const entry = { id, content, reason, createdAt, ...presentFields(stored) };
      const { kind, supersedes, sourceMeetingId } = entry;
      const own = [factIn(section, content)];
      // A card is known by its meeting and its title.
      if (kind === 'correction' && supersedes && sourceMeetingId) {
        own.push(factIn(sourceMeetingId, supersedes));
      }
      if (!own.some((key) => outdated.has(key))) sections[section].push(entry);
      own.forEach((key) => outdated.add(key));
      if (supersedes) outdated.add(factIn(section, supersedes));
    },
    end(): ProjectMemory {
      for (const section of PROJECT_MEMORY_SECTIONS) sections[section].reverse();
      return { sections };
    },
  };
}

/**
 * Every meeting adds to the memory, but each prompt that includes it costs money and has to fit the
 * model.
 */
const PROMPT_MAX_CHARS = 100_000;

/**
 * Returns Markdown with a heading for each section that has entries, or an empty string. If the memory
 * has grown too long, keeps the newest entries of all sections.
 */
export function formatProjectMemoryForPrompt(memory: ProjectMemory): string {
  const sections = newestEntries(memory.sections, PROMPT_MAX_CHARS);
  const lines = PROJECT_MEMORY_SECTIONS.filter((section) => sections[section].length).flatMap(
    (section) => [
      '',
      `## ${LABELS[section]}`,
      ...sections[section].flatMap(({ content, reason }) => [
        // Further lines belong to the same fact.
        `- ${content.replaceAll('\n', '\n  ')}`,
        ...(reason ? [`  _Why: ${reason}_`] : []),
      ]),
    ],
  );
  return lines.length === 0 ? '' : ['# Project Memory', ...lines].join('\n');
}

/** Takes entries from each section in turn, so that a long section doesn't push out the others. */
function newestEntries(
  sections: ProjectMemory['sections'],
  maxChars: number,
): ProjectMemory['sections'] {
  const kept = emptyProjectMemorySections();
  const longest = Math.max(...Object.values(sections).map(({ length }) => length));
  let left = maxChars;
  for (let fromEnd = 1; fromEnd <= longest; fromEnd += 1) {
    for (const section of PROJECT_MEMORY_SECTIONS) {
      const entry = sections[section]?.at(-fromEnd);
      const size = entry ? entry.content.length + entry.reason.length : 0;
      if (!entry || size > left) continue;
      left -= size;
      kept[section].push(entry);
    }
  }
  for (const section of PROJECT_MEMORY_SECTIONS) kept[section].reverse();
  return kept;
}

function presentFields(
  entry: Readonly<Record<string, unknown>>,
): Partial<Pick<NewProjectMemoryEntry, (typeof OPTIONAL_FIELDS)[number]>> {
  return Object.fromEntries(
    OPTIONAL_FIELDS.map((name) => [name, entry[name]]).filter(
      ([, value]) => typeof value === 'string' && value !== '',
    ),
  );
}

/** Returns the same key for all spellings of the same fact. */
function factIn(place: ProjectMemorySection | MeetingId, text: string): string {
  return `${place} ${text.trim().replaceAll(/\s+/g, ' ').replace(/\.$/, '').toLowerCase()}`;
}
