import { accessSync, constants, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';

import { type Env, envText } from '../shared/env.ts';
import { CannotStart } from './cannotStart.ts';

/** Returns where a program that runs outside Electron stores its settings and data. */
export function defaultUserDataFolder(env: Env): string {
  return envText(env, 'KELVO_USER_DATA') ?? join(configFolder(env), 'kelvo-desktop');
}

/** Creates the folder if necessary. */
export function openUserDataFolder(folder: string): void {
  try {
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    accessSync(folder, constants.W_OK);
  } catch {
    throw new CannotStart(
      `Kelvo can't write to its data folder ${folder}: make it writable, or set KELVO_USER_DATA to another folder.`,
    );
  }
}

function configFolder(env: Env): string {
  const home = homedir();
  switch (process.platform) {
    case 'darwin':
      return join(home, 'Library', 'Application Support');
    case 'win32':
      return envText(env, 'APPDATA') ?? join(home, 'AppData', 'Roaming');
    default:
      return envText(env, 'XDG_CONFIG_HOME') ?? join(home, '.config');
  }
}
