/*
 * Answers questions about a card, and requests for more detail, from a list of topics. Each topic
 * pairs a pattern for the question with one search and a function that turns the search's result
 * into the reply. If the search tool is offered and no tool is forced, the first turn calls it,
 * the second delivers the reply and the third ends the run.
 */
import { asRecord, parseJson, recordsOf, textField } from '../../src/shared/input.ts';
import type { ModelAnswer, PreparedAnswer } from '../models/answers.ts';
import { NO_MODEL_SECTION } from '../models/preparedAnswers.ts';

/**
 * What a model makes of a question about a card of the sample meeting, and of a request for more
 * detail.
 */
const TOPICS: readonly {
  readonly question: RegExp;
  readonly search: string;
  readonly args: Readonly<Record<string, string>>;
  /**
   * Takes the parsed search result, but also runs when no search was possible, so the reply has to
   * make sense without any finds. What it returns becomes the arguments of emit_card_reply
   * unchanged.
   */
  reply(found: unknown): Readonly<Record<string, unknown>>;
}[] = [
  {
    question: /^detail$/,
    search: 'search_confluence',
    args: { query: 'retry worker' },
    reply: (found) => ({
      sections: [
        {
          heading: 'Step by step',
          items: [
            'An order reaches the warehouse, which takes longer than 30 seconds to answer.',
            'The worker sends the order again, five times at most. Each attempt is a row in its new table.',
            'The warehouse sees a new order each time, unless the request’s id tells it otherwise.',
          ],
        },
        ...recordsOf(asRecord(found)['documents'])
          .slice(0, 1)
          .map((page) => ({
            heading: 'Further reading',
            items: [`“${textField(page, 'title')}”`],
          })),
      ],
    }),
  },
  {
    question: /\b(?:duplicates?|constraint|unique|count)\b/i,
    search: 'search_confluence',
    args: { query: 'orders sent to the warehouse twice' },
    // Names one page at most. If the search found none, that section is left out and the query
    // still stands by itself.
    reply: (found) => ({
      content: 'Duplicates are attempts that share their request.',
      sections: [
        { heading: 'Count them', items: [COUNT] },
        ...recordsOf(asRecord(found)['documents'])
          .slice(0, 1)
          .map((page) => ({ items: [`It is step 2 of “${textField(page, 'title')}”.`] })),
        NO_MODEL_SECTION,
      ],
    }),
  },
  {
    question: /\b(?:tickets?|jira|idempoten\w*)\b/i,
    search: 'search_jira',
    args: { query: 'idempotency key' },
    reply(found) {
      const tickets = recordsOf(asRecord(found)['tickets']).map(
        (ticket) => `**${textField(ticket, 'key')}** ${textField(ticket, 'summary')}`,
      );
      return {
        content: tickets.length > 0 ? 'There is a ticket for it.' : 'I found no ticket for it.',
        sections: [
          ...(tickets.length > 0 ? [{ heading: 'In Jira', items: tickets.slice(0, 3) }] : []),
          { heading: 'In the table', items: ['`request_id` is filled already, nothing reads it.'] },
          NO_MODEL_SECTION,
        ],
      };
    },
  },
];

/**
 * May stand below TOPICS because reply reads it only when a question arrives. Used directly as a
 * value in the list, it would throw while the module loads.
 */
const COUNT = `\`\`\`sql
select request_id, count(*) from order_attempts
group by request_id having count(*) > 1;
\`\`\``;

/** Answers below cards about the sample meeting, using what the tools find. */
export const cardChatAnswers: PreparedAnswer = ({
  tools,
  forcedTool,
  userTexts,
  toolResults,
}): ModelAnswer | undefined => {
  const emit = [...tools, forcedTool].find((name) => name?.endsWith('emit_card_reply'));
  if (!emit) return undefined;
  // A prompt without a question counts as a request for detail, which the first topic matches.
  const question = /\nThe engineer asks: ([^\n]*)/.exec(userTexts.join('\n'))?.[1] ?? 'detail';
  // The order of TOPICS decides. "Is there a ticket for the duplicates?" fits two patterns and
  // gets the answer about duplicates, which comes first.
  const topic = TOPICS.find((one) => one.question.test(question));
  if (!topic) return undefined;
  const search = tools.find((name) => name.endsWith(topic.search));
  if (search && toolResults.length === 0 && !forcedTool) {
    return { calls: [{ name: search, args: topic.args }] };
  }
  // Nobody reads this result, because the run is over.
  if (toolResults.length > 1) return { text: '' };
  return { calls: [{ name: emit, args: topic.reply(parseJson(toolResults[0] ?? '')) }] };
};
