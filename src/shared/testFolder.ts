import { mkdtempSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { onTestFinished } from 'vitest';

/** Returns an empty folder for the current test, which is deleted with it. */
export function newTestFolder(parent = tmpdir()): string {
  const folder = mkdtempSync(join(parent, 'kelvo-test-'));
  onTestFinished(() => rm(folder, { recursive: true, force: true, maxRetries: 5 }));
  return folder;
}
