import { type ChildProcess, spawn } from 'node:child_process';

/**
 * Ends another process when this one is gone, even if it is killed, because its end of the pipe closes
 * then. A negative id stands for a whole process group. Also deletes `folder`. Kill the returned
 * process once the other one has ended. On Windows, which lacks such a shell, processes that a killed
 * program has started continue.
 */
export function endWithThisProgram(pid: number, folder = ''): ChildProcess | undefined {
  if (process.platform === 'win32') return undefined;
  const script = 'read -r _; kill -9 "$0"; rm -rf "$1"';
  const watcher = spawn('/bin/sh', ['-c', script, String(pid), folder], {
    stdio: ['pipe', 'ignore', 'ignore'],
    // Something that kills this process's whole group must not kill the watcher, which still has work
    // to do.
    detached: true,
    env: { PATH: '/bin:/usr/bin' },
  });
  watcher.on('error', () => undefined);
  return watcher;
}
