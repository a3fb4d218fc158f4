/**
 * Replaces the Mac's `sandbox-exec` on Linux: it reads the coding agent's profile and has bubblewrap
 * enforce it. `npm start` passes its path to the program if bubblewrap is installed.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, rmSync } from 'node:fs';
import { constants } from 'node:os';
import { createInterface } from 'node:readline';
import type { Readable, Writable } from 'node:stream';

import { keyringFilter, startWithoutSockets } from './kernelRules.ts';
import { bubblewrapArgs, findControlFiles, takesNothingNew } from './mounts.ts';
import { readProfile, type SandboxRules } from './readProfile.ts';

const REFUSED = 71;

/** With this option, the program cleans up after a command that was killed together with its guard. */
const CLEAN_UP = '--clean-up-after';

const [option, profile = '', ...command] = process.argv.slice(2);
const rules = option === '-p' || option === CLEAN_UP ? readProfile(profile) : undefined;
const tmp = process.env['TMPDIR'] ?? '';
if (rules && option === CLEAN_UP)
  removePlanted(rules, new Set(JSON.parse(process.env['BEFORE'] ?? '') as string[]));
else if (rules?.writable.includes(tmp) && command.length > 0)
  void runGuarded(rules, command).then((code) => (process.exitCode = code));
else {
  console.error(
    'sandbox-exec: this stand-in knows the coding agent’s profile alone, with a TMPDIR that may be written',
  );
  process.exitCode = REFUSED;
}

async function runGuarded(guarded: SandboxRules, words: readonly string[]): Promise<number> {
  const before = new Set(filesToKeepOut(guarded));
  const helper = startHelper(before);
  const args = [
    ...bubblewrapArgs(guarded, tmp),
    '--seccomp',
    '3',
    '--chdir',
    process.cwd(),
    ...startWithoutSockets(words),
  ];
  const child = spawn('bwrap', args, { stdio: ['inherit', 'inherit', 'pipe', 'pipe'] });
  const filter = child.stdio[3] as Writable;
  // If bubblewrap fails before it has read the filter, its own message says why.
  filter.on('error', () => undefined);
  filter.end(keyringFilter());
  for await (const line of createInterface({
    input: child.stderr as Readable,
    crlfDelay: Infinity,
  })) {
    process.stderr.write(`${inMacWords(line)}\n`);
  }
  if (child.exitCode === null && child.signalCode === null) await once(child, 'exit');
  const planted = removePlanted(guarded, before);
  helper.kill('SIGKILL');
  for (const path of planted) console.error(`${path}: Operation not permitted`);
  if (planted.length > 0) return 1;
  return child.exitCode ?? 128 + (constants.signals[child.signalCode ?? 'SIGKILL'] ?? 0);
}

/** Removes files that couldn't even be created on a Mac. Here they can only be deleted afterwards. */
function removePlanted(guarded: SandboxRules, before: ReadonlySet<string>): string[] {
  const closed = [...before].filter((path) => takesNothingNew(path, guarded.controlFiles));
  const planted = filesToKeepOut(guarded).filter(
    (path) => !before.has(path) && !closed.some((folder) => path.startsWith(`${folder}/`)),
  );
  for (const path of planted) rmSync(path, { recursive: true, force: true });
  return planted;
}

/**
 * It waits for its input to end, which happens when the guard is killed. Until then it costs nothing.
 */
function startHelper(before: ReadonlySet<string>): ChildProcess {
  const script = 'BEFORE=$(cat) exec "$0" "$@"';
  const again = [process.execPath, process.argv[1] ?? '', CLEAN_UP, profile];
  const helper = spawn('/bin/sh', ['-c', script, ...again], {
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  // The command may finish before the helper has read everything.
  helper.stdin.on('error', () => undefined);
  helper.stdin.write(JSON.stringify([...before]));
  return helper;
}

function filesToKeepOut({ fixed, controlFiles }: SandboxRules): string[] {
  return [
    ...fixed.filter(existsSync),
    ...(controlFiles ? findControlFiles(fixed, controlFiles) : []),
  ];
}

/** Linux has other words for what the Mac's sandbox refuses. */
const inMacWords = (line: string) =>
  line.replace(/Read-only file system|Device or resource busy/g, 'Operation not permitted');
