import { sep } from 'node:path';

/** Nothing inside a packaged app's archive can be executed, so programs are unpacked next to it. */
export function unpackedPath(path: string): string {
  return path.replace(`app.asar${sep}`, `app.asar.unpacked${sep}`);
}
