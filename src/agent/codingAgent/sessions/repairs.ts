import { errorText } from '../../../shared/errors.ts';
import type { CodingSessionRecord } from '../codingSession.ts';
import { closeRunRepository } from '../ownLoop/runRepository.ts';

/**
 * Returns a function that gives a session's worktree back to the engineer's repository, if a program
 * that was killed has left it with its run's. Each worktree is looked at once, and all callers wait for
 * that. Call it before a run starts to work there, since it would take the worktree from that run. Never
 * rejects. What the engineer has to know about it is passed to `tell`.
 */
export function createRepairs(
  tell: (session: CodingSessionRecord, text: string) => Promise<void>,
): (session: CodingSessionRecord) => Promise<void> {
  const repairs = new Map<string, Promise<void>>();
  async function repair(session: CodingSessionRecord): Promise<void> {
    try {
      const note = await closeRunRepository(session.worktreePath);
      if (note !== undefined) await tell(session, note);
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
