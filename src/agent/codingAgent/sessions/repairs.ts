import { errorText } from '../../../shared/errors.ts';
import type { CodingSessionRecord } from '../codingSession.ts';
import { closeRunRepository } from '../ownLoop/runRepository.ts';
import type { SessionUpdates } from './sessionUpdates.ts';

/**
 * Returns a function that puts in order what a program that was killed has left of a session's run: its
 * question, and the worktree, which goes back to the engineer's repository. Each session is looked at
 * once, and all callers wait for that. Call it before a run starts to work there, since it would take the
 * worktree from that run. Never rejects.
 */
export function createRepairs({
  addStep,
  keepQuestion,
}: SessionUpdates): (session: CodingSessionRecord) => Promise<void> {
  const repairs = new Map<string, Promise<void>>();
  async function repair(session: CodingSessionRecord): Promise<void> {
    await keepQuestion(session.ref);
    try {
      const note = await closeRunRepository(session.worktreePath);
      if (note !== undefined) await addStep(session, { type: 'message', text: note });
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
