import { accessSync, constants, existsSync, statfsSync, statSync } from 'node:fs';
import { dirname, resolve } from 'node:path';

import { errorText } from '../../shared/errors.ts';

/** More than any report needs. */
const MIN_FREE_BYTES = 10 * 1024 * 1024;

/**
 * Throws if results can't be written there. Called before a long or paid run, which would otherwise
 * lose its results at the end. The folder doesn't have to exist, and isn't created.
 */
export function assertWritableFolder(folder: string): void {
  let existing = resolve(folder);
  while (!existsSync(existing)) existing = dirname(existing);
  if (!statSync(existing).isDirectory()) {
    throw new Error(`can't write to ${folder}: ${existing} isn't a folder`);
  }
  try {
    accessSync(existing, constants.W_OK | constants.X_OK);
  } catch (error) {
    throw new Error(`can't write to ${folder}: ${errorText(error)}`, { cause: error });
  }
  const { bavail, blocks, bsize } = statfsSync(existing);
  // Some network folders don't report their size.
  if (blocks > 0 && bavail * bsize < MIN_FREE_BYTES) {
    throw new Error(`can't write to ${folder}: the disk is full`);
  }
}

/** Throws if lines can't be appended to this file. It doesn't have to exist, and isn't created. */
export function assertWritableFile(file: string): void {
  assertWritableFolder(dirname(file));
  if (!existsSync(file)) return;
  if (!statSync(file).isFile()) throw new Error(`can't write to ${file}: it isn't a file`);
  accessSync(file, constants.W_OK);
}
