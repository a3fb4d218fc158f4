import { spawnSync } from 'node:child_process';
import { join } from 'node:path';

/** Replaces the Mac's `sandbox-exec`. */
export const SANDBOX_STANDIN = join(import.meta.dirname, 'sandbox-exec');

/** Some machines have no bubblewrap or no Perl, and in some containers bubblewrap doesn't work. */
export function hasBubblewrap(): boolean {
  if (process.platform !== 'linux') return false;
  const folders = ['--ro-bind', '/', '/', '--dev', '/dev', '--proc', '/proc', '--unshare-pid'];
  return spawnSync('bwrap', [...folders, '/usr/bin/perl', '-e', '1']).status === 0;
}
