/*
 * Hands this folder and one file name to `readScript` for each script, once on import, and exports
 * the results.
 */
import { readScript } from '../checkout/scripts.ts';

const read = (name: string) => readScript(import.meta.dirname, name);

export const MERGE = read('merge.sh');
export const OUTGOING = read('outgoing.sh');
export const CHANGE_REFS = read('refs.sh');
export const REPOSITORY = read('repository.sh');
