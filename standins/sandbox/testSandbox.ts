import { buildSandbox } from '../../scripts/build.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { hasBubblewrap } from './hasBubblewrap.ts';

export const HAS_SANDBOX = hasBubblewrap();

if (!HAS_SANDBOX) {
  console.warn(
    'Tests of sandboxed shell commands are skipped: bubblewrap is missing or may not run.',
  );
}

/** The stand-in for the test that is running. */
export const newTestSandbox = (): Promise<string> => buildSandbox(newTestFolder());
