/*
 * Turns earlier consults into a prompt section, dropping those that are too late or already in the
 * conversation. The rest are sorted newest first before lengths are added up, so the newest get
 * the first claim on room for answers.
 */
import { formatShortDateTime } from '../prompts/dateTexts.ts';
import { block, gist, normalForm } from './consultTexts.ts';
import type { PastConsult } from './loadPastConsults.ts';

const HEADING =
  '## What you asked me before (earlier phone sessions, newest first — history, not a source; for questions about their work only)';

const MAX_ITEMS = 30;
const MAX_CHARS = 6000;
/** Up to this length, a consult may include its answer. */
const FULL_LINE_CHARS = 4500;
const GIST_MAX_CHARS = 200;

/** Returns the newest consults before the given time, except those in the conversation itself. */
export function renderPastConsults(
  consults: readonly PastConsult[],
  { before, inConversation }: { before: number; inConversation: readonly string[] },
): string {
  const known = new Set(inConversation.map(normalForm));
  // An unknown time is NaN, which is never less than `before`, so such a consult drops out before
  // sorting and date formatting.
  const newest = consults
    .filter(({ at, question }) => at < before && !known.has(normalForm(question)))
    .toSorted((a, b) => b.at - a.at)
    .slice(0, MAX_ITEMS);
  let length = HEADING.length + 2;
  const lines = newest.map(({ at, question, answer }) => {
    const short = `- [${formatShortDateTime(new Date(at))}] "${gist(question, GIST_MAX_CHARS)}"`;
    const full = answer ? `${short} → you answered: ${answer}` : short;
    // With 4400 characters used, a full line of 99 just fits (4400 + 99 + 1 = 4500); one of 100
    // loses its answer.
    const line = length + full.length + 1 <= FULL_LINE_CHARS ? full : short;
    length += line.length + 1;
    return line;
  });
  return block(HEADING, lines, MAX_CHARS);
}
