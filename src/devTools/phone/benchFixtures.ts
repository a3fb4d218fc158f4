/*
 * Holds the fixed inputs of the phone benches, so that differences between runs don't come from a
 * changing tracker or calendar. `cannedWorkTools` answers tracker searches from three tickets and
 * finds nothing in the wiki. `toQuestion` turns an entry of `EVAL_SET` into a request, adding
 * recent history unless the entry stands alone. The time is passed in by the caller, for the
 * calendar as well as for the questions.
 */
import type { MobileQuestionV1, MobileTurnV1 } from '../../agent/mobile/relay/protocol.ts';
import type { AtlassianCreds } from '../../core/connectors/clients/atlassianSite.ts';
import type { JiraTicketView } from '../../core/connectors/clients/jiraTicket.ts';
import type { ConnectorDeps } from '../../core/connectors/connectorDeps.ts';

// Fixtures for measuring the phone's answers, used with the developer's own memory and code: work tools
// that never change, a calendar, and questions.

const SITE = 'https://tracker.example';
const PROJECT = 'SHOP';
const CREDENTIALS: AtlassianCreds = {
  apiKey: 'placeholder',
  serviceUrl: 'placeholder',
  serviceEmail: 'nobody@tracker.example',
};

/**
 * `day` must be a single digit, because the date puts a 0 in front of it: 8 gives 2026-10-08, but
 * 10 would give the invalid 2026-10-010.
 */
const ticket = (
  number: number,
  summary: string,
  status: string,
  storyPoints: number,
  assignee: string,
  day: number,
): JiraTicketView => ({
  key: `${PROJECT}-${number}`,
  summary,
  status,
  storyPoints,
  url: `${SITE}/browse/${PROJECT}-${number}`,
  assignee,
  updatedAt: `2026-10-0${day}T09:30:00.000+10:00`,
});

/**
 * The tuple type promises at least one ticket, which lets `getTicket` fall back on the first one
 * without a check for undefined.
 */
export const CANNED_TICKETS: readonly [JiraTicketView, ...JiraTicketView[]] = [
  ticket(
    10412,
    'Native product page: wire the colour selector’s swatches to the variant’s state',
    'In Progress',
    5,
    'Ines D.',
    8,
  ),
  ticket(
    10418,
    'Glue code in the back end: which colour variants of a product page are available',
    'In Progress',
    3,
    'Tomas L.',
    7,
  ),
  ticket(
    10377,
    'Product scanner, second version: ask the barcode lookup service',
    'In Review',
    8,
    'Ines D.',
    6,
  ),
];

/** A search for work in progress, or for the user's own work, finds all of it. */
const IN_FLIGHT = /colou?r|selector|scanner|glue|pdp|in progress|currentuser|shop/i;

/**
 * Has the shape of the real connectors, but each method resolves at once from constants and
 * ignores the credentials that it is given.
 */
export function cannedWorkTools(): ConnectorDeps {
  const credentials = JSON.stringify(CREDENTIALS);
  return {
    keyStore: {
      // Jira and Confluence count as connected because they get credentials. Every other service
      // gets null, which `askPhone` relies on too for offering no work tool.
      get: (service) => (service === 'jira' || service === 'confluence' ? credentials : null),
    },
    jira: {
      searchTickets(_creds, query, maxResults) {
        // The whole query must occur in a summary, not its single words. "barcode" finds just
        // SHOP-10377, whereas "SHOP-10377" contains "shop", matches `IN_FLIGHT` and so finds all
        // three. An empty query also finds all three, as every summary includes the empty string.
        const words = query.toLowerCase();
        const tickets = CANNED_TICKETS.filter(
          ({ summary }) => IN_FLIGHT.test(query) || summary.toLowerCase().includes(words),
        ).slice(0, maxResults);
        // `total` is counted after the cut to `maxResults`, so it never tells the model that more
        // tickets exist.
        return Promise.resolve({ total: tickets.length, tickets });
      },
      getTicket(_creds, key) {
        // An unknown key doesn't fail: it returns the first ticket, whose `key` stays SHOP-10412
        // while the description names the key that was asked for.
        const found = CANNED_TICKETS.find((one) => one.key === key) ?? CANNED_TICKETS[0];
        return Promise.resolve({ ...found, description: `Canned description for ${key}.` });
      },
      getTicketComments: () => Promise.resolve([]),
      getMyProjects: () =>
        Promise.resolve({ ok: true, projects: [{ key: PROJECT, name: 'Shop app' }] }),
    },
    confluence: {
      searchContent: () => Promise.resolve({ total: 0, documents: [] }),
      getPage: (_creds, id) => Promise.resolve({ id, title: '', spaceKey: '', url: '', body: '' }),
      getMySpaces: () => Promise.resolve({ ok: true, spaces: [] }),
    },
  };
}

/** Returns a calendar with one meeting, two hours after `at`. */
export function cannedCalendarSnapshot(at: Date) {
  // An hour has 3,600,000 ms. The times come out in UTC, as does `localTime` below.
  const inHours = (hours: number) => new Date(at.getTime() + hours * 3_600_000).toISOString();
  const calendar = {
    asOf: { date: at.toISOString().slice(0, 10), localTime: at.toISOString() },
    events: [
      {
        title: 'Shop app refinement',
        dayOfWeek: 'Monday',
        startAt: inHours(2),
        endAt: inHours(3),
        attendees: ['Ines D.', 'Tomas L.', 'Jonas M.'],
      },
    ],
  };
  // The calendar travels as a JSON string, next to the time at which it was taken.
  return { calendarSnapshot: JSON.stringify(calendar), calendarSnapshotAt: at.toISOString() };
}

export interface EvalQuestion {
  readonly id: string;
  readonly text: string;
  /** Not part of the conversation that the other questions form. */
  readonly standalone?: true;
  /** What the question tests. */
  readonly note: string;
}

const asked = (id: string, text: string, note: string): EvalQuestion => ({ id, text, note });
/**
 * Builds on `asked` and adds the mark that makes `toQuestion` leave out the history.
 */
const alone = (id: string, text: string, note: string): EvalQuestion => ({
  ...asked(id, text, note),
  standalone: true,
});

/**
 * The order matters for the entries made with `asked`: B's "its" refers to the app in A, and F's
 * "that glue code" to E. Moving one of them changes what its follow-up means.
 */
export const EVAL_SET: readonly EvalQuestion[] = [
  asked(
    'A',
    'Give me a high-level overview of the shop app’s architecture.',
    'turns spent on finding the repository and its layout',
  ),
  asked('B', 'Tell me more about its native layer.', 'a follow-up, with the conversation so far'),
  asked(
    'C',
    'Look at the code and explain the product scanner that we worked on lately.',
    'a search for a named feature',
  ),
  asked(
    'D',
    'Step by step, what happens when the user scans a barcode?',
    'depth: the answer must not stay shallow',
  ),
  asked(
    'E',
    'Ines works on colour selection in the native product page, and the back end was to write some glue code. What’s happening with the colour selector in flight?',
    'the tracker must be asked, not only the archive',
  ),
  asked('F', 'What is that glue code?', 'a follow-up on the tickets that were found'),
  alone('G', 'When is my next meeting?', 'control: one turn, from the calendar in the prompt'),
  alone('H', 'What did we discuss in the last refinement?', 'control: the archive of meetings'),
  alone(
    'I',
    'Find every place in the shop app that calls dispatch( and sum up which actions are dispatched.',
    'a bracket that makes a bad pattern',
  ),
  alone(
    'J',
    'Looking only in the shop app’s android folder, which native modules or bridges are set up there?',
    'a search within one folder',
  ),
  alone(
    'K',
    'Which files have names that are about the barcode scanner, and what is each for?',
    'names first, then the files',
  ),
  alone(
    'L',
    'Which repositories are connected, and which branch is each on?',
    'the list in the prompt, without an invented one',
  ),
  alone(
    'M',
    'What are the most recent commits to the shop app, and who made them?',
    'the log, with real authors',
  ),
];

/**
 * Counted in entries of the history, from the end: of eight turns, the first two are dropped.
 */
const MAX_HISTORY = 6;

export function toQuestion(
  { id, text, standalone }: EvalQuestion,
  history: readonly MobileTurnV1[],
  at: Date,
): MobileQuestionV1 {
  // One timestamp serves for `at` and `briefDate`, so the two can't fall on different days. The
  // day is the UTC one.
  const iso = at.toISOString();
  const question = { id: `bench-${id}`, at: iso, question: text, briefDate: iso.slice(0, 10) };
  // A standalone question has no `history` field at all, while a first question in the
  // conversation has an empty one.
  return standalone ? question : { ...question, history: history.slice(-MAX_HISTORY) };
}
