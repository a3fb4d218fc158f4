import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import type { UserId } from '../../../shared/ids.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import type { MobileUser } from '../answerPort.ts';
import { phoneUser } from '../phoneUser.ts';
import {
  PENDING_ROUTE,
  type QuestionDrainTrigger,
  readDispatchItems,
  readQuestion,
} from '../relay/protocol.ts';
import { TOOL_CLASS_NOTES } from './progressNotes.ts';
import { createQuestionRuns, type PendingQuestion, type QuestionRunsDeps } from './questionRuns.ts';

export interface QuestionConsumerDeps extends QuestionRunsDeps {
  readonly account: Pick<SignedInAccount, 'current' | 'getToken' | 'pageUser'>;
  readonly manager: { forUser(userId: UserId): Promise<MobileUser> };
  readonly telemetry?: TelemetrySink | undefined;
  /** "off" leaves failed questions to the next ring or poll, to measure one of them alone. */
  readonly retries?: 'off' | undefined;
}

export interface QuestionDrainOutcome {
  /** Whether the pending list was read. */
  readonly ok: boolean;
  /** Items of every kind. */
  readonly fetched: number;
  readonly claimed: number;
  readonly answered: number;
  readonly failed: number;
  /**
   * "IN_FLIGHT", "NO_TOKEN", "NO_USER", "NETWORK", "DRAIN_FAILED", or "HTTP_" followed by the status.
   */
  readonly errorCode?: string;
}

export interface QuestionConsumer {
  /**
   * Answers the phone's questions, one at a time. If it is called during a drain, it reports to the
   * phone that its new questions are queued, and one more drain follows. Never rejects.
   */
  drainOnce(trigger?: QuestionDrainTrigger): Promise<QuestionDrainOutcome>;
}

/** How long to wait before retrying a failure. Doubles each time, up to the interval of the poll. */
const RETRY_MS = 2000;
/** How quickly a change of account is noticed during an answer. */
const CHECK_MS = 500;
/** Finds what no ring has announced. */
export const QUESTION_CONSUMER_INTERVAL_MS = 300_000;

export function createQuestionConsumer(deps: QuestionConsumerDeps): QuestionConsumer {
  const { account, relay, manager, telemetry, retries, now = Date.now } = deps;
  const runs = createQuestionRuns(deps);
  let isDraining = false;
  let nextTrigger: QuestionDrainTrigger | undefined;
  let answering: { readonly userId: UserId; readonly rowId: string } | undefined;
  const shownAsQueued = new Set<string>();
  let retryMs = RETRY_MS;
  let retry: NodeJS.Timeout | undefined;

  async function readPending(userId: UserId) {
    const reply = await relay.get(userId, PENDING_ROUTE);
    if (!reply.ok) return { errorCode: reply.errorCode };
    const items = readDispatchItems(reply.json);
    const questions = items.flatMap(({ id: rowId, kind, payload }): PendingQuestion[] => {
      const question = kind === 'question' && rowId ? readQuestion(payload) : undefined;
      return question ? [{ rowId, question }] : [];
    });
    return { fetched: items.length, questions };
  }

  async function answerPending(
    userId: UserId,
    trigger: QuestionDrainTrigger,
  ): Promise<QuestionDrainOutcome> {
    const pending = await readPending(userId);
    if (!pending.questions) {
      tryAgainSoon(true);
      return failedDrain(pending.errorCode);
    }
    const user = await manager.forUser(userId);
    runs.keepTaken(user, pending.questions);
    let claimed = 0;
    const ends = { answered: 0, cancelled: 0, failed: 0, refused: 0, gaveUp: 0 };
    for (const question of pending.questions) {
      // Another account may have taken over while this one's last question was being answered.
      if (account.current()?.userId !== userId) break;
      answering = { userId, rowId: question.rowId };
      const result = await whileSignedIn(userId, runs.answer(question, user, trigger));
      answering = undefined;
      if (!result) break;
      if (result.claimed) claimed += 1;
      ends[result.end] += 1;
    }
    const open = ends.failed + ends.refused;
    tryAgainSoon(open > 0);
    return {
      ok: true,
      fetched: pending.fetched,
      claimed,
      answered: ends.answered,
      failed: open + ends.gaveUp,
    };
  }

  /**
   * The next account doesn't wait for the previous one's answers. They continue, but have no effect
   * here.
   */
  async function whileSignedIn<Result>(
    userId: UserId,
    work: Promise<Result>,
  ): Promise<Result | undefined> {
    let look: NodeJS.Timeout | undefined;
    const isGone = new Promise<undefined>((resolve) => {
      look = setInterval(() => {
        if (account.current()?.userId !== userId) resolve(undefined);
      }, CHECK_MS).unref();
    });
    try {
      return await Promise.race([work, isGone]);
    } finally {
      clearInterval(look);
    }
  }

  /** Somebody is waiting with the phone in hand, and there may be no ring when the relay is back. */
  function tryAgainSoon(isNeeded: boolean): void {
    clearTimeout(retry);
    if (!isNeeded) {
      retryMs = RETRY_MS;
      return;
    }
    if (retries === 'off') return;
    retry = setTimeout(() => void drainOnce('poll'), retryMs).unref();
    retryMs = Math.min(retryMs * 2, QUESTION_CONSUMER_INTERVAL_MS);
  }

  /** Shows the phone that its question was received, even if another one is being answered. */
  async function ackWhileBusy(trigger: QuestionDrainTrigger): Promise<void> {
    const userId = account.current()?.userId;
    if (!userId || answering?.userId !== userId) return;
    const { questions = [] } = await readPending(userId);
    for (const { rowId } of questions) {
      // What the drain has already reached is no longer waiting.
      if (!answering) return;
      if (rowId === answering.rowId || shownAsQueued.has(rowId)) continue;
      shownAsQueued.add(rowId);
      await runs.postStatus(userId, rowId, trigger, TOOL_CLASS_NOTES.queued);
    }
  }

  async function drain(trigger: QuestionDrainTrigger): Promise<QuestionDrainOutcome> {
    const startedAt = now();
    const user = phoneUser(account);
    if (user.userId === undefined) return failedDrain(user.errorCode);
    const outcome = await answerPending(user.userId, trigger).catch(() => {
      tryAgainSoon(true);
      return failedDrain('DRAIN_FAILED');
    });
    await telemetry?.emit({
      kind: 'mobile_question_drain',
      trigger,
      ...outcome,
      durationMs: now() - startedAt,
    });
    return outcome;
  }

  async function drainOnce(trigger: QuestionDrainTrigger = 'poll'): Promise<QuestionDrainOutcome> {
    if (isDraining) {
      nextTrigger = trigger;
      await ackWhileBusy(trigger);
      return failedDrain('IN_FLIGHT');
    }
    isDraining = true;
    try {
      return await drain(trigger);
    } finally {
      isDraining = false;
      const next = nextTrigger;
      nextTrigger = undefined;
      if (next) setImmediate(() => void drainOnce(next));
    }
  }

  return { drainOnce };
}

function failedDrain(errorCode: string): QuestionDrainOutcome {
  return { ok: false, fetched: 0, claimed: 0, answered: 0, failed: 0, errorCode };
}
