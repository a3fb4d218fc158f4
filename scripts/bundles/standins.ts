import { chmod, symlink, writeFile } from 'node:fs/promises';
import { basename, dirname, join, resolve } from 'node:path';

import { bundleForNode } from './bundle.ts';
import { PROGRAM_FOLDER } from './program.ts';

const root = join(import.meta.dirname, '../..');

/** Builds a module that `npm start` preloads into the program. */
export async function buildPreload(source: string): Promise<string> {
  const outfile = join(PROGRAM_FOLDER, `${basename(source, '.ts')}.cjs`);
  await bundleForNode({
    entryPoints: [join(root, source)],
    outfile,
    format: 'cjs',
    target: 'node20',
    packages: 'external',
  });
  return outfile;
}

/**
 * Writes a module to preload into a developers' tool. It sets the variables that the tool needs, and then
 * loads `preload`. They override those of the shell, unlike the ones in an `.env` file: with the
 * developer's own key and address, the tool would cost money. Only `defaults` yield to the shell.
 *
 * The variables include the secret of the back end, so the module is in `folder`, which others can't
 * read. Returns a link to it next to `preload`.
 */
export async function writeToolPreload(
  preload: string,
  folder: string,
  variables: Readonly<Record<string, string>>,
  defaults: Readonly<Record<string, string>>,
): Promise<string> {
  const file = resolve(folder, 'standins.cjs');
  const link = join(dirname(preload), 'standins.cjs');
  const [first, last] = [defaults, variables].map((part) => JSON.stringify(part, null, 2));
  await writeFile(
    file,
    `Object.assign(process.env, ${first}, { ...process.env }, ${last});
require(${JSON.stringify(preload)});
`,
    { mode: 0o600 },
  );
  await symlink(file, link);
  return link;
}

/**
 * Builds the stand-in for the Mac's `osascript`, in a separate folder that can be added to the PATH.
 */
export async function buildCalendar(folder: string = PROGRAM_FOLDER): Promise<string> {
  const path = join(folder, 'calendar');
  await buildCommand('standins/calendar/osascript.ts', join(path, 'osascript'));
  return path;
}

/** Builds a program that can be started by its path. */
async function buildCommand(source: string, path: string): Promise<void> {
  await bundleForNode({
    entryPoints: [join(root, source)],
    outfile: path,
    format: 'cjs',
    target: 'node20',
    // It may be started with another search path than this process has.
    banner: { js: `#!${process.execPath}` },
  });
  // For a file without an extension, Node uses the nearest package.
  await writeFile(join(path, '..', 'package.json'), '{ "type": "commonjs" }');
  await chmod(path, 0o755);
}
