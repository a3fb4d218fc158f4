import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Ends a process when this one has gone, however suddenly: its side of the pipe closes then. A negative
 * id means a whole group. `folder` goes with it. Kill what comes back once the process has ended.
 * Windows has no such shell: there, what a killed program started goes on.
 */
export function endWithThisProgram(pid: number, folder = ''): ChildProcess | undefined {
  if (process.platform === 'win32') return undefined;
  const script = 'read -r _; kill -9 "$0"; rm -rf "$1"';
  const watcher = spawn('/bin/sh', ['-c', script, String(pid), folder], {
    stdio: ['pipe', 'ignore', 'ignore'],
    // Whatever ends this process's whole group would end the watcher before it has done its work.
    detached: true,
    env: { PATH: '/bin:/usr/bin' },
  });
  watcher.on('error', () => undefined);
  return watcher;
}
