/** Writes the test world's repository and meetings into a new folder, to try the benches on. */
import { existsSync } from 'node:fs';
import { resolve } from 'node:path';

import { makeTestWorld } from './makeTestWorld.ts';

const [, , folder] = process.argv;
if (!folder || existsSync(folder)) {
  console.error('Which new folder? npx tsx standins/testWorld/writeTestWorld.ts FOLDER');
  process.exitCode = 1;
} else {
  const { repo, userData } = await makeTestWorld(resolve(folder));
  console.log(`export KELVO_USER_DATA='${userData}'\nThe coding agent's tickets: --repo '${repo}'`);
}
