/*
 * Turns the team and active work notes of the project memory into one prompt block, newest first
 * and one line each. Notes in other sections are not used.
 */
import { dayOf } from '../../../core/meetings/meetingIndex.ts';
import type { ProjectMemory } from '../../../data/memory/projectMemory.ts';
import { block, oneLine } from './consultTexts.ts';

const HEADING =
  '## Team and current work (dated notes, newest first — a newer note wins; check live status with tools; for questions about their work only)';
const MAX_CHARS = 1500;

/** Returns notes that are only relevant for a few days. Each contains its date. */
export function renderDatedNotes({ sections }: ProjectMemory): string {
  const lines = [...sections.team, ...sections.activeWork]
    .filter(({ content }) => content.trim() !== '')
    .toSorted((a, b) => Date.parse(b.createdAt) - Date.parse(a.createdAt))
    .map(({ content, createdAt }) => `- [${dayOf(createdAt)}] ${oneLine(content)}`);
  // The block ends at the first line that doesn't fit, so the sorting above makes the oldest notes
  // the ones that are lost.
  return block(HEADING, lines, MAX_CHARS);
}
