/*
 * Turns a stored analysis, whose shape isn't guaranteed, into one that readers can use without
 * checking each field. The known fields are picked by name into a new object, and anything else in
 * the store is left behind. Missing texts become empty strings and missing lists become empty
 * arrays, so a reader tests for emptiness and not for undefined.
 */
import { normalizeTextItem } from '../../data/memory/meetingAnalysis.ts';
import { recordsOf, textField, textsOf, type UnknownRecord } from '../../shared/input.ts';

/**
 * A stored analysis as the archive reads it. Any field may be missing in the store, which keeps what a
 * model returned. Here, every text field is a string and every list an array.
 */
export interface ArchivedAnalysis {
  readonly summary: string;
  readonly shortSummary: string;
  readonly topics: readonly { readonly name: string; readonly summary: string }[];
  readonly decisions: readonly ArchivedDecision[];
  readonly actions: readonly ArchivedAction[];
  readonly openQuestions: readonly { readonly text: string; readonly affectsUser: boolean }[];
}

export interface ArchivedDecision {
  readonly decision: string;
  readonly context: string;
  readonly participants: readonly string[];
  readonly affectsUser: boolean;
}

export interface ArchivedAction {
  readonly action: string;
  readonly owner: string;
  /**
   * Free text such as "Thursday", so it can be shown but not compared as a date.
   */
  readonly deadline: string;
  readonly context: string;
  readonly affectsUser: boolean;
}

export function readAnalysis(stored: UnknownRecord): ArchivedAnalysis {
  // A flag needs a literal true: a stored "true" or 1 reads as false. A record without text still
  // yields an entry, so readers such as the list of action items filter out the empty ones
  // themselves.
  return {
    summary: text(stored, 'summary'),
    shortSummary: text(stored, 'shortSummary'),
    topics: recordsOf(stored['topics']).map((topic) => ({
      name: text(topic, 'name'),
      summary: text(topic, 'summary'),
    })),
    decisions: recordsOf(stored['decisions']).map((decision) => ({
      decision: text(decision, 'decision'),
      context: text(decision, 'context'),
      participants: textsOf(decision['participants']),
      affectsUser: decision['affectsUser'] === true,
    })),
    actions: recordsOf(stored['actions']).map((action) => ({
      action: text(action, 'action'),
      owner: text(action, 'owner'),
      deadline: text(action, 'deadline'),
      context: text(action, 'context'),
      affectsUser: action['affectsUser'] === true,
    })),
    openQuestions: listOf(stored['openQuestions'])
      .map(normalizeTextItem)
      .map((item) => ({ text: item.text, affectsUser: item.affectsUser === true })),
  };
}

function text(value: UnknownRecord, name: string): string {
  return textField(value, name) ?? '';
}

/**
 * Anything but an array, such as null or a single string, becomes an empty list. The elements stay
 * unchecked, because normalizeTextItem takes them as they are.
 */
function listOf(value: unknown): readonly unknown[] {
  return Array.isArray(value) ? value : [];
}
