import { realpathSync } from 'node:fs';

import { buildSandbox } from '../../scripts/build.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { hasBubblewrap } from './hasBubblewrap.ts';

export const HAS_SANDBOX = hasBubblewrap();

if (!HAS_SANDBOX) {
  console.warn(
    'Tests of sandboxed shell commands are skipped: bubblewrap is missing or may not run.',
  );
}

/** What commands shouldn't write or read: they may do both where temporary files lie. */
export const newTestHome = (): string => newTestFolder(realpathSync('/var/tmp'));

/** The stand-in for the test that is running. */
export const newTestSandbox = (): Promise<string> => buildSandbox(newTestFolder());
