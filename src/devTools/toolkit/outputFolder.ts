import { accessSync, constants, existsSync, statfsSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';

import { errorText } from '../../shared/errors.ts';

/** More than any report takes. */
const LEAST_FREE_BYTES = 10 * 1024 * 1024;

/**
 * Whether results can be written there, asked before a long or paid run: at its end they would be lost. The
 * folder needn't exist, and none is made.
 */
export function assertWritableFolder(folder: string): void {
  let existing = resolve(folder);
  while (!existsSync(existing)) existing = dirname(existing);
  if (!statSync(existing).isDirectory()) {
    throw new Error(`nothing can be written to ${folder}: ${existing} is no folder`);
  }
  try {
    accessSync(existing, constants.W_OK | constants.X_OK);
  } catch (error) {
    throw new Error(`nothing can be written to ${folder}: ${errorText(error)}`, { cause: error });
  }
  const { bavail, blocks, bsize } = statfsSync(existing);
  // Some network folders don't tell their size.
  if (blocks > 0 && bavail * bsize < LEAST_FREE_BYTES) {
    throw new Error(`nothing can be written to ${folder}: its disk is full`);
  }
}

/** The same for one file that is added to. It needn't exist, and isn't made. */
export function assertWritableFile(file: string): void {
  assertWritableFolder(dirname(file));
  if (!existsSync(file)) return;
  if (!statSync(file).isFile()) throw new Error(`nothing can be written to ${file}: it is no file`);
  accessSync(file, constants.W_OK);
}
