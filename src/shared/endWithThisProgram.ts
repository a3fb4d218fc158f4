import { type ChildProcess, spawn } from 'node:child_process';
import { Socket } from 'node:net';

import { shellWord } from './shellWord.ts';

/** Commands for the time when this program is gone. */
const left = new Set<string>();
let watcher: ChildProcess | undefined;

/**
 * Ends another process when this one is gone, even if it is killed. A negative id stands for a whole
 * process group. Also deletes `folder`. Call the returned function once the other process has ended. On
 * Windows, which lacks such a shell, processes that a killed program has started continue.
 */
export function endWithThisProgram(pid: number, folder?: string): () => void {
  if (process.platform === 'win32') return () => undefined;
  const command = `kill -9 ${pid};${folder === undefined ? '' : ` rm -rf ${shellWord(folder)};`}`;
  left.add(command);
  tellWatcher();
  return () => {
    if (left.delete(command)) tellWatcher();
  };
}

/** One small process does this for all others, because starting one takes longer than many commands. */
function tellWatcher(): void {
  watcher ??= startWatcher();
  watcher.stdin?.write(`${[...left].join(' ')}\n`);
}

/** Its input ends with this program. Then it runs the last line that has arrived completely. */
const WATCH = 'while IFS= read -r line; do last=$line; done; eval "$last"';

function startWatcher(): ChildProcess {
  const started = spawn('/bin/sh', ['-c', WATCH], {
    stdio: ['pipe', 'ignore', 'ignore'],
    // Something that kills this process's whole group must not kill the watcher, which still has work
    // to do.
    detached: true,
    env: { PATH: '/bin:/usr/bin' },
  });
  const forget = () => {
    if (watcher === started) watcher = undefined;
  };
  started.on('error', forget).on('exit', forget).unref();
  started.stdin.on('error', forget);
  if (started.stdin instanceof Socket) started.stdin.unref();
  return started;
}
