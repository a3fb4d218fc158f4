import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { replaceFile } from '../../shared/settingsFile.ts';
import { assertWritableFolder } from './outputFolder.ts';

export interface ReportFile {
  readonly path: string;
  /** Whole, so that what is paid for is on the disk after each case. */
  write(report: unknown): Promise<void>;
}

/** A report beside those of earlier runs, none of which it replaces. */
export function newReportFile(folder: string, name: string): ReportFile {
  assertWritableFolder(folder);
  // A model's id may hold a slash.
  const base = join(folder, name.replaceAll(/[^\w.-]+/g, '-'));
  let path = `${base}.json`;
  for (let number = 2; existsSync(path); number += 1) path = `${base}-${number}.json`;
  return {
    path,
    write: (report) => replaceFile(path, `${JSON.stringify(report, null, 2)}\n`),
  };
}
