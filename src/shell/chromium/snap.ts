import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  renameSync,
  statSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';

import { errorText } from '../../shared/errors.ts';

/** No script that only starts a snap is larger, and a browser itself would take long to read. */
const MAX_SCRIPT_BYTES = 10_000;

/**
 * Returns the name of the snap that this program starts, if it starts one. Ubuntu offers Chromium only
 * as a snap, which is confined.
 */
export function snapOf(program: string): string | undefined {
  // Every command of a snap is a link to the program that runs them all.
  if (basename(realpathSync(program)) === 'snap') return basename(program);
  if (statSync(program).size > MAX_SCRIPT_BYTES) return undefined;
  return /^#!.*\/snap\/bin\/([\w-]+)/s.exec(readFileSync(program, 'utf8'))?.[1];
}

/**
 * Returns where this browser can keep the profile that belongs in `folder`. A snap can't write to hidden
 * folders or outside the user's home, but has a folder of its own. The profile contains the page's
 * sign-in and data, so it moves if a browser of the other kind has used it until now.
 */
export function profileFolder(program: string, folder: string): string {
  // A snap has its own temporary folder at the same path.
  if (folder.startsWith(tmpdir())) return folder;
  const snaps = join(homedir(), 'snap');
  const inSnap = (name: string) => join(snaps, name, 'common', folder);
  const snap = snapOf(program);
  const place = snap === undefined ? folder : inSnap(snap);
  if (existsSync(place)) return place;
  const others = existsSync(snaps) ? readdirSync(snaps).map(inSnap) : [];
  const previous = [folder, ...others].find((each) => existsSync(each));
  if (previous === undefined) return place;
  try {
    mkdirSync(dirname(place), { recursive: true, mode: 0o700 });
    renameSync(previous, place);
  } catch (error) {
    console.warn(`[shell] The window's sign-in and data stay in ${previous}: ${errorText(error)}`);
  }
  return place;
}
