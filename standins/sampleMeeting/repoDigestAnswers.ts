/*
 * Returns a fixed digest when the schema asks for `archDigest` and the prompt mentions the retry
 * worker, and an empty object when it doesn't mention it.
 */
import type { PreparedAnswer } from '../models/answers.ts';

const DIGEST = {
  archDigest:
    'The order service takes the shops’ orders and hands them to the warehouse (TypeScript, PostgreSQL). `src/retryWorker.ts` sends failed orders again, by `src/retrySettings.ts`; `migrations/` holds the tables.',
  repoMap: [
    'order-service (takes orders, hands them to the warehouse)',
    '- src/: the retry worker, its settings, the warehouse’s client',
    '- migrations/: the tables, in order',
    '- docs/: what to do on call',
  ].join('\n'),
};

/** What a model makes of the sample repository. There is no digest of any other. */
export const repoDigestAnswers: PreparedAnswer = ({ schema, userTexts }) => {
  // `Object(undefined)` is an empty object, so a request without a schema gets undefined here,
  // whereas `in` on undefined would throw.
  if (!('archDigest' in Object(schema?.['properties']))) return undefined;
  if (!userTexts.join('\n').includes('retryWorker')) return { text: '{}' };
  return { text: JSON.stringify(DIGEST), usage: { input: 2400, output: 180 } };
};
