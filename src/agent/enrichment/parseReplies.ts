import { type MeetingAnalysis, normalizeTextItem } from '../../data/memory/meetingAnalysis.ts';
import {
  isProjectMemorySection,
  type ProjectMemorySection,
} from '../../data/memory/projectMemory.ts';
import { asRecord, isRecord, parseJson, recordsOf, textField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';

const FALLBACK_SUMMARY_CHARS = 500;

/**
 * Returns as much of the analysis as the reply contains. Prose becomes the summary. Throws if the reply
 * is empty or was cut off: stored as the latest analysis, it would hide a good one.
 */
export function parseAnalysis(reply: string): MeetingAnalysis {
  const value = parseJson(reply.trim());
  if (value === null || reply.trim() === '') throw new Error(CAME_EMPTY);
  if (typeof value !== 'object') {
    if (value === undefined && reply.trimStart().startsWith('{')) {
      throw new Error('the analysis came back cut off');
    }
    return { ...EMPTY_ANALYSIS, summary: cutText(reply, FALLBACK_SUMMARY_CHARS) };
  }
  const { decisions, actions, topics, openQuestions, nextSteps } = asRecord(value);
  const shortSummary = textField(value, 'shortSummary') ?? '';
  const analysis: MeetingAnalysis = {
    summary: textField(value, 'summary') ?? shortSummary,
    shortSummary,
    // These are stored as the model returned them. Readers expect fields to be missing, but not whole
    // items.
    decisions: recordsOf(decisions),
    actions: recordsOf(actions),
    topics: recordsOf(topics),
    openQuestions: listOf(openQuestions).map(normalizeTextItem),
    nextSteps: listOf(nextSteps).map(normalizeTextItem),
  };
  if (Object.values(analysis).every(({ length }) => length === 0)) throw new Error(CAME_EMPTY);
  return analysis;
}

const CAME_EMPTY = 'the analysis came back empty';

const EMPTY_ANALYSIS: MeetingAnalysis = {
  summary: '',
  shortSummary: '',
  decisions: [],
  actions: [],
  topics: [],
  openQuestions: [],
  nextSteps: [],
};

/** A fact worth keeping, and the older fact that it replaces. */
export interface EnrichmentEntry {
  readonly section: ProjectMemorySection;
  readonly content: string;
  readonly reason: string;
  readonly supersedes?: string;
}

/**
 * Returns the usable entries of the reply. An empty list is a valid answer; throws if there is no list.
 */
export function parseEnrichmentEntries(reply: string): EnrichmentEntry[] {
  return entriesIn(reply).flatMap((entry) => {
    if (!isRecord(entry) || !isProjectMemorySection(entry['section'])) return [];
    const content = textField(entry, 'content')?.trim();
    if (!content) return [];
    const supersedes = textField(entry, 'supersedes')?.trim();
    return {
      section: entry['section'],
      content,
      reason: textField(entry, 'reason') ?? '',
      ...(supersedes ? { supersedes } : {}),
    };
  });
}

/** Returns how many entries the reply lists, including unusable ones. */
export function countRawEntries(reply: string): number {
  return entriesIn(reply).length;
}

function entriesIn(reply: string): unknown[] {
  const value = parseJson(reply.trim());
  const entries = Array.isArray(value) ? value : asRecord(value)['entries'];
  if (!Array.isArray(entries)) throw new Error('the reply lists no entries');
  return entries;
}

function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}
