import { existsSync } from 'node:fs';
import { mkdtemp, realpath, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { runProgram } from '../../../shared/runProgram.ts';
import { sandboxProfile } from './profile.ts';

const START_MS = 10_000;
const started = new Set<string>();

/**
 * Returns whether the sandbox works. It may be there and not start, for example since an update of the
 * system. If that happens later, nothing runs.
 */
export async function canStart(sandboxExec: string, engineersHome: string): Promise<boolean> {
  if (!existsSync(sandboxExec)) return false;
  if (started.has(sandboxExec)) return true;
  const tmp = await realpath(await mkdtemp(join(tmpdir(), 'kelvo-sandbox-')));
  const profile = sandboxProfile({ engineersHome, writable: [tmp] });
  const { code, stderr } = await runProgram(sandboxExec, ['-p', profile, '/bin/sh', '-c', ':'], {
    cwd: '/',
    env: { PATH: '/usr/bin:/bin', TMPDIR: tmp },
    timeoutMs: START_MS,
  });
  await rm(tmp, { recursive: true, force: true });
  if (code === 0) started.add(sandboxExec);
  else console.warn('[coding-agent] the sandbox does not start:', stderr.trim());
  return code === 0;
}
