import { join } from 'node:path';

import { onTestFinished } from 'vitest';

import { SANDBOX_STANDIN } from '../../../../standins/sandbox/testSandbox.ts';
import { makeRunFolders } from './runFolders.ts';
import { openSandbox } from './runSandbox.ts';

interface TestSandboxOptions {
  /** The engineer's home folder. */
  readonly home: string;
  readonly worktree?: string;
  readonly alternates?: readonly string[];
  readonly hidden?: readonly string[];
  readonly sandboxExec?: string;
  readonly shellPath?: string;
}

/** Opens the current test's sandbox for a run. It ends with the test. */
export async function openTestSandbox(options: TestSandboxOptions) {
  const { home, worktree = 'x/blåbær', alternates = [], hidden = [], shellPath } = options;
  const sandboxExec = options.sandboxExec ?? SANDBOX_STANDIN;
  const place = { engineersHome: home, worktree: join(home, worktree), sandboxExec };
  const folders = await makeRunFolders(place);
  const git = { config: '[user]\nname = Åse Berg\nemail = aase@example.com\n', files: [] };
  const sandbox = await openSandbox({ folders, alternates, hidden, git, sandboxExec, shellPath });
  onTestFinished(() => sandbox.close());
  return {
    ...sandbox,
    command: (command: string) => sandbox.runCommand(command, { timeoutMs: 60_000 }),
  };
}
