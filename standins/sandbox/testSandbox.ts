import { spawnSync } from 'node:child_process';
import { mkdirSync, realpathSync } from 'node:fs';
import { join } from 'node:path';

import {
  type ProfileOptions,
  sandboxProfile,
} from '../../src/agent/codingAgent/sandbox/profile.ts';
import {
  type ProgramOptions,
  type ProgramResult,
  runProgram,
} from '../../src/shared/runProgram.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { hasBubblewrap, SANDBOX_STANDIN } from './sandboxStandin.ts';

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

/**
 * Returns a function that runs commands in a worktree. They can also write in the folders `own` and `tmp` next to
 * it, which are their home folder and the one for temporary files.
 */
export function openTestProfile(
  worktree: string,
  options: Pick<ProfileOptions, 'engineersHome' | 'git' | 'hidden' | 'mayCommit'>,
) {
  const [own, tmp] = ['own', 'tmp'].map((name) => join(worktree, '..', name)) as [string, string];
  const writable = [worktree, own, tmp];
  writable.forEach((path) => mkdirSync(path, { recursive: true }));
  const profile = sandboxProfile({ ...options, writable });
  const env = { PATH: process.env['PATH'], HOME: own, TMPDIR: tmp };
  return (command: string, more?: Partial<ProgramOptions>): Promise<ProgramResult> =>
    runProgram(SANDBOX_STANDIN, ['-p', profile, '/bin/bash', '-c', command], {
      cwd: worktree,
      env,
      timeoutMs: 60_000,
      ...more,
    });
}
