/*
 * Answers requests for a briefing from fixed texts, chosen by the meeting's title in the prompt.
 * For the order service it first asks for a Jira search if that tool is offered; other meetings
 * get their briefing at once. It keeps no state: the tool results so far tell it which turn this
 * is. What the prompt reports about the project and the last meeting replaces the fixed texts,
 * section by section.
 */
import type { BRIEFING_SECTION_KEYS } from '../../src/core/tools/deliveries/briefingSections.ts';
import { asRecord, parseJson, recordsOf, textField } from '../../src/shared/input.ts';
import { ORDER_SERVICE } from '../calendar/sampleCalendar.ts';
import type { ModelAnswer, PreparedAnswer } from '../models/answers.ts';
import { NO_MODEL } from '../models/preparedAnswers.ts';
import { FACTS } from './writeUps.ts';

type Briefing = Readonly<
  Partial<Record<(typeof BRIEFING_SECTION_KEYS)[number], readonly string[]>>
>;

const NOTHING = ['Nothing notable.'];

/** By the titles in the sample calendar. */
const BRIEFINGS: Readonly<Record<string, Briefing>> = {
  [ORDER_SERVICE.title]: {
    headsUp: [
      'Forty orders reached the warehouse twice last night. The retry worker sent them again.',
    ],
    openThreads: [
      'A longer retry delay or an idempotency key for each order: nobody has decided yet.',
    ],
    recentActivity: ['Callum paused the retry worker; no customer was charged twice.'],
    context: ['Orders reach the warehouse through one queue; a worker retries failed ones.'],
  },
  'Payment module: refund rules': {
    headsUp: ['Priya wants a yes or no on partial refunds.'],
    openThreads: ['Who pays for the way back when only a part is refunded?'],
    context: ['Priya owns the payment module.'],
  },
  'Design of the order list': {
    headsUp: ['The question is how the list shows an order that was sent twice.'],
    openThreads: ['Does the order desk see both attempts, or one line with a note?'],
    context: ['The order desk works with this list all day.'],
  },
  'One-to-one with Henrik': {
    headsUp: ['The invite says nothing. The move of the retry worker is a likely topic.'],
  },
  'Warehouse interface': {
    headsUp: ['Callum wants to shorten its time-out. The retry worker relies on it.'],
    openThreads: ['What may the worker expect when the warehouse doesn’t answer?'],
    context: ['The warehouse can’t tell a second attempt from a new order.'],
  },
};

/**
 * Prepares the meetings in the sample calendar: from the last meeting of a series, and from Jira if
 * that is available.
 */
export const briefingAnswers: PreparedAnswer = ({
  tools,
  forcedTool,
  userTexts,
  toolResults,
}): ModelAnswer | undefined => {
  const emit = [...tools, forcedTool].find((name) => name?.endsWith('emit_briefing'));
  const prompt = userTexts.join('\n');
  // The title is the rest of its line and has to equal a key of BRIEFINGS to the letter. A meeting
  // with another title gets undefined.
  const title = /## Upcoming Meeting\n\n\*\*Title:\*\* (.*)/.exec(prompt)?.[1] ?? '';
  const briefing = BRIEFINGS[title];
  if (!emit || !briefing) return undefined;
  const search = tools.find((name) => name.endsWith('search_jira'));
  const isAboutOrders = title === ORDER_SERVICE.title;
  if (isAboutOrders && search && toolResults.length === 0 && !forcedTool) {
    return { calls: [{ name: search, args: { query: 'retry worker' } }] };
  }
  // Delivering the briefing adds a result too. Without this check, the next turn would deliver the
  // same briefing again.
  if (toolResults.at(-1)?.startsWith('Briefing delivered')) return { text: '' };
  const tickets = recordsOf(asRecord(parseJson(toolResults[0] ?? ''))['tickets']).map(
    (ticket) => `${textField(ticket, 'key')}: ${textField(ticket, 'summary')}`,
  );
  // Later entries win. The one-to-one with Henrik has only headsUp, so without news in the prompt
  // its openThreads and recentActivity stay NOTHING, and its context is just NO_MODEL. continuity
  // comes last, so what the last meeting left replaces both the fixed texts and the project
  // memory.
  const args = {
    recentActivity: NOTHING,
    openThreads: NOTHING,
    headsUp: NOTHING,
    ...briefing,
    context: [...(briefing.context ?? []), NO_MODEL],
    keyItems: tickets.length > 0 ? tickets : NOTHING,
    ...(isAboutOrders && whatIsKnown(prompt)),
    ...continuity(prompt),
  };
  return { calls: [{ name: emit, args }], usage: { input: 3200, output: 240 } };
};

/**
 * Returns what the project memory knows by now about the orders. It counts if the last meeting left
 * nothing, because it was stopped early.
 */
function whatIsKnown(prompt: string): Briefing {
  // The two names on the left follow the order of the section names on the right. A fact counts
  // only if the prompt has it after a dash, and the set drops repeated ones.
  const [decided, underway] = (['decisions', 'activeWork'] as const).map((wanted) => [
    ...new Set(
      FACTS.flatMap(({ section, content }) =>
        section === wanted && prompt.includes(`- ${content}`) ? content : [],
      ),
    ),
  ]);
  // An empty list would wipe out the fixed text when it is spread over it, so the key is left out
  // instead.
  return {
    ...(decided?.[0] && { recentActivity: decided }),
    ...(underway?.[0] && { openThreads: underway }),
  };
}

/** Returns what the last meeting of the series decided and left open. */
function continuity(prompt: string): Briefing {
  // Takes the dashed lines between the label and the next blank line, without their dashes. A
  // label that the prompt doesn't have gives an empty list.
  const [left, decided] = ['Action items left', 'Decisions'].map((label) =>
    (prompt.split(`**${label}:**\n`)[1]?.split('\n\n')[0] ?? '')
      .split('\n')
      .filter((line) => line.startsWith('- '))
      .map((line) => line.slice(2)),
  );
  // Decisions alone change nothing here: without an open item, the result of whatIsKnown stays in
  // place.
  if (!left?.[0]) return {};
  return {
    headsUp: [`Left from last time: ${left[0]}`],
    openThreads: left,
    ...(decided?.[0] && { recentActivity: decided }),
  };
}
