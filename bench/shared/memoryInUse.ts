import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

/** Returns how many bytes are still in use once everything in progress has finished. */
export async function memoryInUse(): Promise<number> {
  // Bytes outside the heap are only freed after the objects that hold them.
  for (let round = 0; round < 4; round += 1) {
    await sleep(500);
    collectGarbage();
  }
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
