/*
 * Plays a model that works on one ticket, through a fixed list of turns. It keeps no state between
 * calls: the number of tool results tells which turn is due, so each call of a turn must bring
 * exactly one result before the next turn. A prompt about something else, another repository or a
 * run without the question tool gets undefined. The text after the last turn depends on how the
 * commit went.
 */
import type { PreparedAnswer, ToolCall } from '../models/answers.ts';
import { NO_MODEL } from '../models/preparedAnswers.ts';

/** The sample people's ticket that shows how the agent works. */
const CODING_TICKET = 'ORD-423';

/**
 * Also the mark of an interrupted run: if the prompt already contains this path, only the last
 * turn is left to do.
 */
const MIGRATION = 'migrations/013_unique_request.sql';

const PLAN =
  'I’ll count the duplicate requests and remove them in a new migration, then make the column unique. Whatever the request doesn’t say, I’ll look up in the ticket and in your last order-service meetings.';

/**
 * With `first`, a row goes if another row of the same request has an earlier time: of attempts at
 * 10:00 and 10:05, the one at 10:05 is deleted. With `last` the comparison turns round. The delete
 * must precede the constraint, which can't be added while duplicates exist.
 */
const migration = (kept: string) => `-- ${CODING_TICKET}: one row a request.
-- Of each pair the ${kept} attempt stays.
delete from order_attempts a using order_attempts b
 where a.request_id = b.request_id and a.attempted ${kept === 'first' ? '>' : '<'} b.attempted;

alter table order_attempts add constraint one_request unique (request_id);
`;

interface Turn {
  readonly text?: string;
  /**
   * Never empty in `WORK`, since the loop in `codingAnswers` advances by this length.
   */
  readonly calls: readonly ToolCall[];
}

/** What a model would do, turn by turn. `results` contains the answers of its tools. */
const WORK: readonly ((results: readonly string[]) => Turn)[] = [
  () => ({
    calls: [
      { name: 'get_jira_ticket', args: { key: CODING_TICKET } },
      { name: 'search_past_meetings', args: { query: 'unique request column' } },
    ],
  }),
  () => ({
    text: 'The table is `order_attempts`. I look at how it is filled before I touch it.',
    calls: [
      { name: 'bash', args: { command: 'ls migrations && grep -rn request src | head -20' } },
      { name: 'read_file', args: { path: 'migrations/012_order_attempts.sql' } },
    ],
  }),
  () => ({
    text: 'Old rows have duplicates, and nobody has said which one counts.',
    calls: [
      {
        name: 'ask_zarn',
        args: {
          question: 'Which attempt of a pair should stay in the table?',
          options: ['The first', 'The last'],
          recommendation: 'The first, since the warehouse has packed it.',
        },
      },
    ],
  }),
  (results) => ({
    calls: [
      {
        name: 'write_file',
        args: {
          path: MIGRATION,
          content: migration(/last/i.test(results.at(-1) ?? '') ? 'last' : 'first'),
        },
      },
      {
        name: 'edit_file',
        args: {
          path: 'README.md',
          old_string: 'holds the tables, in order.',
          new_string: 'holds the tables, in order. A request has one row.',
        },
      },
    ],
  }),
  () => ({
    text: 'The migration is written. I’d like to try it on the development database.',
    calls: [{ name: 'bash', args: { command: `migrate deploy ${MIGRATION}` } }],
  }),
  () => ({
    calls: [
      { name: 'bash', args: { command: `grep -c 'unique (request_id)' ${MIGRATION}` } },
      { name: 'commit', args: { message: `${CODING_TICKET}: one row a request` } },
    ],
  }),
];

/**
 * Any result that doesn't start with `Committed` is quoted as the reason, so a refused commit
 * isn't reported as done.
 */
const doneOf = (commit = '') =>
  commit.startsWith('Committed') ? DONE : `The migration is written, but not committed: ${commit}`;

const DONE = `The duplicates are removed in \`${MIGRATION}\`, and the column is unique from then on. It is committed on this branch. I relied on ${CODING_TICKET} and on what you decided in the last meetings. I have not seen it run on a database.`;

const USAGE = { input: 4200, output: 350 };

/** Works on the ticket, and on nothing else that somebody asks for. */
export const codingAnswers: PreparedAnswer = ({ tools, system, userTexts, toolResults }) => {
  const prompt = userTexts.join('\n');
  if (!asksForTicket(prompt)) return undefined;
  // Comes before the check of the tools, so a plan can be given in a request that offers none.
  if (prompt.includes("Write Kelvo's plan for")) {
    return prompt.includes('repo order-service') ? { text: `${PLAN}\n\n${NO_MODEL}` } : undefined;
  }
  if (!tools.some((name) => name.endsWith('ask_zarn'))) return undefined;
  if (!system.includes('/order-service/')) return undefined;
  // An interrupted run continues from what is there.
  const left = prompt.includes(MIGRATION) ? WORK.slice(-1) : WORK;
  // Counts the results that the turns so far account for. The turns make 2, 2, 1, 2, 1 and 2
  // calls, so five results lead to the fourth turn, and ten to the closing text.
  let answered = 0;
  for (const turn of left) {
    // A turn sees only what came before it. The fourth one relies on this: its last result is the
    // answer to the question of which attempt stays.
    const results = toolResults.slice(0, answered);
    const { calls } = turn(results);
    if (answered === toolResults.length) return { ...turn(results), usage: USAGE };
    answered += calls.length;
  }
  return { text: `${doneOf(toolResults.at(-1))}\n\n${NO_MODEL}`, usage: USAGE };
};

/**
 * Returns whether a prompt is about the ticket, which may be given separately or only in the engineer's
 * words. What they say later, in the same session, is something else.
 */
function asksForTicket(prompt: string): boolean {
  if (/^.+ now says: "/m.test(prompt)) return false;
  // Only the first paragraph counts, so a ticket in the log of earlier steps is ignored.
  const [request = ''] = prompt.split('\n\n', 1);
  // A ticket given separately wins over the words: `Do it like ORD-423` with the ticket ORD-430 is
  // about ORD-430.
  const [, ticket = request] = /^(?:Ticket: |<ticket key=")([\w-]+)/m.exec(request) ?? [];
  // Finds `ord-423` too, but not ORD-4231, where no word ends after the 3.
  return new RegExp(`\\b${CODING_TICKET}\\b`, 'i').test(ticket);
}
