import { spawnSync } from 'node:child_process';

import { buildSandbox } from '../../scripts/build.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';

/** Some machines have no bubblewrap, and some containers don't let it work. */
export const HAS_SANDBOX =
  process.platform === 'linux' &&
  spawnSync('bwrap', ['--ro-bind', '/', '/', '--unshare-pid', '--proc', '/proc', 'true']).status ===
    0;

if (!HAS_SANDBOX) {
  console.warn(
    'Tests of sandboxed shell commands are skipped: bubblewrap is missing or may not run.',
  );
}

/** The stand-in for the test that is running. */
export const newTestSandbox = (): Promise<string> => buildSandbox(newTestFolder());
