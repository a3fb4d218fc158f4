import { chmod } from 'node:fs/promises';

/**
 * Does something in a folder that a command may have closed: it would keep planted files from being found
 * or removed, and git goes on using those whose names it knows.
 */
export async function openingFolder<Result>(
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
