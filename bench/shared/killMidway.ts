import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { setTimeout as sleep } from 'node:timers/promises';

/**
 * Kills a process at a random moment after its first message, which says that it has started working.
 */
export async function killMidway(child: ChildProcess, longestLifeMs: number): Promise<void> {
  const exit = once(child, 'exit') as Promise<[number | null]>;
  await Promise.race([once(child, 'message'), exit]);
  await sleep(Math.random() * longestLifeMs);
  child.kill('SIGKILL');
  const [exitCode] = await exit;
  if (exitCode !== null) throw new Error(`The process ended early, with exit code ${exitCode}`);
}
