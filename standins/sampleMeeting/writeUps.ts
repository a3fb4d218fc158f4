/*
 * Holds ready-made results for the sample meeting and for earlier ones: a quote to recognise the
 * meeting by, an analysis, and entries for the project memory. What several outcomes of the sample
 * meeting share is kept in constants, so that a fuller outcome repeats a barer one word for word
 * and adds to it. WRITE_UPS puts the fullest outcome first and the one that needs just the
 * script's opening words last, because the first match counts. FACTS and EARLIER_SUMMARIES are
 * derived from it once, when the module loads, so a change to a write-up reaches them by itself.
 */
import type { MeetingAnalysis } from '../../src/data/memory/meetingAnalysis.ts';
import type { ProjectMemorySection } from '../../src/data/memory/projectMemory.ts';
import { EARLIER_MEETINGS } from './earlierMeetings.ts';
import { KEY_CHOSEN_LINE, RELEASE_LINE, SCRIPT, type ScriptLine, TOPIC_LINE } from './script.ts';

/** What a model makes of a meeting once it is over. */
interface WriteUp {
  /** Something that was said only in this meeting. */
  readonly quote: string;
  /**
   * EARLIER_SUMMARIES takes its shortSummary from here, so that text has to make sense without the
   * rest of the analysis.
   */
  readonly analysis: MeetingAnalysis;
  /** What the project memory should keep from it. */
  readonly entries: readonly {
    readonly section: ProjectMemorySection;
    /**
     * Another entry may name this one by repeating the text exactly, so both should come from one
     * constant, as with RETRIES_STAY.
     */
    readonly content: string;
    /**
     * Empty when the meeting gave none.
     */
    readonly reason: string;
    /**
     * The full content of the older entry that this one replaces, or empty if it replaces none.
     * KEY_FACT, for example, names the sentence that the meeting behind COUNT_WANTED had put under
     * decisions.
     */
    readonly supersedes: string;
  }[];
}

/**
 * Taken by position: the first two earlier meetings have to stay in this order. If they were
 * swapped, each one's last line would become the quote of the other's write-up, and
 * EARLIER_SUMMARIES would give both the wrong summary without any error.
 */
const [PAGE_WANTED, COUNT_WANTED] = EARLIER_MEETINGS;
const RETRIES_STAY =
  'Retries come thirty seconds apart, five at most, until the duplicates are counted.';

/** A window may end within the line. */
const startOf = ({ text }: ScriptLine): string => text.slice(0, 15);

/**
 * Opens the summary of the three outcomes in which the problem was at least described. The barest
 * of them goes on to say that nothing was chosen.
 */
const ORDERS_DOUBLED =
  'Last night the retry worker sent forty orders to the warehouse twice, and eleven boxes were packed that nobody had ordered.';
/**
 * The whole summary if the meeting stops after the key was chosen. The fullest outcome appends one
 * more sentence, about Tuesday's release, so the two can't contradict each other.
 */
const KEY_CHOSEN = `${ORDERS_DOUBLED} Each order gets an idempotency key in the retry worker’s new table instead of a longer retry delay.`;
/**
 * Two write-ups hold this same object, not copies of it, so changing it at run time would change
 * both. The outcome with the release lists a second decision after it.
 */
const KEY_DECISION = {
  decision: 'Give each order an idempotency key and leave the retry delay as it is',
  context: 'A longer delay would make every real outage worse for the shops.',
  participants: ['Henrik Dahl', 'Callum Reid', 'Mira Solberg'],
  affectsUser: true,
};
/**
 * Deadline and context are empty because they come up later in the meeting. The fullest outcome
 * spreads this object and then sets both, with 'Thursday' as the deadline; the overriding fields
 * have to come after the spread, or the empty ones would win.
 */
const COUNT_ACTION = {
  action: 'Count the duplicates in the new table, then add the unique constraint',
  owner: 'Mira Solberg',
  deadline: '',
  context: '',
  affectsUser: true,
};
/**
 * The one item that the outcome without any decision shares with the two that have one.
 */
const DOUBLED_TOPIC = {
  name: 'Orders sent twice',
  summary: 'The retry worker tries again before the first attempt has timed out.',
};
/**
 * Stays open even in the fullest outcome, since the counting is an action there and not yet done.
 */
const COUNT_QUESTION = {
  text: 'How many duplicates are in the new table already?',
  affectsUser: true,
};
/**
 * The const assertion keeps the section as the literal 'decisions'; otherwise it would widen to
 * string, which a narrower ProjectMemorySection refuses. Both outcomes with a decision contain
 * this entry, so FACTS lists it twice: flatMap doesn't remove duplicates.
 */
const KEY_FACT = {
  section: 'decisions',
  content: 'Orders carry an idempotency key; the retry delay is not raised.',
  reason: 'A longer delay would make every real outage worse for the shops.',
  supersedes: RETRIES_STAY,
} as const;
/**
 * If the meeting stops before the release is settled, there is no reason yet. The fullest outcome
 * replaces the empty one with the two dates and leaves the content alone, so FACTS has this
 * content twice, with different reasons.
 */
const COLUMN_FACT = {
  section: 'activeWork',
  content: 'Mira moves the retry worker off the shared database and adds the unique column.',
  reason: '',
  supersedes: '',
} as const;

/**
 * Those of the sample meeting and of the earlier ones. The sample meeting may be stopped at any time, so
 * it has several: the first one counts whose line was said.
 */
export const WRITE_UPS: readonly WriteUp[] = [
  {
    quote: startOf(RELEASE_LINE),
    analysis: {
      summary: `${KEY_CHOSEN} The column goes out with Tuesday’s release.`,
      shortSummary: 'Orders get an idempotency key; the retry delay stays as it is.',
      decisions: [
        KEY_DECISION,
        {
          decision: 'The unique column ships with Tuesday’s release',
          context: '',
          participants: ['Henrik Dahl', 'Mira Solberg'],
          affectsUser: true,
        },
      ],
      actions: [
        { ...COUNT_ACTION, deadline: 'Thursday', context: 'The clean-up may take until then.' },
      ],
      topics: [DOUBLED_TOPIC],
      openQuestions: [COUNT_QUESTION],
      nextSteps: [{ text: 'Release the column on Tuesday', affectsUser: true }],
    },
    entries: [
      KEY_FACT,
      {
        ...COLUMN_FACT,
        reason: 'It goes out with Tuesday’s release; the clean-up may take until Thursday.',
      },
    ],
  },
  {
    quote: startOf(KEY_CHOSEN_LINE),
    analysis: {
      summary: KEY_CHOSEN,
      shortSummary: 'Orders get an idempotency key; the retry delay stays as it is.',
      decisions: [KEY_DECISION],
      actions: [COUNT_ACTION],
      topics: [DOUBLED_TOPIC],
      openQuestions: [COUNT_QUESTION],
      nextSteps: [],
    },
    entries: [KEY_FACT, COLUMN_FACT],
  },
  {
    quote: startOf(TOPIC_LINE),
    analysis: {
      summary: `${ORDERS_DOUBLED} A longer retry delay or an idempotency key for each order would prevent that. The meeting ended before one was chosen.`,
      shortSummary: 'Ended before anything was decided about the orders that were sent twice.',
      decisions: [],
      actions: [],
      topics: [DOUBLED_TOPIC],
      openQuestions: [{ text: 'A longer retry delay, or an idempotency key?', affectsUser: true }],
      nextSteps: [],
    },
    entries: [],
  },
  {
    quote: PAGE_WANTED.lines.at(-1)?.[1] ?? '',
    analysis: {
      summary:
        'The warehouse can’t tell a second attempt of the retry worker from a new order. Two ways to mend that are on the table: a key that stays the same over all attempts, or a longer delay between them. Until one is chosen the retries stay as they are.',
      shortSummary: 'Retries stay as they are until there is a way to recognise a second attempt.',
      decisions: [
        {
          decision: 'The retries stay as they are: thirty seconds apart, five attempts at most',
          context: 'Until it is clear how the warehouse recognises a second attempt.',
          participants: ['Henrik Dahl', 'Callum Reid', 'Mira Solberg'],
          affectsUser: true,
        },
      ],
      actions: [
        {
          action: 'Put the key and the longer delay side by side on a page',
          owner: 'Mira Solberg',
          deadline: 'the next day',
          context: '',
          affectsUser: true,
        },
        {
          action: 'Write a ticket for the idempotency key',
          owner: 'Callum Reid',
          deadline: '',
          context: '',
          affectsUser: false,
        },
      ],
      topics: [{ name: 'Retries', summary: 'How the warehouse could recognise a second attempt.' }],
      openQuestions: [{ text: 'A key for each order, or a longer delay?', affectsUser: true }],
      nextSteps: [],
    },
    entries: [],
  },
  {
    quote: COUNT_WANTED.lines.at(-1)?.[1] ?? '',
    analysis: {
      summary:
        'Neither the longer retry delay nor the idempotency key is chosen yet: first the duplicates in the retry worker’s new table have to be counted. Whoever is on call may pause the worker without asking.',
      shortSummary: 'The duplicates are counted before anything changes about the retries.',
      decisions: [
        {
          decision: 'Nothing changes about the retries before the duplicates are counted',
          context: 'The key needs a unique column, and nobody knows how many duplicates there are.',
          participants: ['Henrik Dahl', 'Mira Solberg'],
          affectsUser: true,
        },
        {
          decision:
            'Whoever is on call pauses the retry worker and says so in the incidents channel',
          context: 'Last time Callum waited an hour for an answer.',
          participants: ['Henrik Dahl', 'Callum Reid'],
          affectsUser: false,
        },
      ],
      actions: [
        {
          action: 'Write a ticket for counting the duplicates',
          owner: 'Mira Solberg',
          deadline: 'the same day',
          context: '',
          affectsUser: true,
        },
      ],
      topics: [
        { name: 'Retries', summary: 'What speaks against the longer delay, and against the key.' },
        { name: 'Pausing the retry worker', summary: 'Who may do it at night.' },
      ],
      openQuestions: [{ text: 'How many duplicates are in the table?', affectsUser: true }],
      nextSteps: [{ text: 'Choose once the duplicates are counted', affectsUser: true }],
    },
    entries: [
      {
        section: 'decisions',
        content: RETRIES_STAY,
        reason: 'The idempotency key needs a unique column.',
        supersedes: '',
      },
      {
        section: 'team',
        content: 'Whoever is on call may pause the retry worker without asking.',
        reason: 'Waiting for an answer cost an hour.',
        supersedes: '',
      },
    ],
  },
  {
    quote: SCRIPT[0]?.text.slice(0, 17) ?? '',
    analysis: {
      summary:
        'It was to be about the order service, and ended before there was anything to decide.',
      shortSummary: 'Ended before anything was decided.',
      decisions: [],
      actions: [],
      topics: [],
      openQuestions: [],
      nextSteps: [],
    },
    entries: [],
  },
];

/** Everything that the project memory may have learnt from these meetings. */
export const FACTS = WRITE_UPS.flatMap(({ entries }) => entries);

/** The summaries of the earlier meetings, by their ids. */
export const EARLIER_SUMMARIES: ReadonlyMap<string, string | undefined> = new Map(
  EARLIER_MEETINGS.map(({ id, lines }) => {
    // Compares the whole last line, which is why the quotes of earlier meetings aren't shortened
    // as those from the script are. With a quote cut to 15 characters, a longer last line would
    // find nothing. A meeting without lines compares undefined with strings and finds nothing
    // either.
    const writeUp = WRITE_UPS.find(({ quote }) => quote === lines.at(-1)?.[1]);
    // A meeting without a write-up still gets its id into the map, with undefined as its summary.
    // So has() tells whether the meeting is known, and get() alone can't.
    return [id, writeUp?.analysis.shortSummary];
  }),
);
