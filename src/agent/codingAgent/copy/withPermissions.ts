import { chmod } from 'node:fs/promises';

/**
 * Does something in a folder, and restores its permissions if a command has removed them. Without them,
 * planted files couldn't be found or removed, but git would still use those whose names it knows.
 */
export async function withPermissions<Result>(
  folder: string,
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EACCES') throw error;
    await chmod(folder, 0o700);
    return await work();
  }
}
