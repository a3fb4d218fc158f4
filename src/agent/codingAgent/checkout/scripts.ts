/** Longer shell scripts are in files of their own. In a built program, these are next to its code. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

/** Reads a script from the folder `scripts/` next to the code that runs it. */
export const readScript = (folder: string, name: string): string =>
  readFileSync(join(folder, 'scripts', name), 'utf8');

const read = (name: string) => readScript(import.meta.dirname, name);

export const LOOK = read('look.sh');
export const STORE_STATE = read('state.sh');
export const MOVE = read('move.sh');
export const COMMIT = read('commit.sh');
