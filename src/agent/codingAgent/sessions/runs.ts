import { DISK_FULL, isDiskFull } from '../../../shared/diskFull.ts';
import { errorText } from '../../../shared/errors.ts';
import type { TelemetrySink } from '../../../shared/telemetry.ts';
import { logText } from '../../../shared/text.ts';
import type { CodingQuestion, CodingRunOutcome } from '../record/codingRun.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { InterruptedReason } from '../record/relayContract.ts';
import { testOutcome } from '../record/testOutcome.ts';
import { codingRunEvent } from '../run/runTelemetry.ts';
import { followBranches } from './followBranches.ts';
import { type LiveRun, type LiveRunParts, type RunCause, startLiveRun } from './liveRun.ts';
import type { PendingQuestion } from './questionQueue.ts';
import type { SessionUpdates } from './sessionUpdates.ts';
import type { CodingAgentStore } from './store.ts';
import { passOnCommits } from './submoduleCommits.ts';
import { reviewWorktree, type WorktreeReview } from './worktreeState.ts';

export interface RunsParts extends Pick<
  LiveRunParts,
  'log' | 'phone' | 'hearPhone' | 'shellPath' | 'inWorktree' | 'startRun'
> {
  readonly store: CodingAgentStore;
  /** Keeps the machine awake until the returned function is called. */
  readonly keepAwake: () => () => void;
  readonly telemetry: TelemetrySink;
  /** Called when no run is active any more. */
  readonly onIdle: () => void;
}

interface Live extends LiveRun {
  /** The run has ended, and what follows from that is being done. */
  isOver: boolean;
  /** The session was handed off or deleted, so the end of the run isn't reported. */
  isQuiet: boolean;
  /** Tells the phone how the run has ended, if that was left out. */
  reportLate?: () => void;
  /** Resolves once everything is done. */
  ended: Promise<void>;
}

/** The active runs, at most one for each session. */
export interface Runs {
  /** Reserves the session immediately. Does nothing if it already has a run, or can't have one. */
  launch(ref: string, cause: RunCause): void;
  /** Returns the session's run until everything that follows from its end is done. */
  live(ref: string): Live | undefined;
  all(): (Live & { readonly ref: string })[];
  /**
   * Ends the session's run, to hand off or delete the session. The phone isn't told, since it learns of
   * that instead. Call the returned function if it fails.
   */
  end(ref: string): Promise<() => void>;
  /** Removes from the phone an approval that nobody is waiting for any more. */
  clearOnPhone(session: CodingSessionRecord, asked: PendingQuestion<unknown>): void;
  isActive(): boolean;
  shutdown(): Promise<void>;
}

const END_NOTES = {
  stopped: () => 'Stopped.',
  'cost-cap': () => 'Stopped at the $ cap for one run. Resume to keep going.',
  failed: (detail = 'unknown error') => `Failed: ${detail}`,
};

export function createRuns(
  parts: RunsParts,
  { notify, update, addStep, addNote, keepQuestion, note }: SessionUpdates,
): Runs {
  const { store, phone } = parts;
  const liveRuns = new Map<string, Live>();
  let isShuttingDown = false;

  function launch(ref: string, cause: RunCause): void {
    const session = store.session(ref);
    if (!session || isShuttingDown || liveRuns.has(ref)) return;
    const run = startLiveRun(session, cause, {
      ...parts,
      atWork: [...liveRuns.keys()].flatMap((other) => store.session(other) ?? []),
      keepQuestion,
      onStep: (event) => notify({ type: 'session', ref, event }),
      // Saved immediately, in case the program is killed.
      onCost: (costUsd) => void update(ref, { costUsd: session.costUsd + costUsd }),
      onChange() {
        if (live.isOver) return;
        const asked = live.questions.open()?.question;
        void update(ref, {
          state: asked || live.approvals.open() ? 'waiting' : 'running',
          openQuestion: asked ? questionText(asked) : null,
        });
        notify({ type: 'sessions' });
      },
    });
    const live: Live = { ...run, isOver: false, isQuiet: false, ended: Promise.resolve() };
    liveRuns.set(ref, live);
    live.ended = carryOut(session, live);
    phone.forgetEnd(ref);
    note(session, `${cause.isFirst ? 'starting' : 'continuing'} in ${session.worktreePath}`);
    void update(ref, { state: 'running', endNote: null });
    notify({ type: 'sessions' });
  }

  async function carryOut(session: CodingSessionRecord, live: Live): Promise<void> {
    const letSleep = parts.keepAwake();
    const outcome = await live.done;
    live.isOver = true;
    await finish(session, live, outcome).catch((error: unknown) =>
      console.error('[coding-agent] a run could not be finished:', errorText(error)),
    );
    letSleep();
    liveRuns.delete(session.ref);
    // Words that came too late for this run begin the next one, or wait for it among the steps.
    const words = live.isQuiet ? '' : live.words.join('\n');
    if (words && isShuttingDown) await addStep(session, { type: 'input', text: words });
    else if (words) launch(session.ref, { origin: session.origin, words });
    if (liveRuns.size === 0 && !isShuttingDown) parts.onIdle();
  }

  async function finish(
    begun: CodingSessionRecord,
    live: Live,
    outcome: CodingRunOutcome,
  ): Promise<void> {
    const { ref, costUsd } = begun;
    const isQuestionOpen = live.questions.drop() !== undefined;
    const approval = live.approvals.drop();
    const facts = live.facts();
    const now = Date.now();
    const [{ newCommits, ...review }, notes] = await Promise.all([
      reviewOf(begun, facts.headAtStart),
      passOnCommits(begun, parts.inWorktree),
      followBranches([store.session(ref) ?? begun], { update, notify }),
    ]);
    await parts.telemetry
      .emit(codingRunEvent(facts, outcome, { isQuestionOpen, now, newCommits }))
      .catch(() => undefined);
    const session = store.session(ref);
    if (!session) return;

    const { status, message } = outcome;
    const why = outcome.detail === undefined ? '' : `: ${logText(outcome.detail)}`;
    note(session, `run ${status} ($${outcome.costUsd.toFixed(3)})${why}`);
    if (approval) clearOnPhone(session, approval);
    const spent = {
      costUsd: costUsd + outcome.costUsd,
      lastSeq: Math.max(session.lastSeq, outcome.lastSeq),
    };
    const report = (...row: ['done' | 'interrupted', object]): void => {
      const send = () => void phone.send(session, ...row);
      if (live.isQuiet) live.reportLate = send;
      else send();
    };
    await keepQuestion(ref);
    for (const text of notes) await addNote(session, text);
    if (session.detachedAt) {
      const text = `The worktree is on no branch, so new commits there aren't on ${session.branch}.`;
      await addNote(session, text);
    }
    if (status === 'finished') {
      const branch = session.detachedAt?.slice(0, 10) ?? review.branch ?? session.branch;
      report('done', { ...review, ...testOutcome(outcome.events), branch, message });
      await update(ref, { ...spent, state: 'review' });
    } else {
      // Ended by the program, not by the engineer. A session whose program was killed looks the same.
      const isOurs = isShuttingDown && status === 'stopped';
      const detail = isDiskFull(outcome.detail) ? DISK_FULL : outcome.detail;
      const endNote = isOurs ? null : END_NOTES[status](detail);
      const reason: InterruptedReason = isOurs ? 'kelvo-restarted' : status;
      report('interrupted', { reason, ...(detail && { detail }) });
      await update(ref, { ...spent, state: 'interrupted', endNote });
    }
    notify({ type: 'sessions' });
  }

  async function reviewOf(
    session: CodingSessionRecord,
    headAtStart: string | undefined,
  ): Promise<WorktreeReview> {
    try {
      return await reviewWorktree(parts.inWorktree, session, headAtStart);
    } catch (error) {
      console.warn('[coding-agent] review summary failed:', errorText(error));
      return { branch: undefined, newCommits: 0, commits: 0, filesChanged: 0 };
    }
  }

  function clearOnPhone(session: CodingSessionRecord, { row }: PendingQuestion<unknown>): void {
    void row.then((permissionEventId) => {
      if (permissionEventId) void phone.send(session, 'permission-cleared', { permissionEventId });
    });
  }

  return {
    launch,
    live: (ref) => liveRuns.get(ref),
    all: () => Array.from(liveRuns, ([ref, live]) => ({ ref, ...live })),
    async end(ref) {
      let last: Live | undefined;
      for (let live = liveRuns.get(ref); live; live = liveRuns.get(ref)) {
        live.isQuiet = true;
        live.stop();
        await live.ended;
        last = live;
      }
      return () => last?.reportLate?.();
    },
    clearOnPhone,
    isActive: () => liveRuns.size > 0,
    async shutdown() {
      isShuttingDown = true;
      const all = [...liveRuns.values()];
      all.forEach((live) => live.stop(true));
      await Promise.all(all.map(({ ended }) => ended));
    },
  };
}

const questionText = ({ question, options = [] }: CodingQuestion) =>
  [question, ...options.map((option) => `- ${option}`)].join('\n');
