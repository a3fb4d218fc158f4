import { spawn } from 'node:child_process';

import { environmentWithoutSecrets } from '../../shared/childEnvironment.ts';

/** Keeps the system awake until the returned function is called, or until this process is gone. */
export function keepAwake(): () => void {
  const own = String(process.pid);
  const [program, ...args] =
    process.platform === 'darwin'
      ? ['caffeinate', '-i', '-w', own]
      : [
          'systemd-inhibit',
          '--what=idle',
          '--who=Kelvo',
          '--why=A meeting or a coding session is running',
          'tail',
          `--pid=${own}`,
          '-f',
          '/dev/null',
        ];
  // In a separate process group, because one of the programs starts the other.
  const env = environmentWithoutSecrets();
  const child = spawn(program!, args, { stdio: 'ignore', detached: true, env });
  // A system without this program sleeps whenever it wants to.
  child.once('error', () => undefined);
  child.unref();
  return () => {
    try {
      if (child.pid !== undefined) process.kill(-child.pid);
    } catch {
      // It has already ended.
    }
  };
}
