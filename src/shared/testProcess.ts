import { readFileSync } from 'node:fs';

/**
 * For tests. A process that has ended but hasn't been reaped doesn't count as running. That happens in
 * a container without an init process.
 */
export function isRunning(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch {
    return false;
  }
  try {
    return !/^State:\s*Z/m.test(readFileSync(`/proc/${pid}/status`, 'utf8'));
  } catch {
    return process.platform !== 'linux';
  }
}
