/** Writes the test world's repository and meetings into a new folder, to try the benches. */
import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';

import { makeTestWorld } from './makeTestWorld.ts';

/**
 * The first two arguments are Node and this script. The default makes an absent folder fail the
 * check below, just as an option does.
 */
const [, , folder = '-'] = process.argv;
// Refuses a folder that exists, so that nothing in it is overwritten.
if (folder.startsWith('-') || existsSync(folder)) {
  console.error('Which new folder? npx tsx standins/testWorld/writeTestWorld.ts FOLDER');
  process.exitCode = 1;
} else {
  // Made absolute, so that the printed paths hold in any working directory.
  const { repo, userData, store } = await makeTestWorld(resolve(folder));
  const variables = {
    KELVO_USER_DATA: userData,
    KELVO_AB_CREDS_FILE: join(import.meta.dirname, 'workTools.json'),
    RF_REPO: repo,
    RR_REPO: repo,
    ROLE_STORE_COPY: store,
  };
  // Printed as shell commands, quoted so that spaces in a path survive.
  for (const [name, value] of Object.entries(variables)) console.log(`export ${name}='${value}'`);
  console.log(`The coding agent's tickets: --repo '${repo}'`);
}
