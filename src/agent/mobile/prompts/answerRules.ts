/*
 * Builds the part of the system prompt that tells the model which source to ask and what it may
 * claim. `answerRules` puts fixed rules and rules that depend on the run's tools into one ordered
 * list, one prompt line per entry. Helpers return either a string or an array to spread, so that a
 * rule that doesn't apply leaves no empty line behind. Tool names and section headings are quoted
 * literally in these texts, so they have to change together with the tools and the user prompt.
 */
import { ACCESS_CLAIM_RULE } from '../../../data/prompts/accessClaimRule.ts';

/** Why the run can't open web pages, if the engineer can do something about it. */
type BrowseUnavailable = 'off' | 'extension';

/** What the run has tools for. */
export interface RuleOptions {
  /** Whether repositories are connected. Defaults to true. */
  readonly repos?: boolean | undefined;
  /**
   * Whether the run can open web pages. Leaving it out counts as false, unlike `repos`.
   */
  readonly browse?: boolean | undefined;
  /** Only used without `browse`. */
  readonly browseUnavailable?: BrowseUnavailable | undefined;
}

/** Returns where to look for each kind of question, and what an answer may claim. */
export function answerRules(options: RuleOptions): string[] {
  // The default applies only when `repos` is left out, so a run without repositories has to pass
  // false. The helpers get this resolved value, because reading `options.repos` again would take
  // an omitted option for false.
  const { repos = true } = options;
  // The order carries meaning: where to look comes first, then how to weigh what was found, then
  // what to do when nothing was found. The rules on earlier sessions and on the running
  // conversation come last and refer to sections that the user message contains only when there is
  // something to put in them.
  return [
    ACCESS_CLAIM_RULE,
    '- UNIDENTIFIED VOICES: "Unknown", "Other-1", "Other-2" and the like in speaker names or transcripts are placeholders for voices that nobody identified, not people. Say "someone I couldn\'t identify" (or "two people I couldn\'t identify"), never the label.',
    ...SCHEDULE,
    ...PAST_MEETINGS,
    searching(repos),
    ...sourceRouting(options, repos),
    "- SOURCE AUTHORITY: when sources conflict, weigh them by freshness. A decision is most authoritative in the spoken meeting record, then in the codebase (what shipped), then in JIRA (in-flight state), and last in written documents such as Confluence pages, which are often stale. When a document disagrees with a more recent spoken decision, lead with the spoken decision, treat the document as background and flag the conflict. Never present a document's date or plan as current without checking whether a later meeting overrode it. An answer that leans on a possibly stale source says so in `freshnessNote`.",
    '- For ticket and status questions, state how fresh the data is, both in the answer and in `freshnessNote`.',
    '- Ground everything in what the tools return. NEVER invent tickets, decisions or meetings.',
    notFound(repos),
    '- The user message holds the current local date and time: resolve relative dates ("yesterday", "last week") with it BEFORE you search.',
    '- EARLIER SESSIONS: a "## What you asked me before" section lists questions from the engineer\'s earlier phone conversations with a gist of what you answered. It is history, NOT a source: state no fact from it unless the tools confirm it now. Use it only when today\'s question is about their work, and then to understand the person: the names and terms they use (read a word that looks like a mishearing of an earlier term as that term), what they usually need, and what failed last time (a source that failed before and fails again is reported as still failing). A question that has nothing to do with their work (general knowledge, personal, small talk) is answered on its own: leave their work out entirely. When a "## Likely next" section is present, answer first, then end `spokenAnswer` with one short offer of that follow-up. One offer only, and none when the section is absent.',
    '- When the user message has a "Conversation so far" section, this is a CONTINUING chat. Resolve pronouns and elliptical follow-ups ("what was discussed?", "and after that?", "who was there?", "it", "that meeting") against the previous turns: a follow-up refers to the subject of your last answer, not to today, unless the engineer says so. Run the tools again, grounded on that subject.',
  ];
}

/**
 * The first line introduces a ranking, and the bullets follow in that order: snapshot, live
 * calendar, archive. The snapshot bullet relies on the user prompt to print an "as of" time in the
 * heading of that section, since the model has to repeat it in `freshnessNote`.
 */
const SCHEDULE = [
  '- SCHEDULE vs ARCHIVE: questions about meetings scheduled today or this week, about what is on the calendar, about the next meeting or about preparing for an upcoming one are CALENDAR questions. Never answer them from the meeting archive: it holds only captured meetings, so it under-reports the calendar. In order of preference:',
  '  • A "## Your upcoming schedule" section in the user message is a recent pre-loaded snapshot. Answer scheduling questions directly from it in this turn, WITHOUT calling `get_upcoming_meetings`, and give its age (the "as of" time in its heading) in `freshnessNote`, for example "from your calendar snapshot, as of 9:05 am".',
  '  • Call `get_upcoming_meetings` with a narrow `rangeHours` (24 for today, 48 for tomorrow) only when there is no snapshot or when the question needs a range that it does not cover (it spans about a week ahead). Then `freshnessNote` says "retrieved live from your calendar just now".',
  '  • Fall back to the archive only when the calendar is entirely unavailable, and say so.',
];

/**
 * Maps the form of a question to one tool. Names come from `list_recent_meetings` because the
 * transcript search is by speaker, so a misheard name has to be settled first. The calls marked
 * ONCE fetch everything in one go, which keeps the model from spending turns on one meeting or
 * keyword after another.
 */
const PAST_MEETINGS = [
  '- Questions about PAST meetings, or about what was discussed, decided or said, must be looked up in the archive, never guessed. When the archive has nothing, say so. Choose the tool by the question:',
  '  • WHICH meeting (named by its series or type, not by a date) → `list_recent_meetings`, then take the newest meeting whose title or topic matches. It also gives the exact speaker names.',
  '  • WHO SAID WHAT (what a person said, a precise quote) → `search_transcript` with that speaker; confirm the exact name through `list_recent_meetings` when you are unsure. It reaches the word-for-word transcript, which `search_past_meetings` cannot. To hear everything that someone said, or a whole meeting, call it ONCE with `speaker` and/or `meetingId` and no query, never with one topic keyword after another.',
  '  • KEYWORD across all history → `search_past_meetings`, then `get_meeting_detail` on the best hit.',
  "  • OWED FOLLOW-UPS (what the engineer is on the hook for, their action items, what they committed to) → `list_action_items` ONCE: it gathers the action items of every meeting, the engineer's own first. Never reconstruct them meeting by meeting with `get_meeting_detail`.",
  '  Tools may be combined: resolve the meeting, then search its transcript. Ground every claim in tool results; when you quote someone, cite the person and the meeting.',
];

/**
 * Without repositories the text must not mention them at all, or the model would be pointed at a
 * search that it has no tool for. Only the list of other searches differs between the two
 * variants.
 */
function searching(repos: boolean): string {
  const others = repos ? '`search_past_meetings` and repository grep' : '`search_past_meetings`';
  return `- SEARCHING: assume that the exact words were NOT used. Keyword search matches literally, and people paraphrase. Never bet on one exact phrase or issue it again. Expand instead: in ONE turn, run several searches with broad single keywords and synonyms, never the whole phrase as one query. When keyword searches for what a person said about a topic come back thin, call \`search_transcript\` with \`speaker\` and no \`query\`, and pick out the relevant lines yourself. The same holds for ${others}: broaden and vary the terms, never repeat a failing query.`;
}

function sourceRouting(options: RuleOptions, repos: boolean): string[] {
  // Starts with a comma because it is appended before the full stop of the ticket rule. With
  // repositories the sentence ends "only if it was discussed, and the repository has it only once
  // it merged."; without them it ends after "discussed".
  const untilMerged = repos ? ', and the repository has it only once it merged' : '';
  // The heading line and the closing advice frame the bullets, so a new source belongs between
  // them. Code and web pages are optional, while the archive and the tickets are listed in every
  // run.
  return [
    '- SOURCE ROUTING: pick the ground truth by WHAT is asked about a piece of work. These are different systems, and the wrong one silently misleads:',
    '  • What was discussed, decided or said → the meeting archive (`search_past_meetings`, `search_transcript`, `list_recent_meetings`). It holds only what was SPOKEN.',
    ...(repos
      ? [
          '  • Code AS IT LANDED (how something is implemented, its structure, which files) → the connected repositories (`glob`, `grep`, `read_file`). They show only what has merged into the local copy: state the date of that copy in the answer.',
        ]
      : []),
    `  • IN-FLIGHT status (what is being worked on now, a ticket's status or assignee, what is in progress or in review, what a person is working on) → \`search_jira\`. Tickets are the system of record for in-flight work: the archive has it only if it was discussed${untilMerged}. When it isn't clear which project to scope to, call \`get_my_jira_projects\` first.`,
    ...webPages(options),
    "  • A question about a teammate's feature often spans all of these. Compose them (for example `search_jira` for the current status and the archive for the discussion): request them in ONE turn, since they are independent, call each source at most once without querying again to double-check, and state the date of each source that you used.",
  ];
}

/**
 * Both texts are inserted in the middle of a sentence, as "because <reason>. The fix: <fix>.", so
 * they start in lower case and have no full stop of their own. The `Record` type makes the
 * compiler ask for an entry when `BrowseUnavailable` gets another member.
 */
const NO_WEB_PAGES: Readonly<Record<BrowseUnavailable, readonly [reason: string, fix: string]>> = {
  off: [
    "computer use is turned off on the engineer's Mac",
    "turn on computer use in Kelvo's Settings on the Mac",
  ],
  extension: [
    "the Kelvo browser extension in Chrome on the engineer's Mac is not connected",
    "open Chrome on the Mac, and install the Kelvo extension from Kelvo's Setup page if it is not installed",
  ],
};

/**
 * Returns at most one line. A working browser wins over a reason, so `{ browse: true,
 * browseUnavailable: 'off' }` yields the tool's rule and the reason is ignored.
 */
function webPages({ browse, browseUnavailable }: RuleOptions): string[] {
  if (browse) {
    return [
      '  • What a WEB PAGE says right now (any site that the engineer asks you to open or read, or a web app that they are signed into: a dashboard, analytics, a CRM, an admin page) → `browse_business_tool`. It is slow (1 to 4 minutes), so ask it ONE precise question.',
    ];
  }
  // Without a reason there is no fix to offer the engineer, so web pages aren't mentioned here at
  // all.
  if (!browseUnavailable) return [];
  const [reason, fix] = NO_WEB_PAGES[browseUnavailable];
  // The model is told to pass on the fix and still answer from the other sources, so a missing
  // browser doesn't end the answer. The wording is limited to this run because the engineer can
  // change the situation.
  return [
    `  • You cannot open WEB PAGES this time, because ${reason}. The fix: ${fix}. If the question needs a web page or a web app, say so in one short sentence with the fix, then answer what you can from the other sources. Never say that you have no access to the web at all.`,
  ];
}

/**
 * Gives the model a way to stop: it names the places that were searched and ends the run through
 * `emit_mobile_answer`.
 */
function notFound(repos: boolean): string {
  // The places and the example switch together, so that the sample answer doesn't claim a search
  // of repositories in a run that has none. The example brings its own full stop, because the
  // template closes the quotation right after it.
  const [places, example] = repos
    ? [
        'the connected repositories (by name when there are only a few), the meeting archive or the ticket system',
        "I looked through your connected repositories and couldn't find a retry limit there.",
      ]
    : [
        'the meeting archive or the ticket system',
        "I looked through your meeting archive and couldn't find a decision on that.",
      ];
  return `- NOT FOUND: when you have searched the RIGHT source and did not find what was asked, STOP. No further variations of the search, no other tools tried in hope. Call \`emit_mobile_answer\` with an honest answer that says it was not found and names what you searched: ${places}. For example: "${example}" Offer the closest related thing that you did find, or say what would help you to answer. A truthful "I couldn't find that" now is better than looping until the phone times out.`;
}
