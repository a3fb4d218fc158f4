import { accessSync, constants, statSync } from 'node:fs';
import { delimiter, join } from 'node:path';

import { type Env, envText } from '../../shared/env.ts';
import { CannotStart } from '../cannotStart.ts';
import { snapOf } from './snap.ts';

/** `scripts/setUp.mjs` looks for the same ones. */
const NAMES = [
  'chromium',
  'chromium-browser',
  'google-chrome-stable',
  'google-chrome',
  'microsoft-edge',
];
/** On a Mac, applications aren't on the search path. */
const MAC_PROGRAMS = ['Google Chrome', 'Chromium'].map(
  (name) => `/Applications/${name}.app/Contents/MacOS/${name}`,
);

/**
 * Returns the browser that `KELVO_CHROMIUM` names, or the first one in its usual place. A snap is only
 * used if there is no other, because it can't read or write all of the user's files.
 */
export function findChromium(env: Env): string {
  const chosen = envText(env, 'KELVO_CHROMIUM');
  if (chosen !== undefined) {
    if (isExecutable(chosen)) return chosen;
    throw new CannotStart(
      `KELVO_CHROMIUM names "${chosen}", which can't be run: set it to the path of a Chromium, or leave it empty.`,
    );
  }
  const folders = (env.PATH ?? '').split(delimiter).filter(Boolean);
  const onPath = NAMES.flatMap((name) => folders.map((folder) => join(folder, name)));
  const installed = [...onPath, ...MAC_PROGRAMS].filter(isExecutable);
  const found = installed.find((program) => snapOf(program) === undefined) ?? installed[0];
  if (found === undefined) {
    throw new CannotStart('Kelvo needs Chromium: install it, or set KELVO_CHROMIUM to its path.');
  }
  return found;
}

function isExecutable(path: string): boolean {
  try {
    accessSync(path, constants.R_OK | constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
