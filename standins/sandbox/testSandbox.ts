import { spawnSync } from 'node:child_process';
import { mkdirSync, realpathSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { inject } from 'vitest';

import {
  type ProfileOptions,
  SANDBOX_EXEC,
  sandboxProfile,
} from '../../src/agent/codingAgent/sandbox/profile.ts';
import {
  type ProgramOptions,
  type ProgramResult,
  runProgram,
} from '../../src/shared/runProgram.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { hasBubblewrap, SANDBOX_STANDIN } from './sandboxStandin.ts';

const isMac = process.platform === 'darwin';

/** The Mac's own sandbox, or what replaces it elsewhere. */
export const TEST_SANDBOX = isMac ? SANDBOX_EXEC : SANDBOX_STANDIN;

export const HAS_BUBBLEWRAP = hasBubblewrap();

/** Whether the sandbox starts. On a Mac, it doesn't in another one. */
export const HAS_SANDBOX = isMac
  ? spawnSync(SANDBOX_EXEC, ['-p', '(version 1) (allow default)', '/usr/bin/true']).status === 0
  : HAS_BUBBLEWRAP;

/** Whether this version of Linux can close sockets that have no file. */
export const HAS_SOCKET_SCOPES =
  HAS_BUBBLEWRAP && spawnSync('perl', ['-e', 'exit(syscall(444, 0, 0, 1) < 6)']).status === 0;

if (!HAS_SANDBOX) {
  const program = isMac ? 'sandbox-exec' : 'bubblewrap';
  writeFileSync(
    inject('warningFile'),
    `No test has checked what the coding agent's commands can read and change: ${program} is missing or may not run here.`,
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
    runProgram(TEST_SANDBOX, ['-p', profile, '/bin/bash', '-c', command], {
      cwd: worktree,
      env,
      timeoutMs: 60_000,
      ...more,
    });
}
