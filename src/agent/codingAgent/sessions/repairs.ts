import { setTimeout as wait } from 'node:timers/promises';

import { errorText } from '../../../shared/errors.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { SessionUpdates } from './sessionUpdates.ts';

/**
 * Brings out what a run has left in its copy. Returns what the engineer has to know about it. Rejects if
 * work has to stay there.
 */
export type RecoverWork = (worktree: string) => Promise<string[]>;

/** How long anybody waits for a run's work. The copy itself gives up a little earlier. */
export const BRING_OUT_MS = 2.5 * 60_000;

export interface Repairs {
  /**
   * Puts in order what a program that was killed has left of the session's run: its question, and its
   * work, which goes to the worktree. Happens once, and all callers wait for that. Call it before a run
   * starts to work there. Never rejects.
   */
  repair(session: CodingSessionRecord): Promise<void>;
  /**
   * Brings out what has stayed in the copy although the run had ended. Rejects if it has to stay there
   * longer, or isn't out by that time.
   */
  bringOut(session: CodingSessionRecord, until: number): Promise<void>;
  /**
   * Call this for a run that was stopped, but still has the copy. `run` resolves, once it hasn't, to what
   * the engineer has to know. All others wait for that.
   */
  giveUp(session: CodingSessionRecord, run: Promise<readonly string[]>): void;
}

/** Returns whether the work is done by that time, in milliseconds since the program started. */
export async function isInTime(work: Promise<unknown>, until: number): Promise<boolean> {
  const isLate = wait(Math.max(0, until - performance.now()), false, { ref: false });
  return await Promise.race([work.then(() => true), isLate]);
}

const NOT_OUT = "The agent's latest work isn't out of its copy yet.";

export function createRepairs(updates: SessionUpdates, recoverWork: RecoverWork): Repairs {
  /** The last work on each copy. Two at once would get in each other's way. */
  const repairs = new Map<string, Promise<void>>();

  async function recover(session: CodingSessionRecord): Promise<void> {
    for (const text of await recoverWork(session.worktreePath))
      await updates.addNote(session, text);
  }

  async function tryToRecover(session: CodingSessionRecord): Promise<void> {
    await recover(session).catch(async (error: unknown) => {
      console.error('[coding-agent] work of a run stays in its copy:', errorText(error));
      await updates.addNote(session, errorText(error));
    });
  }

  async function repairNow(session: CodingSessionRecord): Promise<void> {
    await updates.keepQuestion(session.ref);
    await tryToRecover(session);
  }

  async function waitFor(session: CodingSessionRecord, run: Promise<readonly string[]>) {
    await updates.addNote(session, `${NOT_OUT} Kelvo is still trying.`);
    for (const text of await run) await updates.addNote(session, text);
    await tryToRecover(session);
  }

  async function repair(session: CodingSessionRecord): Promise<void> {
    const repaired = repairs.get(session.ref) ?? repairNow(session);
    repairs.set(session.ref, repaired);
    await repaired;
  }

  return {
    repair,
    async bringOut(session, until) {
      const out = repair(session).then(() => recover(session));
      repairs.set(
        session.ref,
        out.catch(() => undefined),
      );
      if (!(await isInTime(out, until))) throw new Error(`${NOT_OUT} Try again in a minute.`);
    },
    giveUp: (session, run) => void repairs.set(session.ref, waitFor(session, run)),
  };
}
