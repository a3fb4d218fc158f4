import { openSandbox, type SandboxOptions, type ScriptOptions } from './runSandbox.ts';

/**
 * Runs a script of Kelvo's own in a session's worktree and returns its output, also while a run works there.
 * The git folders are read-only. Rejects with the script's message, or if nothing may run there. What it
 * prints may be forged by a command: it is data, never a path to open.
 */
export type InWorktree = (
  worktree: string,
  script: string,
  options?: ScriptOptions,
) => Promise<string>;

export const createInWorktree =
  (options: Omit<SandboxOptions, 'worktree'>): InWorktree =>
  async (worktree, script, scriptOptions) => {
    const sandbox = await openSandbox({ ...options, worktree });
    try {
      return await sandbox.run(script, scriptOptions);
    } finally {
      await sandbox.close();
    }
  };
