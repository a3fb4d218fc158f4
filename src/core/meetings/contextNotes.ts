import type { LocalStore } from '../../data/memory/localStore.ts';
import {
  PROJECT_MEMORY_RECORD_TYPE,
  projectMemoryPayload,
} from '../../data/memory/projectMemory.ts';
import { asMeetingId, type UserId } from '../../shared/ids.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import { textArg } from './archive.ts';

export interface ContextNoteDeps {
  readonly store: LocalStore;
  readonly userId: UserId;
  /** The phone's question during whose answer the note is stored. */
  readonly sourceQuestionId?: string | undefined;
}

/** Where a note may be stored. What is derived from code and meetings isn't written by hand. */
export const CONTEXT_NOTE_SECTIONS = [
  'team',
  'user',
  'decisions',
  'meetingTypes',
  'activeWork',
  'summary',
] as const;

export type ContextNoteSection = (typeof CONTEXT_NOTE_SECTIONS)[number];

export const VALID_KINDS = ['correction', 'user_fact', 'project_fact'] as const;

type ContextNoteKind = (typeof VALID_KINDS)[number];

export interface ContextNote {
  readonly section: ContextNoteSection;
  readonly content: string;
  readonly kind: ContextNoteKind;
}

interface ContextNoteResult {
  readonly ok: boolean;
  /** Written for the model. After a failure, it says what to do instead. */
  readonly text: string;
  /** The stored note. */
  readonly note?: ContextNote;
}

/**
 * Stores one fact permanently in the engineer's project memory. The belief that it replaces never
 * becomes part of its content, because later readers take that to be true.
 */
export async function recordContextNoteImpl(
  args: UnknownRecord,
  deps: ContextNoteDeps | undefined,
): Promise<ContextNoteResult> {
  return keepContextNote(args, deps);
}

/** Stores the fact synchronously, for use inside a transaction. */
export function keepContextNote(
  args: UnknownRecord,
  deps: ContextNoteDeps | undefined,
): ContextNoteResult {
  if (!deps?.store || !deps.userId) {
    return refused('Context memory is not available in this run.');
  }
  const kind = VALID_KINDS.find((one) => one === args['kind']);
  if (!kind) {
    const kinds = VALID_KINDS.join(', ');
    return refused(`Invalid kind: ${String(args['kind'])}. Use one of: ${kinds}.`);
  }
  const askedSection = textArg(args, 'section');
  const section = CONTEXT_NOTE_SECTIONS.find((one) => one === askedSection);
  if (!section) {
    const sections = CONTEXT_NOTE_SECTIONS.join(', ');
    return refused(`Invalid section: ${askedSection || '(empty)'}. Use one of: ${sections}.`);
  }
  const content = textArg(args, 'content');
  if (content === '') {
    return refused(
      'record_context_note needs non-empty content — the clean corrected fact as one standalone sentence.',
    );
  }
  const supersedes = textArg(args, 'supersedes');
  const { store, userId, sourceQuestionId } = deps;
  const payload = projectMemoryPayload(section, {
    content,
    reason: reasonFor(kind, supersedes),
    sourceMeetingId: asMeetingId(textArg(args, 'sourceMeetingId')),
    origin: 'qa-context-note',
    kind,
    supersedes,
    sourceQuestionId,
  });
  store.append({ recordType: PROJECT_MEMORY_RECORD_TYPE, userId, payload });
  return {
    ok: true,
    text: `Noted to the "${section}" section of your private memory — it will inform future answers and briefs.`,
    note: { section, content, kind },
  };
}

function refused(text: string): ContextNoteResult {
  return { ok: false, text };
}

function reasonFor(kind: ContextNoteKind, supersedes: string): string {
  switch (kind) {
    case 'correction':
      return supersedes
        ? `User correction during Q&A (previously: ${supersedes}).`
        : 'User correction during Q&A.';
    case 'user_fact':
      return 'Fact the user stated about themselves/their team, during Q&A.';
    case 'project_fact':
      return 'Project fact the user volunteered, during Q&A.';
  }
}
