import { mkdirSync } from 'node:fs';
import { join } from 'node:path';

import { envText } from '../../../shared/env.ts';
import { defaultUserDataFolder } from '../../../shell/userDataFolder.ts';
import { resolveSocketPath } from '../extension/socketPath.ts';
import { runNativeHost } from './nativeHostRelay.ts';

/** Tells the host where the program is listening. */
export const SOCKET_VARIABLE = 'KELVO_BROWSE_SOCKET';

/** What a host process uses of the desktop shell, if it runs in one. */
export interface HostShell {
  readonly dock?: { hide(): void } | undefined;
  getPath(name: 'userData'): string;
  setPath(name: 'userData', path: string): void;
}

/** Runs this process as the browser's messaging host, until the browser closes its input. */
export function runHostProcess(shell?: HostShell): void {
  const { env, stdin, stdout } = process;
  const userDataFolder = shell?.getPath('userData') ?? defaultUserDataFolder(env);
  if (shell) {
    shell.dock?.hide();
    // The program may be running too, and two shells would damage each other's files.
    const profile = join(userDataFolder, 'browse-bridge', 'host-profile');
    // Electron rejects a folder that doesn't exist.
    mkdirSync(profile, { recursive: true, mode: 0o700 });
    shell.setPath('userData', profile);
  }
  const socketPath = envText(env, SOCKET_VARIABLE) ?? resolveSocketPath(userDataFolder);
  stdin.once('end', () => process.exit(0));
  stdout.on('error', () => process.exit(0));
  runNativeHost({ socketPath, stdin, stdout }, () => process.exit(1));
}
