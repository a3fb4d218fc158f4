/*
 * Supplies the history of a small sample repository as plain data, which makeSampleRepository
 * commits in the order of the list. Two templates write the settings and the worker, so the
 * worker's two versions differ only in how they make the request. Answers about the code depend on
 * the wording here: cardAnswers.ts searches for delaySeconds and request_id and explains the lines
 * that it recognises.
 */
import { CALLUM, daysAgo, MIRA } from '../services/people.ts';

/**
 * The files are written over what earlier commits left, so a commit lists just what it adds or
 * replaces and can't delete anything. The second one in COMMITS, for example, has only
 * docs/on-call.md.
 */
export interface SampleCommit {
  readonly author: string;
  readonly date: Date;
  readonly message: string;
  /** Complete files by their paths. */
  readonly files: Readonly<Record<string, string>>;
}

/**
 * The argument must bring its own comment signs, since it lands inside an object literal.
 * delaySeconds needs a line of its own: MEANINGS in cardAnswers.ts recognises it only at the start
 * of a line's text.
 */
const settings = (comment: string) => `/** How the worker tries again. */
export const RETRY = {
  ${comment}
  delaySeconds: 30,
  maxAttempts: 5,
} as const;
`;

/**
 * The request goes in as it is, so it has to bring its own indent of four spaces and declare
 * answer, which the template reads right after it.
 */
const worker = (request: string) => `import { RETRY } from './retrySettings.ts';
import { sendToWarehouse } from './warehouse.ts';

/** Sends an order until the warehouse takes it. */
export async function retryOrder(order: Order): Promise<void> {
  for (let attempt = 1; attempt <= RETRY.maxAttempts; attempt += 1) {
${request}
    if (answer.ok) return;
    await wait(RETRY.delaySeconds);
  }
}
`;

/** The code that the sample meeting is about, oldest commit first. */
export const COMMITS: readonly SampleCommit[] = [
  {
    author: CALLUM.name,
    date: daysAgo(220, 15, 40),
    message: 'Retry worker: send orders again when the warehouse does not answer',
    files: {
      'README.md':
        '# Order service\n\nTakes the shops’ orders and hands them to the warehouse.\n\n- `src/retryWorker.ts` sends failed orders again.\n- `migrations/` holds the tables, in order.\n',
      'src/retrySettings.ts': settings('// The warehouse usually answers within ten.'),
      'src/retryWorker.ts': worker('    const answer = await sendToWarehouse(order);'),
      'src/warehouse.ts': `/** The warehouse gives up on a request after 60 seconds. */
export async function sendToWarehouse(order: Order, requestId?: string): Promise<Answer> {
  return await post('/orders', { order, requestId });
}
`,
    },
  },
  {
    author: CALLUM.name,
    date: daysAgo(5, 10, 10),
    message: 'Whoever is on call may pause the retry worker',
    files: {
      'docs/on-call.md':
        '# On call\n\nWhen the retry worker runs wild, pause it and say so in #incidents. Nobody has to be asked first.\n\n    kubectl scale deploy/retry-worker --replicas=0\n',
    },
  },
  {
    author: MIRA.name,
    date: daysAgo(4, 16, 5),
    message: 'ORD-418: table for retry attempts in the worker’s own database',
    files: {
      'migrations/012_order_attempts.sql': `-- request_id stays the same over all attempts of an order. Not unique yet: old rows have duplicates.
create table order_attempts (
  order_id   bigint not null,
  request_id text not null,
  attempted  timestamptz not null,
  outcome    text
);
`,
      'src/retryWorker.ts': worker(
        '    const answer = await sendToWarehouse(order, order.requestId);\n    await recordAttempt(order, answer);',
      ),
    },
  },
];
