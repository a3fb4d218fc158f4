import { errorText } from '../../../shared/errors.ts';
import { takeMovedNote } from '../copy/movedFiles.ts';
import { closeRunRepository } from '../copy/runRepository.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import type { SessionUpdates } from './sessionUpdates.ts';

/**
 * Gives a session's worktree back for good. What the engineer has to know about it is added to the
 * session's steps. Rejects if the run's commits can't be handed over.
 */
export async function giveWorktreeBack(
  session: CodingSessionRecord,
  { addStep }: SessionUpdates,
): Promise<void> {
  const tell = async (text: string | undefined) => {
    if (text !== undefined) await addStep(session, { type: 'message', text });
  };
  try {
    await tell(await closeRunRepository(session.worktreePath));
  } finally {
    await tell(await takeMovedNote(session.worktreePath));
  }
}

/**
 * Returns a function that puts in order what a program that was killed has left of a session's run: its
 * question, and the worktree, which goes back to the engineer's repository. Each session is looked at
 * once, and all callers wait for that. Call it before a run starts to work there, since it would take the
 * worktree from that run. Never rejects.
 */
export function createRepairs(
  updates: SessionUpdates,
): (session: CodingSessionRecord) => Promise<void> {
  const repairs = new Map<string, Promise<void>>();
  async function repair(session: CodingSessionRecord): Promise<void> {
    await updates.keepQuestion(session.ref);
    try {
      await giveWorktreeBack(session, updates);
    } catch (error) {
      console.error('[coding-agent] commits of a run could not be fetched:', errorText(error));
    }
  }
  return (session) => {
    const repaired = repairs.get(session.ref) ?? repair(session);
    repairs.set(session.ref, repaired);
    return repaired;
  };
}
