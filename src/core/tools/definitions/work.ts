import * as z from 'zod';

import { textField } from '../../../shared/input.ts';
import { updateHandoffImpl, writeHandoffImpl } from '../../meetings/handoffs.ts';
import { BROWSE_TOOL_NAME } from '../browseToolName.ts';
import { getUpcomingMeetingsImpl } from '../calendarTool.ts';
import { defineTool, type RegisteredTool } from '../defineTool.ts';

export const getUpcomingMeetings = defineTool({
  name: 'mcp__kelvo__get_upcoming_meetings',
  description:
    "Returns the user's upcoming meetings from the local Outlook calendar on this machine, silently: no cloud service, no Microsoft Graph, nothing that an administrator's audit would record. Call it when the user asks what is on the calendar, which meetings are today or this week, when the next meeting is, or wants to prepare for one. Lists the events, including each occurrence of recurring meetings such as stand-ups, with start and end in LOCAL time and any online-meeting join link, plus an `asOf` anchor for resolving relative dates.",
  input: {
    rangeHours: z
      .number()
      .optional()
      .describe(
        'How far ahead to look, in hours. Default 168 (7 days). When the question is about a specific day, ask for a narrow range: 24 for today, 48 for tomorrow.',
      ),
    limit: z.number().optional().describe('Most meetings to return. Default 50.'),
  },
  run: (args, { calendar }) => getUpcomingMeetingsImpl(args, calendar),
});

/** They write, so the engineer sees and approves each call before it runs. */
export const HANDOFF_TOOLS: readonly RegisteredTool[] = [
  defineTool({
    name: 'mcp__kelvo__write_handoff',
    description:
      "Writes a handoff or notes file in markdown into the user's local handoffs folder: a private folder outside any codebase, never the repository, never an external system. Use it to save a summary, a plan, a decision log or notes for later, or for the user to read. The user must APPROVE the write before it happens, and may first edit the file name or the contents, or decline; so write a complete, well-titled document.",
    input: {
      filename: z
        .string()
        .describe(
          'File name of the handoff: short, descriptive, kebab-case, ending in .md, such as "auth-refactor-notes.md". It must stay inside the handoffs folder: no absolute path, no ".." traversal.',
        ),
      content: z.string().describe('The full markdown content of the document.'),
    },
    gated: true,
    run: writeHandoffImpl,
  }),
  defineTool({
    name: 'mcp__kelvo__update',
    description:
      "Edits an existing handoff or notes file in the user's local handoffs folder in place, with the interface of the standard Update/Edit tool. Use it to amend a document that was written earlier with write_handoff (fix a line, update a status, append a section) instead of rewriting the whole file. It edits ONLY handoff files and cannot touch the codebase or any external system. Give `old_string` and `new_string`; `old_string` must occur exactly once unless you pass `replace_all`. The user must APPROVE the edit before it happens, and may adjust or decline it.",
    input: {
      filename: z
        .string()
        .describe(
          'The handoff file to edit, as it was passed to write_handoff. It must stay inside the handoffs folder: no absolute path, no ".." traversal.',
        ),
      old_string: z
        .string()
        .describe(
          'The exact text to replace, with enough surrounding context to match exactly once (unless replace_all).',
        ),
      new_string: z
        .string()
        .describe(
          'The replacement. May be empty to delete the matched text; must differ from old_string.',
        ),
      replace_all: z
        .boolean()
        .optional()
        .describe(
          'Replace every occurrence of old_string instead of requiring it to be unique. Default false.',
        ),
    },
    gated: true,
    run: updateHandoffImpl,
  }),
];

/**
 * The phone's answers replace this with a longer description, which lists the sites that are already
 * allowed.
 */
export const browseBusinessTool = defineTool({
  name: BROWSE_TOOL_NAME,
  description:
    "Opens, reads or checks any web page in the user's own Chrome, read-only: news and public pages, or the web apps that the user is signed into. A call takes 1-4 minutes: ask ONE precise, self-contained question per call, with dates resolved.",
  input: {
    question: z.string().describe('One precise, self-contained question, with dates resolved.'),
    url: z
      .string()
      .optional()
      .describe(
        "The exact page to start from, only if you know it. Otherwise the browse starts from the user's open tabs.",
      ),
  },
  run: async (args, { browse }) =>
    (await browse?.(args)) ?? {
      ok: false,
      errorCode: 'BROWSE_UNAVAILABLE',
      text: "Browsing isn't available in this run.",
    },
});

export const getCodingSession = defineTool({
  name: 'mcp__kelvo__get_coding_session',
  description:
    "Reads what Kelvo's coding agent did: the coding work that the user asked Kelvo to do in its own worktree, from the phone or from the desk. Without `ticketKey`: the recent coding sessions and their state (working, waiting for the user, ready for review, handed off). With a `ticketKey`, or words from a session's title for work without a ticket: the agent's last message, the questions it asked, the commits on its branch and the changed files. Use it for ANY question about a coding session or about what is ready for review: the repository tools CANNOT see these branches. The full diff stays at the user's desk.",
  input: {
    ticketKey: z
      .string()
      .optional()
      .describe(
        'The issue-tracker key of the session, such as "QPX-123", or words from its title when it has no ticket. Omit it to list the sessions.',
      ),
  },
  run: async (args, { codingSessions }) => ({
    ok: true,
    text:
      (await codingSessions?.read({ ticketKey: textField(args, 'ticketKey') })) ??
      'The coding agent is not available in this run.',
  }),
});
