import { errorText } from '../../../shared/errors.ts';
import type { ToolQueue } from '../tools/toolQueue.ts';
import { takeMovedNote } from './movedFiles.ts';
import {
  closeRunRepository,
  continueRunRepository,
  createRunRepository,
  type GitFolders,
  pauseRunRepository,
} from './runRepository.ts';

/** A worktree that belongs to a run while it works, and to the engineer whenever they are asked. */
export interface HeldWorktree {
  /** Has to be called before anything that uses the worktree. */
  take(): Promise<void>;
  /** Has to be called after that. Gives the worktree to the engineer if a question is open. */
  lend(): Promise<void>;
  /** Asks the engineer while other calls may be at work. */
  askInParallel<Answer>(ask: () => Promise<Answer>): Promise<Answer>;
  /** Asks the engineer for the call that has the worktree. */
  askInTurn<Answer>(ask: () => Promise<Answer>): Promise<Answer>;
  /** Has to be called after anything that may have moved files out of the worktree. */
  reportMoved(): Promise<void>;
  /** Passes on what the engineer and the agent have to know about work that was undone. */
  reportUndone(note: string | undefined): void;
  /** Returns what the agent doesn't know yet about work that was undone. */
  takeUndone(): string[];
  /** Returns that, and what it doesn't know yet about files that were moved. */
  takeNotes(): string[];
  /** Leaves the worktree as the engineer knows it, with the run's commits. */
  close(): Promise<void>;
}

/** Takes the worktree, and gives it back if the run can't be prepared. */
export async function withRunRepository<Result>(
  root: string,
  prepare: (folders: GitFolders) => Promise<Result>,
): Promise<Result> {
  const folders = await createRunRepository(root);
  try {
    return await prepare(folders);
  } catch (error) {
    await closeRunRepository(root).catch(logFailure);
    throw error;
  }
}

const logFailure = (error: unknown) =>
  console.error('[coding-agent] the worktree could not be given back:', errorText(error));

/** `tell` is called with what the engineer has to know. */
export function holdWorktree(
  root: string,
  queue: ToolQueue,
  tell: (note: string) => void,
): HeldWorktree {
  const undone: string[] = [];
  const moved: string[] = [];
  let isTaken = true;
  let openQuestions = 0;

  function report(notes: string[], note: string | undefined): void {
    if (note === undefined) return;
    notes.push(note);
    tell(note);
  }

  const reportMoved = async () => report(moved, await takeMovedNote(root));

  async function giveBack(): Promise<void> {
    if (!isTaken) return;
    try {
      report(undone, await pauseRunRepository(root));
      isTaken = false;
    } catch (error) {
      logFailure(error);
    }
    await reportMoved();
  }

  async function lend(): Promise<void> {
    if (openQuestions > 0) await giveBack();
  }

  return {
    async take() {
      if (!isTaken) await continueRunRepository(root);
      isTaken = true;
    },
    lend,
    async askInParallel(ask) {
      openQuestions += 1;
      const lent = queue.inTurn(lend);
      try {
        return await ask();
      } finally {
        openQuestions -= 1;
        await lent;
      }
    },
    async askInTurn(ask) {
      await giveBack();
      return await ask();
    },
    reportMoved,
    reportUndone: (note) => report(undone, note),
    takeUndone: () => undone.splice(0),
    takeNotes: () => [undone, moved].flatMap((notes) => notes.splice(0)),
    async close() {
      await giveBack();
      await closeRunRepository(root).then((note) => report(undone, note), logFailure);
      await reportMoved();
    },
  };
}
