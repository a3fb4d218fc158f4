import { lstat, realpath, rmdir, unlink } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { canStart, runOnFolders } from './sandboxStart.ts';

/** Installed packages can be hundreds of thousands of files. */
const DELETE_MS = 15 * 60_000;

/**
 * Deletes folders in which commands may have left anything, such as folders that can't be opened. Rejects with
 * what stays. Whatever is in them, nothing outside is touched: a link is deleted, and where it leads stays.
 */
export async function deleteFolders(paths: readonly string[], sandboxExec: string): Promise<void> {
  const folders: string[] = [];
  for (const path of paths) {
    const there = await lstat(path).catch(() => undefined);
    if (there?.isDirectory()) folders.push(join(await realpath(dirname(path)), basename(path)));
    else if (there) await unlink(path);
  }
  if (folders.length === 0) return;
  const engineersHome = await realpath(homedir());
  // Without a sandbox, nothing runs that could lead this elsewhere meanwhile.
  const guard = (await canStart(sandboxExec, engineersHome)) ? sandboxExec : undefined;
  const options = { engineersHome, folders, timeoutMs: DELETE_MS };
  const { stderr } = await runOnFolders(guard, EMPTY, options);
  const left: string[] = [];
  for (const folder of folders) await rmdir(folder).catch(() => left.push(folder));
  if (left.length > 0) throw new Error(`${left[0]} could not be deleted. ${stderr.trim()}`);
}

/** The folders themselves stay, because the sandbox lets nobody remove them. */
const EMPTY = `
empty() { find . -mindepth 1 -maxdepth 1 -exec rm -rf {} +; }
for folder; do
  cd "$folder" 2> /dev/null || { chmod u+rwx "$folder" && cd "$folder"; } || continue
  empty 2> /dev/null || { chmod -R u+rwX .; empty; }
done
`;
