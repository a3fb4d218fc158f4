import type { SignedInAccount } from '../../../data/account/signedInAccount.ts';
import { errorText } from '../../../shared/errors.ts';
import type { UserId } from '../../../shared/ids.ts';
import { asRecord } from '../../../shared/input.ts';
import { repeatLater } from '../../../shared/startRepeating.ts';
import type { AnswerMobileQuestion, MobileAnswerResult, MobileUser } from '../answerPort.ts';
import {
  type MobileAnswerV1,
  type MobileQuestionV1,
  type MobileRespondRequestV1,
  type MobileStatusRequestV1,
  type QuestionDrainTrigger,
  RESPOND_ROUTE,
  STATUS_ROUTE,
} from '../relay/protocol.ts';
import type { RelayClient, RelayReply } from '../relay/relayClient.ts';
import {
  createStatusNoteThrottle,
  type StatusNote,
  TOOL_CLASS_NOTES,
  toolClassNote,
} from './progressNotes.ts';
import { keepExchange } from './qaCards.ts';

export interface QuestionRunsDeps {
  readonly account: Pick<SignedInAccount, 'pageUser'>;
  readonly relay: RelayClient;
  readonly runAnswer: AnswerMobileQuestion;
  /** Epoch milliseconds. */
  readonly now?: () => number;
  /**
   * How often a running answer reports to the relay that it is alive, and checks whether the phone is
   * still waiting.
   */
  readonly heartbeatMs?: number;
}

/** A question as it is stored at the relay. */
export interface PendingQuestion {
  /** The relay's own id, used to claim and answer it. */
  readonly rowId: string;
  readonly question: MobileQuestionV1;
}

interface QuestionEnd {
  readonly claimed: boolean;
  /**
   * `refused`: the relay didn't accept the claim or the answer. `gaveUp`: the phone has the apology.
   */
  readonly end: 'answered' | 'failed' | 'refused' | 'cancelled' | 'gaveUp';
}

/** After this many failed runs for a question, the phone gets an apology instead of an answer. */
const MAX_QUESTION_ATTEMPTS = 3;
const CANCEL_HEARTBEAT_MS = 5000;
const MAX_REMEMBERED = 100;

interface Remembered {
  failedRuns: number;
  /** A run costs money, so its result is posted again however often the relay asks. */
  answer?: Extract<MobileAnswerResult, { ok: true }>;
  /** The history doesn't have the answer: the relay didn't confirm it, or there was no space. */
  unkept?: { readonly userId: UserId; readonly question: MobileQuestionV1 } | undefined;
  /** Anybody who asks for the question in the meantime waits for the same run. */
  underway?: Promise<QuestionEnd> | undefined;
}

/**
 * Handles single questions from start to finish: claims them, answers them completely, replies, and
 * stores the card.
 */
export function createQuestionRuns(deps: QuestionRunsDeps) {
  const { account, relay, runAnswer, now = Date.now, heartbeatMs = CANCEL_HEARTBEAT_MS } = deps;
  const remembered = new Map<string, Remembered>();

  function recall(userId: UserId, questionId: string): Remembered {
    const key = JSON.stringify([userId, questionId]);
    const known = remembered.get(key) ?? { failedRuns: 0 };
    remembered.delete(key);
    remembered.set(key, known);
    const [oldest] = remembered.keys();
    if (remembered.size > MAX_REMEMBERED && oldest !== undefined) remembered.delete(oldest);
    return known;
  }

  const postStatus = (
    userId: UserId,
    rowId: string,
    trigger: QuestionDrainTrigger,
    statusNote?: StatusNote,
  ): Promise<RelayReply> => {
    const status: MobileStatusRequestV1 = {
      id: rowId,
      status: 'running',
      trigger,
      ...(statusNote && { statusNote }),
    };
    return relay.post(userId, STATUS_ROUTE, status);
  };

  /** Makes one full answer, which the phone can follow and cancel. */
  async function run(
    { rowId, question }: PendingQuestion,
    user: MobileUser,
    trigger: QuestionDrainTrigger,
  ): Promise<MobileAnswerResult> {
    const throttle = createStatusNoteThrottle(now);
    let isCancelled = false;
    const stopHeartbeat = repeatLater(async () => {
      const reply = await postStatus(user.userId, rowId, trigger);
      isCancelled ||= saysCancelled(reply);
    }, heartbeatMs);
    try {
      return await runAnswer(question, user, {
        onToolStart(toolName) {
          const note = toolClassNote(toolName);
          if (note && throttle.admit(note)) void postStatus(user.userId, rowId, trigger, note);
        },
        onPermission(isAwaited) {
          // Never left out: the engineer has only half a minute to get to the computer.
          const note = TOOL_CLASS_NOTES[isAwaited ? 'permission' : 'business'];
          void postStatus(user.userId, rowId, trigger, note);
        },
        isCancelled: () => isCancelled || account.pageUser() !== user.userId,
      });
    } catch {
      return { ok: false, errorCode: 'RUN_THREW' };
    } finally {
      stopHeartbeat();
    }
  }

  async function answerAndRespond(
    pending: PendingQuestion,
    user: MobileUser,
    trigger: QuestionDrainTrigger,
    known: Remembered,
  ): Promise<QuestionEnd> {
    const { rowId, question } = pending;
    const respond = (response: Omit<MobileRespondRequestV1, 'id'>) =>
      relay.post(user.userId, RESPOND_ROUTE, { id: rowId, ...response });
    let claimed = false;
    if (!known.answer) {
      if (known.failedRuns >= MAX_QUESTION_ATTEMPTS) {
        const apology = await respond({ answer: giveUpAnswer(now()) });
        return { claimed, end: apology.ok ? 'gaveUp' : 'refused' };
      }
      const claim = await postStatus(user.userId, rowId, trigger);
      if (!claim.ok) return { claimed, end: 'refused' };
      if (saysCancelled(claim)) return { claimed, end: 'cancelled' };
      claimed = true;
      const result = await run(pending, user, trigger);
      if (!result.ok) {
        known.failedRuns += 1;
        return { claimed, end: 'failed' };
      }
      known.answer = result;
    }
    const { answer, trace } = known.answer;
    const reply = await respond({ answer, ...(trace.length > 0 && { trace }) });
    const isKept = reply.ok && keepAnswer(user, question, answer);
    known.unkept = isKept ? undefined : { userId: user.userId, question };
    if (!reply.ok) return { claimed, end: 'refused' };
    return { claimed, end: 'answered' };
  }

  return {
    postStatus,

    /** If the relay no longer lists a question, it has the answer, and only its reply was lost. */
    keepTaken(user: MobileUser, pending: readonly PendingQuestion[]): void {
      for (const known of remembered.values()) {
        const { answer: lastAnswer, unkept } = known;
        if (!lastAnswer || unkept?.userId !== user.userId) continue;
        if (pending.some(({ question }) => question.id === unkept.question.id)) continue;
        if (keepAnswer(user, unkept.question, lastAnswer.answer)) known.unkept = undefined;
      }
    },

    async answer(
      pending: PendingQuestion,
      user: MobileUser,
      trigger: QuestionDrainTrigger,
    ): Promise<QuestionEnd> {
      const known = recall(user.userId, pending.question.id);
      known.underway ??= answerAndRespond(pending, user, trigger, known).finally(() => {
        known.underway = undefined;
      });
      return await known.underway;
    },
  };
}

function saysCancelled(reply: RelayReply): boolean {
  return reply.ok && asRecord(reply.json)['cancelled'] === true;
}

function giveUpAnswer(nowMs: number): MobileAnswerV1 {
  return {
    spokenAnswer: "Sorry — I couldn't answer that one just now. Please try again in a moment.",
    answerMarkdown:
      "I wasn't able to answer that question after a few attempts. Please try asking again in a moment.",
    freshnessNote: 'answer failed on your desktop',
    answeredAt: new Date(nowMs).toISOString(),
  };
}

/** Returns whether there was space. The phone already has its answer, so it doesn't matter there. */
function keepAnswer(user: MobileUser, question: MobileQuestionV1, answer: MobileAnswerV1): boolean {
  try {
    keepExchange(user, {
      id: question.id,
      briefDate: question.briefDate,
      at: answer.answeredAt,
      question: question.question,
      answerMarkdown: answer.answerMarkdown,
      spokenAnswer: answer.spokenAnswer,
      deferToDesktop: false,
      freshnessNote: answer.freshnessNote,
    });
    return true;
  } catch (error) {
    console.warn('[KELVO Desktop] A phone answer is missing from the history:', errorText(error));
    return false;
  }
}
