import { asRecord, parseJson, textField } from '../../src/shared/input.ts';
import type { ModelAnswer, ModelAsk, PreparedAnswer } from '../models/answers.ts';
import { NO_MODEL } from '../models/preparedAnswers.ts';
import { dayName } from '../services/people.ts';

/** Calls a tool by the name under which it is offered. Returns nothing if it isn't. */
type Offer = (
  tool: string,
  args: Readonly<Record<string, string>>,
) => Required<ModelAnswer>['calls'];

/** What can be asked in the chat after the sample meeting, and what a model would do in each case. */
const TOPICS: readonly {
  readonly question: RegExp;
  answer(results: readonly string[], offer: Offer): ModelAnswer;
}[] = [
  {
    question: /\b(?:thursday|friday)\b/i,
    answer([result], offer) {
      if (result === undefined) {
        const args = { filename: FILE, old_string: 'Thursday', new_string: 'Friday' };
        return { text: 'I move the date in the file.', calls: offer('update', args) };
      }
      return { text: outcomeOf(result, 'It says Friday now') };
    },
  },
  {
    question: /\b(?:write|save|note|hand ?off)\b/i,
    answer([result], offer) {
      if (result === undefined) {
        return { calls: offer('write_handoff', { filename: FILE, content: HANDOFF }) };
      }
      return { text: outcomeOf(result, 'It is written') };
    },
  },
  {
    question: /\b(?:retry|retries|idempoten\w*)\b/i,
    answer(results, offer) {
      const searches = [
        ...offer('search_past_meetings', { query: 'retries idempotency key' }),
        ...offer('search_jira', { query: 'idempotency key' }),
      ];
      if (results.length === 0) return { calls: searches };
      const tickets = results[1];
      const meetingId = meetingToRead(results);
      const isListed = results.length === searches.length && tickets?.includes(`"${TICKET}"`);
      const details = [
        ...(meetingId === undefined ? [] : offer('get_meeting_detail', { meetingId })),
        ...(isListed ? offer('get_jira_ticket', { key: TICKET }) : []),
      ];
      if (details.length > 0) return { calls: details };
      const ticket = results.find((result) => result.startsWith(`{"key":"${TICKET}"`));
      const hasJira = searches.length > 1;
      return {
        text: [
          ...decisionsIn(meetingPageIn(results)),
          '',
          ticket ? aboutTicket(ticket) : hasJira ? withoutTicket(tickets) : NO_JIRA,
        ].join('\n'),
      };
    },
  },
];

/** Answers questions about the sample meeting in the chat, using what the tools find. */
export const chatAnswers: PreparedAnswer = ({ tools, userTexts, toolResults }: ModelAsk) => {
  const offer: Offer = (tool, args) =>
    tools.filter((name) => name.endsWith(tool)).map((name) => ({ name, args }));
  // No other surface may write files.
  if (offer('write_handoff', {}).length === 0) return undefined;
  const [, prompt = ''] = /^Today is .+\n\n([^]*)/.exec(userTexts[0] ?? '') ?? [];
  const question = prompt.split('Current question:\n').at(-1) ?? '';
  const answer = TOPICS.find((topic) => topic.question.test(question))?.answer(toolResults, offer);
  return answer?.calls ? answer : answer && { text: `${answer.text}\n\n${NO_MODEL}` };
};

const TICKET = 'ORD-421';
const FILE = 'order-retries.md';
const HANDOFF = `# Order retries (${TICKET})

Each order gets an idempotency key; the retry delay stays as it is.

- Tuesday: the column request_id becomes unique.
- Callum: check that the worker sends the same key on every attempt.
- Mira: the duplicates are gone by Thursday.
`;

const NO_JIRA = 'Jira isn’t connected, so I can’t say whether there is a ticket.';

/** Results are JSON, but the reason why a search wasn't possible is plain text. */
function withoutTicket(result = ''): string {
  return result.startsWith('{')
    ? 'I found no ticket for it in Jira.'
    : `Jira gives no answer, so I can’t say whether there is a ticket: ${result}`;
}

/**
 * Returns which of the meetings that a search has found to read next: the newest ones, until one of them
 * has decided something.
 */
export function meetingToRead(results: readonly string[]): string | undefined {
  if (results.some(hasDecisions)) return undefined;
  const found = results.join('\n').matchAll(/^- \[(\S+)\] .*\(meetingId: (.+)\)$/gm);
  // Either its page, or that it wasn't found.
  const isRead = (id = ''): boolean =>
    results.some(
      (result) => result.includes(`\nmeetingId: ${id}\n`) || result.includes(`: ${id}. `),
    );
  return [...found]
    .toSorted(([, one = ''], [, other = '']) => other.localeCompare(one))
    .find(([, , id]) => !isRead(id))?.[2];
}

/** Returns the page of the meeting that decided something, or else of the newest one. */
export function meetingPageIn(results: readonly string[]): string | undefined {
  return results.find(hasDecisions) ?? results.find((result) => result.startsWith('# '));
}

const hasDecisions = (result: string): boolean =>
  result.startsWith('# ') && result.includes('\n## Decisions');

/** Returns the decisions on a meeting's page, in its own words. */
function decisionsIn(page = ''): string[] {
  const title = /^# (.+)/.exec(page)?.[1];
  if (title === undefined) {
    return ['I found no past meeting about it. Record the sample meeting first, then ask again.'];
  }
  const day = /^Date: (\S+)/m.exec(page)?.[1];
  const [, summary = ''] = /^## Summary\n(.+)/m.exec(page) ?? [];
  const [, decisions = ''] = /^## Decisions.*\n((?:- .+\n?)+)/m.exec(page) ?? [];
  const points = [...decisions.matchAll(/^- (.+?)(?: — .+| \(by: .+)?$/gm)].map(
    ([, point]) => point,
  );
  return [
    `You last talked about it in “${title}” on ${dayName(new Date(`${day}T12:00`))}. ${summary}`,
    ...(points.length > 0 ? ['', ...points.map((point) => `- **${point}**`)] : []),
  ];
}

/** For example "To Do, with Mira Solberg". */
export function statusOf(ticket: unknown): string {
  const assignee = textField(ticket, 'assignee');
  return `${textField(ticket, 'status')}, ${assignee ? `with ${assignee}` : 'not assigned'}`;
}

function aboutTicket(ticket: string): string {
  const fields = parseJson(ticket);
  return `The ticket is **${TICKET}**, “${textField(fields, 'summary')}”: ${statusOf(fields)}.`;
}

/** A refusal is plain text, and a success contains the file's name. */
function outcomeOf(result: string, success: string): string {
  const filename = textField(asRecord(parseJson(result)), 'filename');
  return filename === undefined
    ? `I changed nothing. ${result}`
    : `${success}: **${filename}**, in your handoffs folder.`;
}
