/*
 * Connects the phone's history and questions to the page's message channels and to background
 * work. One function answers requests for the stored cards, grouped by day. The other two each
 * create a worker and start it in three ways: by a message, when the account reports a current
 * user, and on a timer. They return what `repeatLater` gives them for stopping that timer.
 */
import type { MessageRouter } from '../../../bridge/router.ts';
import { MOBILE_QA_PREFIX } from '../../../core/meetings/mobileQa.ts';
import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { listCards, listMeetingIdsByPrefix } from '../../../data/memory/cardStore.ts';
import type { MemoryManager } from '../../../data/memory/memoryManager.ts';
import { errorText } from '../../../shared/errors.ts';
import { userIdOf } from '../../../shared/input.ts';
import { repeatLater } from '../../../shared/startRepeating.ts';
import { compareTexts } from '../../../shared/text.ts';
import type { QuestionDrainTrigger } from '../relay/protocol.ts';
import { createDispatchDrain, type DispatchDrainDeps } from './exchangeDrain.ts';
import type { MobileQaGroup } from './mobileQaGroup.ts';
import {
  createQuestionConsumer,
  QUESTION_CONSUMER_INTERVAL_MS,
  type QuestionConsumer,
  type QuestionConsumerDeps,
} from './questionConsumer.ts';

/** Gives the page access to the phone's history. */
export function registerMobileQaIpc(
  router: MessageRouter,
  { manager }: { readonly manager: Pick<MemoryManager, 'forUser'> },
): void {
  router.handle('mobile-qa:list', async (_event, input) => {
    const userId = userIdOf(input);
    if (!userId) return { ok: false, error: 'userId required' };
    try {
      const { db } = await manager.forUser(userId);
      // A meeting id of this kind is the prefix followed by the day, so cutting off the prefix
      // leaves the day. The comparison has its arguments swapped to put the newest first:
      // 2027-01-12 comes before 2026-12-30, as such dates sort correctly as text.
      const groups = listMeetingIdsByPrefix(db, userId, MOBILE_QA_PREFIX)
        .map((meetingId): MobileQaGroup => {
          const briefDate = meetingId.slice(MOBILE_QA_PREFIX.length);
          return { briefDate, meetingId, cards: listCards(db, userId, meetingId) };
        })
        .toSorted((a, b) => compareTexts(b.briefDate, a.briefDate));
      return { ok: true, groups };
    } catch (error) {
      // The page gets a reply even when opening the memory or reading cards throws. A thrown value
      // that isn't an `Error`, or one with an empty text, becomes "list failed".
      return { ok: false, error: (error instanceof Error && errorText(error)) || 'list failed' };
    }
  });
}

interface Signed {
  readonly account: Pick<SignedInAccount, 'current' | 'getToken' | 'onCurrent'>;
}

/**
 * Five minutes, the longest that a settled exchange normally waits if neither a message nor a
 * sign-in starts a drain earlier.
 */
const EXCHANGE_DRAIN_INTERVAL_MS = 300_000;

/** Regularly stores what the phone has settled. Returns a function that stops it. */
export function registerMobileQaDrain(
  router: MessageRouter,
  deps: DispatchDrainDeps & Signed,
): () => void {
  const drain = createDispatchDrain(deps);
  // The page receives the outcome with its counts. If a drain is already running, that is
  // `IN_FLIGHT` with zeros, not the result of the running one.
  router.handle('mobile-qa:drain-now', () => drain.drainOnce());
  // Without this, exchanges that were waiting for a user would stay at the relay until the next
  // timer run.
  deps.account.onCurrent(() => void drain.drainOnce());
  return repeatLater(drain.drainOnce, EXCHANGE_DRAIN_INTERVAL_MS);
}

/**
 * Starts answering the phone's questions. The doorbell wakes the consumer, and the poll backs it up.
 */
export function registerMobileQuestionConsumer(
  router: MessageRouter,
  deps: QuestionConsumerDeps & Signed,
): { readonly consumer: QuestionConsumer; readonly stop: () => void } {
  const consumer = createQuestionConsumer(deps);
  router.handle('mobile-question:drain-now', () => consumer.drainOnce('ipc'));
  // A user who is already signed in is reported immediately.
  let trigger: QuestionDrainTrigger = 'launch';
  // The callback reads `trigger` when it is called, not when it is registered. A call during
  // registration therefore passes "launch", and later ones pass "token".
  deps.account.onCurrent(() => void consumer.drainOnce(trigger));
  // Has to stay after the registration: set earlier, it would label the immediate call at launch
  // as "token" too.
  trigger = 'token';
  const stop = repeatLater(() => consumer.drainOnce('poll'), QUESTION_CONSUMER_INTERVAL_MS);
  return { consumer, stop };
}
