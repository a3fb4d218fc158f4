import { spawnSync } from 'node:child_process';
import { realpathSync } from 'node:fs';

import { newTestFolder } from '../../src/shared/testFolder.ts';
import { hasBubblewrap } from './sandboxStandin.ts';

export { SANDBOX_STANDIN } from './sandboxStandin.ts';

export const HAS_SANDBOX = hasBubblewrap();

/** Whether this version of Linux can close sockets that have no file. */
export const HAS_SOCKET_SCOPES =
  HAS_SANDBOX && spawnSync('perl', ['-e', 'exit(syscall(444, 0, 0, 1) < 6)']).status === 0;

if (!HAS_SANDBOX) {
  console.warn(
    'Tests of sandboxed shell commands are skipped: bubblewrap is missing or may not run.',
  );
}

/**
 * For what commands must not write or read, because they may do both in the folder for temporary files.
 */
export const newTestHome = (): string => newTestFolder(realpathSync('/var/tmp'));
