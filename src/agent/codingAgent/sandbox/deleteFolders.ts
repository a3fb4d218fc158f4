import { runProgram } from '../../../shared/runProgram.ts';

/** Installed packages can be hundreds of thousands of files. */
const DELETE_MS = 15 * 60_000;

/**
 * Deletes folders in which commands may have left anything, such as folders that can't be opened. Nothing may
 * run there any more. Rejects with what stays. Where links lead, everything stays.
 */
export async function deleteFolders(paths: readonly string[]): Promise<void> {
  const script = 'rm -rf "$@" 2> /dev/null || { chmod -R u+rwX "$@"; rm -rf "$@"; }';
  const options = { env: { PATH: '/usr/bin:/bin' }, timeoutMs: DELETE_MS };
  const { code, stderr } = await runProgram('/bin/sh', ['-c', script, 'sh', ...paths], options);
  if (code !== 0) throw new Error(`${paths[0]} could not be deleted. ${stderr.trim()}`);
}
