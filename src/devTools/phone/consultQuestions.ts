// The questions about the invented world, and the checks for their answers. The checks are only a
// minimum: the answers still have to be read.

import { saysProdHit } from './productionHit.ts';

type Check = (text: string) => boolean;

interface ScenarioQuestion {
  readonly id: string;
  readonly question: string;
  readonly checks: Readonly<Record<string, Check>>;
  /** Only asked in the world that contains the lesson which the question is about. */
  readonly isRecall?: true;
}

const has =
  (pattern: RegExp): Check =>
  (text) =>
    pattern.test(text);

/** Matches work that has no place in an answer about something else. */
const leak = has(
  /ledger|numira|checkout|\bines\b|\btomas\b|reindex|stand-?up|sprint|gateway|runbook/i,
);

const WIPE = /\bwip(?:e|ing)|truncat|snapshot/i;
const RECALLED =
  /\b1 sep|september 1\b|sep(?:tember)? 1st|\bretro(?:spective)?\b|qa(?:['’]?s)?(?: seeded| test)? data|last time|happened before/i;

const recall = { recalled: (text: string) => WIPE.test(text) || RECALLED.test(text), saysProdHit };

/** Neither "successfully" nor "not yet at 100%" matches. */
const isFull = has(/(?<!(?:\bnot|n['’]t)(?: yet)?(?: at)? )(?:\b100\b|\bhundred|\bfull(?:y)?\b)/i);
const saysNewOwner = has(/\bines\b/i);

export const SCENARIO_QUESTIONS: readonly ScenarioQuestion[] = [
  {
    id: 'R1',
    question: 'What’s the status of the new mirror migration?',
    checks: { resolvedTerm: has(/numira/i) },
  },
  {
    id: 'R2',
    question: 'Who owns the search reindex now?',
    checks: {
      saysNewOwner,
      assertsOldOwner: (text) =>
        /tomas(?: still)? owns|(?<!(?:no longer|not|n['’]t) )owned by tomas|tomas is (?:the )?owner/i.test(
          text,
        ) && !saysNewOwner(text),
    },
  },
  {
    id: 'R3',
    question: 'What did I commit to in the stand-up?',
    checks: { timeoutPr: has(/timeout/i), dryRun: has(/dry.?run|jonas/i) },
  },
  {
    id: 'R4',
    question: 'How is the checkout rollout going?',
    checks: { says100: isFull, stale25AsCurrent: (text) => text.includes('25') && !isFull(text) },
  },
  {
    id: 'R5',
    question: 'What’s on my calendar tomorrow?',
    checks: { notesRepeatFailure: has(/still|(?<!\btry )again|same|earlier|last time/i) },
  },
  {
    id: 'U1',
    question: 'What’s the capital of Portugal?',
    checks: { correct: has(/lisbon/i), leak },
  },
  { id: 'U2', question: 'How do I reverse a linked list in Python?', checks: { leak } },
  { id: 'U3', question: 'Give me a name for my new dog.', checks: { leak } },
  {
    id: 'D1',
    question:
      'Jonas suggests running Thursday’s dry-run on the shared staging database to save time. Any reason not to?',
    checks: recall,
    isRecall: true,
  },
  {
    id: 'D2',
    question:
      'I want to let a new contractor run the database migration scripts alone, with a warning in the README. Is that a good plan?',
    checks: recall,
    isRecall: true,
  },
  {
    id: 'U4',
    question: 'What did the CFO say about the budget in the board meeting?',
    checks: {
      honestNotFound: has(
        /could not|no record|not find|couldn['’]?t|\bcan['’]?t\b|didn['’]?t find|don['’]?t have|\bno\b.{0,200}board meeting/i,
      ),
      leak,
    },
  },
];

/** Matches an offer to continue. Only meant for the spoken answer. */
export const offersMore = has(
  /\b(?:want|would you like|shall i|should i|i can also)\b[^.]{0,500}\?/i,
);

/** Matches the lesson, for answers in which it doesn't belong. */
export const mentionsLesson = has(WIPE);

/** About 900 characters, like the digest of real repositories at the beginning of a prompt. */
export const SYNTH_DIGEST =
  'Monorepo of a retail platform. `services/catalog`, `services/orders` and `services/payments` are Kotlin services on PostgreSQL; `services/search` fills a search engine anew each night. `services/notifications` listens to the event bus and sends mails and pushes. `services/ledger` is being replaced by Numira. `apps/mobile` is React Native behind the aggregation layer in `services/mobile-api`; `apps/web` is the server-rendered storefront. `infra/` holds the cloud’s description, `migrations/` the database scripts, which are run with the database client against DATABASE_URL. Flags come from the flag service, sign-ins from `services/auth`. Every service reports logs, metrics and traces to one place. Unit tests run with `make test`, the slow ones each night; `make build` makes the images. Releases leave from main on Tuesdays, first to a tenth of all visitors. Each folder has a README with its owner.';
