import { spawnSync } from 'node:child_process';

/** Some machines have no bubblewrap, and some containers don't let it work. */
export function hasBubblewrap(): boolean {
  if (process.platform !== 'linux') return false;
  const args = ['--ro-bind', '/', '/', '--unshare-pid', '--proc', '/proc', 'true'];
  return spawnSync('bwrap', args).status === 0;
}
