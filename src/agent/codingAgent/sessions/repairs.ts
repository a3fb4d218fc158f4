import { errorText } from '../../../shared/errors.ts';
import { closeRunRepository } from '../ownLoop/runRepository.ts';

/**
 * Returns a function that gives a worktree back to the engineer's repository, if a program that was
 * killed has left it with its run's. Each worktree is looked at once, and all callers wait for that.
 * Call it before a run starts to work there, since it would take the worktree from that run. Never
 * rejects.
 */
export function createRepairs(): (worktree: string) => Promise<void> {
  const repairs = new Map<string, Promise<void>>();
  return (worktree) => {
    const repair =
      repairs.get(worktree) ??
      closeRunRepository(worktree).catch((error: unknown) =>
        console.error('[coding-agent] commits stay with their session:', errorText(error)),
      );
    repairs.set(worktree, repair);
    return repair;
  };
}
