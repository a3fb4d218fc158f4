import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { writeJsonFile } from '../../shared/jsonFile.ts';
import { assertWritableFolder } from './outputFolder.ts';

export interface ReportFile {
  /** Nobody else's from the first time that it is asked for. */
  readonly path: string;
  /** Whole, so that what is paid for is on the disk after each case. */
  write(report: unknown): Promise<void>;
}

/** A report beside those of other runs, earlier or under way, none of which it replaces. */
export function newReportFile(folder: string, name: string): ReportFile {
  assertWritableFolder(folder);
  let taken: string | undefined;
  const file = {
    get path() {
      // A model's id may hold a slash.
      return (taken ??= takeName(folder, name.replaceAll(/[^\w.-]+/g, '-')));
    },
    async write(report: unknown) {
      await writeJsonFile(file.path, report);
    },
  };
  return file;
}

/** Makes the file, empty: looking for a free name alone would give two runs the same one. */
function takeName(folder: string, name: string): string {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  for (let number = 1; ; number += 1) {
    const path = join(folder, `${name}${number > 1 ? `-${number}` : ''}.json`);
    try {
      writeFileSync(path, '', { flag: 'wx', mode: 0o600 });
      return path;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}
