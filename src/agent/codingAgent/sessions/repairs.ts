import { errorText } from '../../../shared/errors.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { SessionUpdates } from './sessionUpdates.ts';

/** Brings out what a run has left in its copy. Returns what the engineer has to know about it. */
export type RecoverWork = (worktree: string) => Promise<string[]>;

/**
 * Does that for a session, and adds what the engineer has to know to its steps. Rejects if work has to
 * stay there.
 */
export async function bringWorkOut(
  session: CodingSessionRecord,
  { addStep }: SessionUpdates,
  recoverWork: RecoverWork,
): Promise<void> {
  for (const text of await recoverWork(session.worktreePath)) {
    await addStep(session, { type: 'message', text });
  }
}

/**
 * Returns a function that puts in order what a program that was killed has left of a session's run: its
 * question, and its work, which goes to the worktree. Each session is looked at once, and all callers
 * wait for that. Call it before a run starts to work there. Never rejects.
 */
export function createRepairs(
  updates: SessionUpdates,
  recoverWork: RecoverWork,
): (session: CodingSessionRecord) => Promise<void> {
  const repairs = new Map<string, Promise<void>>();
  async function repair(session: CodingSessionRecord): Promise<void> {
    await updates.keepQuestion(session.ref);
    await bringWorkOut(session, updates, recoverWork).catch((error: unknown) =>
      console.error('[coding-agent] work of a run stays in its copy:', errorText(error)),
    );
  }
  return (session) => {
    const repaired = repairs.get(session.ref) ?? repair(session);
    repairs.set(session.ref, repaired);
    return repaired;
  };
}
