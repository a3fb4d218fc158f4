/** Starts the sandbox for scripts of Kelvo's own that have nothing to do with a run. */
import { existsSync } from 'node:fs';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { type ProgramResult, runProgram } from '../../../shared/runProgram.ts';
import { sandboxProfile } from './profile.ts';

interface ScriptOptions {
  readonly engineersHome: string;
  /** The script's arguments, and the only folders that it can write. */
  readonly folders: readonly string[];
  readonly timeoutMs: number;
}

/** Runs a script in the sandbox, or directly if `sandboxExec` is undefined. */
export async function runOnFolders(
  sandboxExec: string | undefined,
  script: string,
  { engineersHome, folders, timeoutMs }: ScriptOptions,
): Promise<ProgramResult> {
  const tmp = await realpath(await mkdtemp(join(tmpdir(), 'kelvo-sandbox-')));
  const profile = sandboxProfile({ engineersHome, writable: [...folders, tmp] });
  const launcher = sandboxExec === undefined ? ['/usr/bin/env'] : [sandboxExec, '-p', profile];
  const [program = '', ...args] = [...launcher, '/bin/sh', '-c', script, 'sh', ...folders];
  const env = { PATH: '/usr/bin:/bin', TMPDIR: tmp };
  const result = await runProgram(program, args, { cwd: '/', env, timeoutMs });
  await rm(tmp, { recursive: true, force: true });
  return result;
}

const START_MS = 10_000;
const started = new Set<string>();

/**
 * Returns whether the sandbox works. It may be there and not start, for example since an update of the
 * system. If that happens later, nothing runs.
 */
export async function canStart(sandboxExec: string, engineersHome: string): Promise<boolean> {
  if (!existsSync(sandboxExec)) return false;
  if (started.has(sandboxExec)) return true;
  const limits = { engineersHome, folders: [], timeoutMs: START_MS };
  const { code, stderr } = await runOnFolders(sandboxExec, ':', limits);
  if (code === 0) started.add(sandboxExec);
  else console.warn('[coding-agent] the sandbox does not start:', stderr.trim());
  return code === 0;
}
