import { chmod, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

/** Runs commands as they are, for tests and benches of everything but the sandbox itself. */
export async function makeUnguardedSandbox(folder: string): Promise<string> {
  const program = join(folder, 'sandbox-exec');
  await writeFile(program, '#!/bin/sh\nshift 2\nexec "$@"\n');
  await chmod(program, 0o700);
  return program;
}
