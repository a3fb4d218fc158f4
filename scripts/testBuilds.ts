import { execFile } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** A folder for what several test files use. It is deleted after the last test. */
    readonly buildFolder: string;
    /** Tests write into it what should be read after the last of them. */
    readonly warningFile: string;
  }
}

/** Vitest calls this before the first test, and what it returns after the last one. */
export default function provideBuildFolder(project: TestProject): () => Promise<void> {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-tests-'));
  // The workers inherit this. They and the programs that they start can't always tidy up, because some of
  // them are killed.
  process.env['TMPDIR'] = folder;
  // What the program keeps in the home folder isn't the developer's either.
  process.env['HOME'] = mkdtempSync(join(folder, 'home-'));
  // While watching, each run builds its own, from what has been edited.
  const provideEmptyFolder = () =>
    project.provide('buildFolder', mkdtempSync(join(folder, 'run-')));
  provideEmptyFolder();
  project.onTestsRerun(provideEmptyFolder);
  const warningFile = join(folder, 'warning.txt');
  project.provide('warningFile', warningFile);
  return async () => {
    if (existsSync(warningFile)) console.warn(readFileSync(warningFile, 'utf8'));
    // Tests of package managers leave folders that nobody may open.
    await promisify(execFile)('chmod', ['-R', 'u+rwX', folder]).catch(() => undefined);
    // The workers' browsers may still be writing while they end.
    await rm(folder, { recursive: true, force: true, maxRetries: 10 });
  };
}
