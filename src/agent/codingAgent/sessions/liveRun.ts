import { once } from 'node:events';
import { existsSync } from 'node:fs';

import { newRunId } from '../../../core/telemetry/runId.ts';
import { errorText } from '../../../shared/errors.ts';
import { commonFolder, gitFolder } from '../git/gitFolders.ts';
import { checkFilters } from '../git/newCheckout.ts';
import type {
  CodingApproval,
  CodingQuestion,
  CodingRun,
  CodingRunOutcome,
  CodingRunRequest,
} from '../record/codingRun.ts';
import type {
  CodingOrigin,
  CodingSessionRecord,
  ConversationRef,
} from '../record/codingSession.ts';
import type { CodingStepEvent } from '../record/codingStep.ts';
import { renderSteps } from '../record/stepText.ts';
import type { CodingRunFacts } from '../run/runTelemetry.ts';
import type { InWorktree } from '../sandbox/inWorktree.ts';
import type { PhoneRows } from './phoneRows.ts';
import { type QuestionQueue, createQuestionQueue } from './questionQueue.ts';
import type { SessionLog } from './sessionLog.ts';
import type { SessionUpdates } from './sessionUpdates.ts';
import { relinkSubmodules } from './submoduleCommits.ts';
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

export interface LiveRunParts {
  readonly log: SessionLog;
  readonly phone: PhoneRows;
  /**
   * Resolves to true once everything that the phone had sent by now is handled, or to false if that
   * isn't possible now. An answer that has been waiting at the relay would be taken for that to the next
   * question.
   */
  readonly hearPhone: () => Promise<boolean>;
  readonly shellPath: () => Promise<string | undefined>;
  readonly inWorktree: InWorktree;
  readonly startRun: (session: CodingSessionRecord, request: CodingRunRequest) => CodingRun;
  /** The sessions that are already at work. */
  readonly atWork: readonly CodingSessionRecord[];
  readonly keepQuestion: SessionUpdates['keepQuestion'];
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

  async function work(): Promise<CodingRunOutcome> {
    await parts.keepQuestion(ref);
    const steps = await log.read(ref);
    // The last run may have ended with the program, before its steps were counted.
    let lastSeq = Math.max(session.lastSeq, ...steps.slice(-1).map(({ seq }) => seq));
    const record = (event: CodingStepEvent): void => {
      lastSeq = event.seq;
      log.append(ref, event);
      parts.onStep(event);
    };
    const recordWords = (text: string): void =>
      record({ type: 'input', text, seq: lastSeq + 1, at: new Date().toISOString() });
    const firstWords = cause.isFirst ? session.request : cause.words;
    if (firstWords) recordWords(firstWords);
    const ended = { message: '', costUsd: 0, events: [], lastSeq, modelTurns: 0 };
    let outcome: CodingRunOutcome;
    try {
      signal.throwIfAborted();
      const problem =
        (await repositoryProblem(session)) ?? (await projectProblem(session, parts.atWork));
      if (problem !== undefined) throw new Error(problem);
      const { repoPath } = session;
      if (repoPath !== null && existsSync(repoPath)) await checkFilters(repoPath);
      const unread = { head: undefined, diff: '(the diff could not be read)' };
      const prepared = Promise.all([
        parts.shellPath().catch(() => undefined),
        cause.isFirst
          ? undefined
          : relinkSubmodules(session, parts.inWorktree)
              .then(() => worktreeDiff(parts.inWorktree, session))
              .catch(() => unread),
      ]);
      // Comparing a large worktree can take long.
      await Promise.race([prepared, stopped]);
      signal.throwIfAborted();
      const [shellPath, found] = await prepared;
      headAtStart = found ? found.head : (session.baseSha ?? undefined);
      run = parts.startRun(session, {
        worktree,
        scratch: session.target === 'scratch',
        request: session.request,
        ticketKey: session.ticketKey,
        resume: found && { log: renderSteps(steps, true), diff: found.diff, input: cause.words },
        startSeq: lastSeq,
        shellPath,
        onEvent: record,
        async onTurn(turn) {
          await phone.send(session, 'progress', turn);
        },
        onCost: parts.onCost,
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
      outcome = await run.done;
      if (outcome.status === 'finished') {
        // It may have waited for hours. Without the repository, there is nothing to review.
        const detail = await repositoryProblem(session);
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

/** Returns what the engineer has to know if git can't find the worktree's repository. */
async function repositoryProblem(session: CodingSessionRecord): Promise<string | undefined> {
  const { baseSha, worktreePath, repoPath } = session;
  if (baseSha === null || !existsSync(worktreePath)) return undefined;
  return await gitFolder(worktreePath).then(
    () => undefined,
    () =>
      repoPath === null
        ? `Git can't find the repository in ${worktreePath}. Was it deleted?`
        : `Git can't find the worktree's repository. If you moved it, run "git worktree repair ${worktreePath}" in its new folder.`,
  );
}

/**
 * Returns what the engineer has to know if another session works in the same new project. Commands write most of
 * its git folder, so no others may rely on that meanwhile.
 */
async function projectProblem(
  session: CodingSessionRecord,
  atWork: readonly CodingSessionRecord[],
): Promise<string | undefined> {
  const place = ({ worktreePath }: CodingSessionRecord) =>
    commonFolder(worktreePath).catch(() => worktreePath);
  for (const other of atWork.filter(({ target }) => target !== session.target)) {
    if ((await place(other)) === (await place(session)))
      return `“${other.title}” is at work in the same new project. Resume after that.`;
  }
  return undefined;
}
