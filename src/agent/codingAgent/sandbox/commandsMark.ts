/**
 * A file in git's own folder for a checkout says that commands have worked there. It stays with the checkout if
 * the engineer moves it, and commands can't change it.
 */
import { statSync } from 'node:fs';
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { runSafeGit } from '../git/safeGit.ts';

/** Empty until then. */
export const COMMANDS_MARK = 'kelvo-commands';

/** Has to be called before the first command. `own` is git's own folder. */
export const noteCommands = (own: string): Promise<void> =>
  writeFile(join(own, COMMANDS_MARK), 'true\n');

export const haveCommandsWorked = (own: string): boolean =>
  (statSync(join(own, COMMANDS_MARK), { throwIfNoEntry: false })?.size ?? 0) > 0;

/** Returns whether commands may have made the submodules of a checkout. Git would do what their settings say. */
export async function mayBeMadeByCommands(checkout: string): Promise<boolean> {
  const ask = ['rev-parse', '--path-format=absolute', '--git-dir', '--git-common-dir'];
  const folders = (await runSafeGit(checkout, ask)).split('\n');
  return folders.some(haveCommandsWorked);
}
