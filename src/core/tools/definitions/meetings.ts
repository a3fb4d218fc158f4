/*
 * Declares the tools with which a model reads the archive of past meetings, and the one with which
 * it records a lasting fact. The reading tools pass their arguments and the run's `meetings`
 * straight to the functions in core/meetings. They are meant to be chained by the model: a search
 * or list yields meeting ids and speaker names, which the detail and transcript tools take.
 * recordContextNote stands apart from the list, works on `memory` instead, and also tells the run
 * about the note.
 */
import * as z from 'zod';

import { listActionItemsImpl } from '../../meetings/actionItems.ts';
import {
  CONTEXT_NOTE_SECTIONS,
  recordContextNoteImpl,
  VALID_KINDS,
} from '../../meetings/contextNotes.ts';
import { getMeetingDetailImpl } from '../../meetings/meetingDetail.ts';
import { listRecentMeetingsImpl } from '../../meetings/recentMeetings.ts';
import { searchPastMeetingsImpl } from '../../meetings/searchPastMeetings.ts';
import { searchTranscriptImpl } from '../../meetings/searchTranscript.ts';
import { defineTool, type RegisteredTool } from '../defineTool.ts';

/**
 * Spread into three tools below and used as the whole input of list_action_items, so a field added
 * here appears in all four. Both ends are inclusive: the same date in both means that one day. The
 * schema checks only for a string, so "12 June" fits it too, and the format is left to the
 * functions that read it.
 */
const dates = {
  dateFrom: z.string().optional().describe('Only meetings on or after this date, as YYYY-MM-DD.'),
  dateTo: z.string().optional().describe('Only meetings on or before this date, as YYYY-MM-DD.'),
};

/**
 * TOOL_ACCESS gives all of these the source 'archive', which is how toolsOver('archive') finds
 * them. A new or renamed tool needs its line there as well.
 */
export const MEETING_TOOLS: readonly RegisteredTool[] = [
  defineTool({
    name: 'mcp__kelvo__search_past_meetings',
    description:
      "Searches the user's ENTIRE local archive, all history and not just the last week: meeting titles, each meeting's analysis (summary, topics, decisions, actions) and the surfacing cards' titles and content. Matching is stemmed and ranked, not literal: word forms don't matter, \"client meeting\" can find a meeting titled differently, and partial matches still return ranked hits, so trust the first results instead of rephrasing the same idea. Returns compact hits (meeting id, title, date, snippet), best first. Use it FIRST for any question about a past meeting or discussion, then call get_meeting_detail on the best hit.",
    input: {
      query: z
        .string()
        .describe(
          'A few short keywords that describe the topic, not a full sentence. Word forms match loosely and the best-ranked hits come first.',
        ),
      ...dates,
    },
    // `meetings` is handed on even when the run supplies none, since `execute` falls back to empty
    // dependencies. Unlike the connectors, it isn't replaced by an empty object, so these
    // functions have to accept undefined.
    run: (args, { meetings }) => searchPastMeetingsImpl(args, meetings),
  }),
  defineTool({
    name: 'mcp__kelvo__get_meeting_detail',
    description:
      "Fetches one past meeting by id: title, date, participants, the analysis summary, the decisions (with context and who made them), the action items (owner, deadline), open questions and the meeting's cards. Long lists are capped, with a note naming the tool that reaches the rest. Use it after search_past_meetings to ground an answer about what was actually discussed or decided.",
    input: { meetingId: z.string().describe('A meeting id that search_past_meetings returned.') },
    // The schema requires `meetingId`, but defineTool doesn't parse the arguments, so the function
    // can still be called without one.
    run: (args, { meetings }) => getMeetingDetailImpl(args, meetings),
  }),
  defineTool({
    name: 'mcp__kelvo__list_recent_meetings',
    description:
      'Lists the user\'s recent meetings, newest first, each with title, date, the people who spoke, topics and a one-line summary. Use it FIRST to resolve WHICH meeting a question is about when the user names it by series or type rather than date ("last refinement", "the analytics meeting", "our last 1:1"): pick the newest matching title or topic. It also gives the exact speaker names to pass to search_transcript. Keyword search over the whole archive is search_past_meetings; who said what is search_transcript.',
    input: {
      limit: z.number().optional().describe('How many meetings, newest first. Default 15.'),
      ...dates,
    },
    // The default of 15 exists only in the description, and z.number() also admits 2.5 or -1.
    // Turning `limit` into a usable count is the function's job.
    run: (args, { meetings }) => listRecentMeetingsImpl(args, meetings),
  }),
  defineTool({
    name: 'mcp__kelvo__search_transcript',
    description:
      'Searches the word-for-word transcript for WHO SAID WHAT, by speaker, which search_past_meetings (summaries and topics) cannot reach. Matching is stemmed and ranked: trust the first results instead of rephrasing. Keywords go in `query`; scope with `speaker` (a name from list_recent_meetings), `meetingId` and dates. For the surrounding discussion query again with `contextLines` (1-5) instead of many follow-up queries; to read a whole speaker or meeting, omit `query` and page past the 20-line cap with `offset`. Each result line is: [date] meeting title — speaker: "words".',
    input: {
      query: z
        .string()
        .optional()
        .describe(
          'A few keywords that describe what was said, not a full sentence. Omit it entirely to read every utterance in the speaker or meeting scope.',
        ),
      speaker: z.string().optional().describe('Only this speaker, in any case.'),
      meetingId: z
        .string()
        .optional()
        .describe('Only this meeting: an id from list_recent_meetings.'),
      ...dates,
      contextLines: z
        .number()
        .optional()
        .describe(
          'With a query: also return up to this many utterances before and after each hit within the same meeting, at most 5, so that the whole exchange comes in one call.',
        ),
      offset: z
        .number()
        .optional()
        .describe('Without a query: skip this many lines in scope, to page past the cap of 20.'),
    },
    // `contextLines` is meant for calls with a query and `offset` for calls without, but the
    // schema accepts both together, and it doesn't enforce the maximum of 5 either. Paging goes in
    // steps of the cap: 50 lines in scope take three calls, with offsets 0, 20 and 40.
    run: (args, { meetings }) => searchTranscriptImpl(args, meetings),
  }),
  defineTool({
    name: 'mcp__kelvo__list_action_items',
    description:
      'Lists the owed action items and follow-ups across the whole archive, each with the action, its owner, any deadline and a flag for whether it affects the user. Call it for "what am I on the hook for", "what did I commit to" or "what\'s outstanding from last week". It gathers the structured action items of EVERY meeting in one call, items that affect the user first, so do not open each meeting with get_meeting_detail instead. The "⚑ affects you" flag and the owner tell which items are the user\'s own. An optional date range narrows it.',
    input: dates,
    // Both dates are optional, so a call with no arguments is valid and covers the whole archive.
    run: (args, { meetings }) => listActionItemsImpl(args, meetings),
  }),
];

/**
 * Exported on its own, so whoever uses MEETING_TOOLS doesn't get it along with the reading tools.
 * The permitted kinds and sections come from contextNotes.ts, but their explanations are written
 * out here: a value added there is offered to the model at once, without a word on its meaning
 * until the descriptions below are extended.
 */
export const recordContextNote = defineTool({
  name: 'mcp__kelvo__record_context_note',
  description:
    "Records a durable fact in the user's own PRIVATE Kelvo memory: local, append-only, never an employer's system. Call it FIRST, before any lookup (later it refuses), when the user corrects something (a misattributed speaker, a wrong meeting type, an overturned decision) or volunteers a durable fact about themselves or their work (team, role, a preference), then acknowledge it in your answer. Store ONLY the clean fact as one standalone sentence, never the dialogue or the old or misheard wording (that goes in `supersedes`). Record only what still matters next week, each fact ONCE (nothing from the pre-loaded memory or repeated across turns), never passing states, opinions or small talk.",
  input: {
    kind: z
      .enum(VALID_KINDS)
      .describe(
        "correction: fixes something that you said or that the record shows. user_fact: a durable fact about the user (team, role, preference). project_fact: a durable fact about the user's project or work.",
      ),
    section: z
      .enum(CONTEXT_NOTE_SECTIONS)
      .describe(
        'Where the fact belongs. team: other people (names, roles, fixes of speaker names). user: facts about the user. decisions: an overturned or corrected decision or outcome. meetingTypes: a fix of a meeting-type label. activeWork: work in flight. summary: a fact at the level of the project summary.',
      ),
    content: z
      .string()
      .describe(
        'The clean, corrected fact as ONE standalone sentence, never the dialogue and never the wrong or misheard version. Examples: "Priya Nair raised the login timeout in the refinement of 12 June 2026." "The user belongs to the Payments and Platform teams."',
      ),
    supersedes: z
      .string()
      .optional()
      .describe(
        'The wrong belief that is being corrected, short and verbatim. Kept for the audit trail and out of `content`.',
      ),
    sourceMeetingId: z
      .string()
      .optional()
      .describe('The meeting that the correction is about, when it fixes a specific past meeting.'),
  },
  async run(args, { memory, onContextNote }) {
    // The note is split off because contentOf copies whatever it doesn't know from the result into
    // the tool's answer. Left in, the note would travel along with the text.
    const { note, ...result } = await recordContextNoteImpl(args, memory);
    // Skipped when the result carries no note, so the run hears only of notes that
    // recordContextNoteImpl hands back. The callback is optional and isn't awaited; without it the
    // model still gets the same answer.
    if (note) onContextNote?.(note);
    return result;
  },
});
