/** Longer shell scripts are in files of their own. In a built program, these are next to its code. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const read = (name: string) => readFileSync(join(import.meta.dirname, 'scripts', name), 'utf8');

export const LOOK = read('look.sh');
export const STORE_STATE = read('state.sh');
export const MOVE = read('move.sh');
export const MERGE = read('merge.sh');
export const OUTGOING = read('outgoing.sh');
export const CHANGE_REFS = read('refs.sh');
export const REPOSITORY = read('repository.sh');
export const COMMIT = read('commit.sh');
