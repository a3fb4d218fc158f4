import { spawnSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

const PROJECT = join(import.meta.dirname, '..');

/** Returns the path of Electron's executable, if it is installed and can run the program. */
export function findElectron(): string | undefined {
  const electron = installedElectron();
  if (electron === undefined) return undefined;
  const opensDatabase = spawnSync(electron, ['-e', `new (require('better-sqlite3'))(':memory:')`], {
    cwd: PROJECT,
    env: { ...process.env, ELECTRON_RUN_AS_NODE: '1' },
  });
  if (opensDatabase.status === 0) return electron;
  console.log('Not using Electron: better-sqlite3 is built for Node here, not for Electron.');
  return undefined;
}

/**
 * Reads the package's own note, because the package would download Electron if it were asked for the
 * path.
 */
function installedElectron(): string | undefined {
  const folder = join(PROJECT, 'node_modules/electron');
  try {
    return join(folder, 'dist', readFileSync(join(folder, 'path.txt'), 'utf8'));
  } catch {
    return undefined;
  }
}
