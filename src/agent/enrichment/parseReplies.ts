import { type MeetingAnalysis, normalizeTextItem } from '../../data/memory/meetingAnalysis.ts';
import {
  isProjectMemorySection,
  type ProjectMemorySection,
} from '../../data/memory/projectMemory.ts';
import { asRecord, isRecord, parseJson, recordsOf, textField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';

const FALLBACK_SUMMARY_CHARS = 500;

/**
 * The analysis as far as the reply gives it. Prose becomes the summary. A reply that says nothing or was
 * cut off throws: stored as the newest analysis, it would hide a good one.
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
    // These stay as the model gave them: readers expect members to be missing, but not the item.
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

/** A fact worth keeping, and the older one that it replaces. */
export interface EnrichmentEntry {
  readonly section: ProjectMemorySection;
  readonly content: string;
  readonly reason: string;
  readonly supersedes?: string;
}

/** The usable entries of the reply. An empty list is an answer; a reply without a list throws. */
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

/** How many entries the reply lists, the unusable ones included. */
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
