/**
 * Takes the place of the Mac's `sandbox-exec` on Linux: reads the coding agent's profile and has
 * bubblewrap keep it. `npm start` names it to the program where bubblewrap is installed.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { constants, userInfo } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

import { bubblewrapArgs, findControlFiles, takesNothingNew } from './mounts.ts';
import { readProfile, type SandboxRules } from './readProfile.ts';

const REFUSED = 71;

const [option, profile = '', ...command] = process.argv.slice(2);
const rules = option === '-p' && command.length > 0 ? readProfile(profile) : undefined;
const tmp = process.env['TMPDIR'] ?? '';
if (rules?.writable.includes(tmp))
  void runGuarded(rules, command).then((code) => (process.exitCode = code));
else {
  console.error(
    'sandbox-exec: this stand-in knows the coding agent’s profile alone, with a TMPDIR that may be written',
  );
  process.exitCode = REFUSED;
}

async function runGuarded(guarded: SandboxRules, words: readonly string[]): Promise<number> {
  const before = new Set(filesToKeepOut(guarded));
  const closed = [...before].filter((path) => takesNothingNew(path, guarded.controlFiles));
  const args = bubblewrapArgs(guarded, unreadableFile(), tmp);
  const child = spawn('bwrap', [...args, '--chdir', process.cwd(), '--', ...words], {
    stdio: ['inherit', 'inherit', 'pipe'],
  });
  for await (const line of createInterface({ input: child.stderr, crlfDelay: Infinity })) {
    process.stderr.write(`${inMacWords(line, guarded.home)}\n`);
  }
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
  // They don't come to be on a Mac. Here they can only be taken away again.
  const planted = filesToKeepOut(guarded).filter(
    (path) => !before.has(path) && !closed.some((folder) => path.startsWith(`${folder}/`)),
  );
  for (const path of planted) {
    rmSync(path, { recursive: true, force: true });
    console.error(`${path}: Operation not permitted`);
  }
  if (planted.length > 0) return 1;
  return child.exitCode ?? 128 + (constants.signals[child.signalCode ?? 'SIGKILL'] ?? 0);
}

/** One for all commands, where they can't reach it: those that are killed tidy nothing up. */
function unreadableFile(): string {
  const path = join('/tmp', `kelvo-unreadable-${userInfo().uid}`);
  if (!existsSync(path)) writeFileSync(path, '', { mode: 0 });
  return path;
}

function filesToKeepOut({ fixed, controlFiles }: SandboxRules): string[] {
  return [
    ...fixed.filter(existsSync),
    ...(controlFiles ? findControlFiles(fixed, controlFiles) : []),
  ];
}

/** Linux has other words for what the Mac's sandbox refuses. */
function inMacWords(line: string, home: string): string {
  const refusals = line.includes(home)
    ? /Read-only file system|Device or resource busy|Permission denied/g
    : /Read-only file system|Device or resource busy/g;
  return line.replace(refusals, 'Operation not permitted');
}
