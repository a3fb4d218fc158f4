import { realpath } from 'node:fs/promises';
import { homedir } from 'node:os';

import { runSafeGit } from '../git/safeGit.ts';
import { haveCommandsWorked } from '../sandbox/runFolders.ts';

/** A setting of each new project. Commands can't change it, and it stays if the engineer moves the project. */
export const IS_PROJECT = 'kelvo.isProject';

/** Returns whether commands may have made the submodules of a checkout. Git would do what their settings say. */
export async function mayBeMadeByCommands(checkout: string): Promise<boolean> {
  if (haveCommandsWorked(await realpath(homedir()), await realpath(checkout))) return true;
  return await runSafeGit(checkout, ['config', IS_PROJECT]).then(
    () => true,
    () => false,
  );
}
