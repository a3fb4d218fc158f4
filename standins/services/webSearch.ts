/*
 * Answers web searches on one path from a fixed list of results, ranked by how many words of the
 * query each one matches.
 */
import type { HttpReply, SeenRequest } from '../models/scriptedServer.ts';
import { hasWords } from './queries.ts';
import { SAMPLE_TOKENS } from './sampleKeys.ts';

const RESULTS = [
  {
    title: 'Idempotency keys explained',
    url: 'https://api-patterns.example/idempotency-keys',
    description:
      'A client sends the same key with every attempt of one request. The server stores the first answer under it and gives that answer again.',
  },
  {
    title: 'Retry with backoff: choosing a delay',
    url: 'https://resilience.example/retry-delay',
    description:
      'A retry delay must be longer than the time-out of the first attempt, or both attempts can succeed.',
  },
  {
    title: 'Adding a unique constraint to a table with duplicates',
    url: 'https://sql-notes.example/unique-constraint-duplicates',
    description:
      'Count the duplicates, keep the oldest row of each, then build the unique index without locking the table.',
  },
  {
    title: 'Exactly once, at least once: delivery in message queues',
    url: 'https://queues.example/delivery-guarantees',
    description:
      'Most queues deliver at least once. Idempotent consumers make a second delivery harmless.',
  },
];

/** Each word counts separately, as on the real web. */
export function answerWebSearch({ path, query, headers }: SeenRequest): HttpReply | undefined {
  if (path !== '/res/v1/web/search') return undefined;
  // The token is checked before the query is read, and a wrong or absent one gets 422, not 401.
  if (headers['x-subscription-token'] !== SAMPLE_TOKENS.brave) {
    const error = { code: 'SUBSCRIPTION_TOKEN_INVALID', status: 422 };
    return { status: 422, body: { type: 'ErrorResponse', error } };
  }
  // Drops words of up to three letters, which would match too much: "how to add a unique index"
  // leaves `unique` and `index`. An empty query leaves no words, and so no results.
  const words = (query.get('q') ?? '').split(/\s+/).filter((word) => word.length > 3);
  // One point for each word of the query that the title and description match together.
  const hits = ({ title, description }: (typeof RESULTS)[number]) =>
    words.filter((word) => hasWords(`${title} ${description}`, word)).length;
  // Results without a hit are left out. The sort is stable, so equal scores keep the order of the
  // list.
  const results = RESULTS.filter((result) => hits(result) > 0)
    .toSorted((a, b) => hits(b) - hits(a))
    .slice(0, Number(query.get('count') ?? 20));
  return { status: 200, body: { type: 'search', web: { type: 'search', results } } };
}
