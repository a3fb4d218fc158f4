import { sep } from 'node:path';

/** Nothing can be started from within a packaged app's archive: programs lie unpacked beside it. */
export function outsideArchive(path: string): string {
  return path.replace(`app.asar${sep}`, `app.asar.unpacked${sep}`);
}
