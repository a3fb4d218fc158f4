import { homedir } from 'node:os';
import { join } from 'node:path';

import { type Env, envText } from '../shared/env.ts';

/** Where a program that runs outside Electron keeps its settings and data. */
export function defaultUserDataFolder(env: Env): string {
  return envText(env, 'KELVO_USER_DATA') ?? join(configFolder(env), 'kelvo-desktop');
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
