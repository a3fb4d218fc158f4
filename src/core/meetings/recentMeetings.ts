/*
 * Lists meetings as text, in the order of the index, with up to four lines for each. Dates are
 * filtered first and the limit is applied to what remains. People are then looked up in the
 * database for one meeting at a time, with pauses in a long list.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';

import { type UnknownRecord, integerField } from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { dated, hasArchive, isWithinDates, type MeetingsDeps, NO_ARCHIVE } from './archive.ts';
import { buildIndex } from './meetingIndex.ts';
import { peopleOf } from './people.ts';

const DEFAULT_RECENT_LIMIT = 15;
const SUMMARY_MAX_CHARS = 140;
/**
 * The loop pauses at index 49, 99 and so on, so a list of the default length runs without a pause.
 */
const MEETINGS_AT_ONCE = 50;

/**
 * Lists the newest meetings with their people and topics, which helps to recognise the meeting that a
 * question is about.
 */
export async function listRecentMeetingsImpl(
  args: UnknownRecord,
  deps: MeetingsDeps | undefined,
): Promise<ToolResult> {
  if (!hasArchive(deps)) return NO_ARCHIVE;
  // A missing or unusable limit becomes 0, and below anything that isn't positive means the
  // default.
  const limit = integerField(args, 'limit') ?? 0;
  // Cutting before filtering could leave nothing of an older date range, although it has meetings.
  const meetings = (await buildIndex(deps))
    .filter(({ date }) => isWithinDates(args, date))
    .slice(0, limit > 0 ? limit : DEFAULT_RECENT_LIMIT);
  if (meetings.length === 0) {
    return { ok: true, resultCount: 0, text: 'No meetings found in the local archive yet.' };
  }
  const lines: string[] = [];
  for (const [index, { meetingId, title, date, analysis }] of meetings.entries()) {
    // A model may ask for years of meetings, so this lets other work run in between.
    if (index % MEETINGS_AT_ONCE === MEETINGS_AT_ONCE - 1) await nextTurn();
    const people = peopleOf(deps.db, meetingId, analysis);
    const topics = analysis?.topics.map(({ name }) => name).filter((name) => name.trim() !== '');
    // Uses `||` because an empty short summary, too, must give way to the start of the full one.
    const summary = analysis?.shortSummary || cutText(analysis?.summary ?? '', SUMMARY_MAX_CHARS);
    lines.push(
      `- ${dated(date)} ${title} (meetingId: ${meetingId})`,
      ...(people.length > 0 ? [`  people: ${people.join(', ')}`] : []),
      ...(topics?.length ? [`  topics: ${topics.join(', ')}`] : []),
      ...(summary ? [`  ${summary}`] : []),
    );
  }
  const head = `${meetings.length} recent meeting(s), newest first. Use this to resolve which meeting a question refers to (e.g. "last refinement"), then call search_transcript (who said what) or get_meeting_detail (the summary).`;
  return { ok: true, resultCount: meetings.length, text: [head, ...lines].join('\n') };
}
