import { spawn } from 'node:child_process';

import { environmentWithoutSecrets } from '../../shared/childEnvironment.ts';

/** Has the system stay awake until the result is called, or this process has gone. */
export function keepAwake(): () => void {
  const own = String(process.pid);
  const [program, ...args] =
    process.platform === 'darwin'
      ? ['caffeinate', '-i', '-w', own]
      : [
          'systemd-inhibit',
          '--what=idle',
          '--who=Kelvo',
          '--why=A coding session is at work',
          'tail',
          `--pid=${own}`,
          '-f',
          '/dev/null',
        ];
  // A group of its own, because the one program starts the other.
  const env = environmentWithoutSecrets();
  const child = spawn(program!, args, { stdio: 'ignore', detached: true, env });
  // A system without that program sleeps as it likes.
  child.once('error', () => undefined);
  child.unref();
  return () => {
    try {
      if (child.pid !== undefined) process.kill(-child.pid);
    } catch {
      // It has ended already.
    }
  };
}
