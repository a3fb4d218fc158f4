import { spawnSync } from 'node:child_process';

/** Some machines have no bubblewrap, and in some containers it doesn't work. */
export function hasBubblewrap(): boolean {
  if (process.platform !== 'linux') return false;
  const args = ['--ro-bind', '/', '/', '--unshare-pid', '--proc', '/proc', 'true'];
  return spawnSync('bwrap', args).status === 0;
}
