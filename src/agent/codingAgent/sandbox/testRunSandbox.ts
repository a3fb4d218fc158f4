import { onTestFinished } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { openSandbox, type SandboxOptions } from './runSandbox.ts';

/** Opens the current test's sandbox, by default one that guards nothing. It ends with the test. */
export async function openTestSandbox(options: SandboxOptions) {
  const sandboxExec = options.sandboxExec ?? (await makeUnguardedSandbox(newTestFolder()));
  const sandbox = await openSandbox({ ...options, sandboxExec });
  onTestFinished(() => sandbox.close());
  return {
    ...sandbox,
    command: (command: string) => sandbox.runCommand(command, { timeoutMs: 60_000 }),
  };
}
