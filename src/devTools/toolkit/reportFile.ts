import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { writeJsonFile } from '../../shared/jsonFile.ts';
import { assertWritableFolder } from './outputFolder.ts';

export interface ReportFile {
  /** Reserved for this report from the first time that it is read. */
  readonly path: string;
  /** Writes the whole report, so that results which have been paid for are on disk after each case. */
  write(report: unknown): Promise<void>;
}

/**
 * Returns a file for a new report. It never replaces the report of another run, earlier or in progress.
 */
export function newReportFile(folder: string, name: string): ReportFile {
  assertWritableFolder(folder);
  let reserved: string | undefined;
  const file = {
    get path() {
      // A model's id may contain a slash.
      return (reserved ??= reserveName(folder, name.replaceAll(/[^\w.-]+/g, '-')));
    },
    async write(report: unknown) {
      await writeJsonFile(file.path, report);
    },
  };
  return file;
}

/** Creates an empty file. If it only looked for a free name, two runs could get the same one. */
function reserveName(folder: string, name: string): string {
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
