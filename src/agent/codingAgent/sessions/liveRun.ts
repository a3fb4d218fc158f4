import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { setTimeout as wait } from 'node:timers/promises';

import { newRunId } from '../../../core/telemetry/runId.ts';
import { errorText } from '../../../shared/errors.ts';
import { headCommit } from '../git/refs.ts';
import type {
  CodingApproval,
  CodingQuestion,
  CodingRun,
  CodingRunOutcome,
  CodingRunRequest,
  ResumeNotes,
} from '../record/codingRun.ts';
import type {
  CodingOrigin,
  CodingSessionRecord,
  ConversationRef,
} from '../record/codingSession.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { renderSteps } from '../record/stepText.ts';
import type { CodingRunFacts } from '../run/runTelemetry.ts';
import type { PhoneRows } from './phoneRows.ts';
import { type QuestionQueue, createQuestionQueue } from './questionQueue.ts';
import { BRING_OUT_MS, type Repairs } from './repairs.ts';
import type { SessionLog } from './sessionLog.ts';
import { worktreeDiff } from './worktreeState.ts';

/** Who asked for a run, and why. */
export interface RunCause {
  readonly origin: CodingOrigin;
  readonly conversation?: ConversationRef | undefined;
  /** Whether this is the session's first run. Later runs also receive what the earlier ones did. */
  readonly isFirst?: boolean;
  /** The engineer's words with which a later run begins. */
  readonly words?: string;
}

export interface LiveRunParts extends Pick<Repairs, 'repair' | 'giveUp'> {
  readonly log: SessionLog;
  readonly phone: PhoneRows;
  /**
   * Resolves to true once everything that the phone had sent by now is handled, or to false if that
   * isn't possible now. An answer that has been waiting at the relay would be taken for that to the next
   * question.
   */
  readonly hearPhone: () => Promise<boolean>;
  readonly shellPath: () => Promise<string | undefined>;
  readonly startRun: (session: CodingSessionRecord, request: CodingRunRequest) => CodingRun;
  readonly onStep: (event: CodingStepEvent) => void;
  readonly onCost: (costUsd: number) => void;
  /** Called when the run starts or stops waiting for the engineer, and when it has read their words. */
  readonly onChange: () => void;
}

/** A run of a session, from the moment it is requested. */
export interface LiveRun {
  readonly questions: QuestionQueue<CodingQuestion, string>;
  readonly approvals: QuestionQueue<CodingApproval, boolean>;
  /** What the engineer has said and the run hasn't read yet. */
  readonly words: string[];
  /** Never rejects. */
  readonly done: Promise<CodingRunOutcome>;
  /**
   * Also works while the run is still being prepared. Anything said after that is for the next run, and
   * if the program quits, also what the run hasn't read.
   */
  stop(isQuitting?: boolean): void;
  isStopped(): boolean;
  /** For telemetry, once the run is done. */
  facts(): CodingRunFacts;
}

export function startLiveRun(
  session: CodingSessionRecord,
  cause: RunCause,
  parts: LiveRunParts,
): LiveRun {
  const { ref, worktreePath: worktree } = session;
  const { log, phone } = parts;
  const startedAt = Date.now();
  const words: string[] = [];
  let headAtStart: string | undefined;
  let questionsAsked = 0;
  let firstQuestionAt: number | undefined;
  const stop = new AbortController();
  const { signal } = stop;
  const stopped = once(signal, 'abort');
  let run: CodingRun | undefined;

  const questions = createQuestionQueue<CodingQuestion, string>(
    // Sent again, this is a new row. If only the relay's reply was lost, the phone may have answered the
    // first one, which counted as a remark, and has to see that the question is still open.
    ({ question, ...rest }) => phone.send(session, 'question', { text: question, ...rest }),
    parts.onChange,
    parts.hearPhone,
  );
  const approvals = createQuestionQueue<CodingApproval, boolean>(
    (approval, id) => phone.send(session, 'permission', approval, id),
    parts.onChange,
  );

  const repaired = parts.repair(session);

  /** Returns undefined if the run was stopped, but doesn't end. */
  async function endOf({ done }: CodingRun): Promise<CodingRunOutcome | undefined> {
    const isStuck = stopped.then(() => wait(BRING_OUT_MS, undefined, { ref: false }));
    return await Promise.race([done, isStuck]);
  }

  async function work(): Promise<CodingRunOutcome> {
    // A damaged repository can take long.
    await Promise.race([repaired, stopped]);
    const steps = await log.read(ref);
    // The last run may have ended with the program, before its steps were counted.
    let lastSeq = Math.max(session.lastSeq, ...steps.slice(-1).map(({ seq }) => seq));
    let isGivenUp = false;
    const lateNotes: string[] = [];
    const record = (event: CodingStepEvent): void => {
      if (isGivenUp) {
        if (event.type === 'message') lateNotes.push(event.text);
        return;
      }
      lastSeq = event.seq;
      log.append(ref, event);
      parts.onStep(event);
    };
    const recordWords = (text: string): void =>
      record({ type: 'input', text, seq: lastSeq + 1, at: new Date().toISOString() });
    const firstWords = cause.isFirst ? session.request : cause.words;
    if (firstWords) recordWords(firstWords);
    const ended = { message: '', costUsd: 0, events: [], lastSeq, modelTurns: 0 };
    let spentUsd = 0;
    let outcome: CodingRunOutcome;
    try {
      signal.throwIfAborted();
      const prepared = Promise.all([
        headCommit(worktree),
        parts.shellPath().catch(() => undefined),
        cause.isFirst ? undefined : resumeNotes(session, steps, cause.words),
      ]);
      // Comparing a large worktree can take long, too.
      await Promise.race([prepared, stopped]);
      signal.throwIfAborted();
      const [head, shellPath, resume] = await prepared;
      headAtStart = head;
      const problem = repositoryProblem(session, head);
      if (problem !== undefined) throw new Error(problem);
      run = parts.startRun(session, {
        worktree,
        scratch: session.target === 'scratch',
        request: session.request,
        ticketKey: session.ticketKey,
        resume,
        startSeq: lastSeq,
        shellPath,
        onEvent: record,
        async onTurn(turn) {
          await phone.send(session, 'progress', turn);
        },
        onCost(costUsd) {
          spentUsd = costUsd;
          parts.onCost(costUsd);
        },
        ask(question) {
          questionsAsked += 1;
          firstQuestionAt ??= Date.now();
          return questions.add(question);
        },
        approve: (approval) => approvals.add(approval),
        takeInput() {
          const unread = words.splice(0);
          if (unread.length > 0) parts.onChange();
          return unread;
        },
      });
      const found = await endOf(run);
      if (!found) {
        isGivenUp = true;
        const { done } = run;
        const leave = async () => (await done, lateNotes);
        parts.giveUp(session, leave());
        return { ...ended, status: 'stopped', costUsd: spentUsd, lastSeq };
      }
      outcome = found;
      if (outcome.status === 'finished') {
        // It may have waited for hours. Without the repository, there is nothing to review.
        const detail = repositoryProblem(session, await headCommit(worktree));
        if (detail !== undefined) outcome = { ...outcome, status: 'failed', detail };
      }
    } catch (error) {
      outcome = signal.aborted
        ? { ...ended, status: 'stopped' }
        : { ...ended, status: 'failed', detail: errorText(error) };
    }
    if (outcome.status === 'finished' || signal.aborted) return outcome;
    // A failed run isn't followed by another one automatically. The next run finds the unread words
    // among the steps.
    words.splice(0).forEach(recordWords);
    return { ...outcome, lastSeq };
  }

  return {
    questions,
    approvals,
    words,
    done: work(),
    stop(isQuitting = false) {
      if (!signal.aborted && !isQuitting) words.length = 0;
      stop.abort();
      run?.stop();
    },
    isStopped: () => signal.aborted,
    facts: () => ({
      runId: newRunId(() => startedAt),
      sessionRef: ref,
      worktree,
      origin: cause.origin,
      trigger: cause.isFirst ? 'start' : 'resume',
      startedAt,
      ...(!cause.isFirst && {
        resumedSessionAgeMs: Math.max(0, startedAt - Date.parse(session.updatedAt)),
      }),
      headAtStart,
      conversation: cause.conversation,
      questionsAsked,
      firstQuestionAt,
    }),
  };
}

/** `head` is the worktree's current commit, if git can find it. */
function repositoryProblem(
  { baseSha, worktreePath, repoPath }: CodingSessionRecord,
  head: string | undefined,
): string | undefined {
  if (head !== undefined || baseSha === null || !existsSync(worktreePath)) return undefined;
  const from = repoPath ?? worktreePath;
  return `Git can't find the worktree's repository. Was ${from} moved or deleted?`;
}

async function resumeNotes(
  { worktreePath, baseSha }: CodingSessionRecord,
  steps: readonly CodingStepEvent[],
  input: string | undefined,
): Promise<ResumeNotes> {
  const diff = baseSha
    ? await worktreeDiff(worktreePath, baseSha).catch(() => '(the diff could not be read)')
    : '';
  return { log: renderSteps(steps), diff, input };
}
