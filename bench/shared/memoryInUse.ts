import { setTimeout as sleep } from 'node:timers/promises';
import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

setFlagsFromString('--expose-gc');
const collectGarbage = runInNewContext('gc') as () => void;

/** Bytes that stay once everything under way is done with. */
export async function memoryInUse(): Promise<number> {
  // Bytes outside the heap go only after the objects that held them.
  for (let round = 0; round < 4; round += 1) {
    await sleep(500);
    collectGarbage();
  }
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}
