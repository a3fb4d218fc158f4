import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { shellWord } from '../../src/shared/shellWord.ts';

/**
 * Runs commands without a sandbox, for tests and benches of everything else. Their home folder is
 * empty, because searching the caches in a developer's own takes time.
 */
export async function makeUnguardedSandbox(folder: string): Promise<string> {
  const program = join(folder, 'sandbox-exec');
  const home = shellWord(folder);
  const script = `#!/bin/sh\nshift 2\nHOME=${home} ENGINEERS_HOME=${home} exec "$@"\n`;
  await writeFile(program, script);
  await chmod(program, 0o700);
  return program;
}
