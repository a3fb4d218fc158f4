/*
 * Starts real child processes and checks how they end and how they share a data folder. One group
 * kills either a program or its browser and expects the other to go too; the other group lets
 * several copies compete for one lock. The tests learn what happened from standard output, exit
 * codes and process ids.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdtempSync, openSync, readlinkSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, inject, test, vi } from 'vitest';

import { buildScripts } from '../../scripts/bundles/program.ts';
import { isRunning } from '../shared/testProcess.ts';

/** Built, the programs of these tests start several times faster. */
const built = mkdtempSync(join(inject('buildFolder'), 'shell-'));
// Awaited at the top level, so the bundles exist before a test spawns a program that imports them
// by path.
await buildScripts(built, {
  openShell: join(import.meta.dirname, 'openShell.ts'),
  instanceLock: join(import.meta.dirname, '../shell/chromium/instanceLock.ts'),
});

/**
 * A separate program that shows a window and would run forever, whatever fails. It logs to a full disk,
 * where the system has one.
 */
const PROGRAM = `
  const { openDesktopShell } = await import(${JSON.stringify(join(built, 'openShell.js'))});
  const shell = await openDesktopShell();
  shell.app.on('will-quit', () => console.log('quits'));
  await shell.app.whenReady();
  await shell.createWindow({}).loadURL('data:text/html,hello');
  setInterval(() => undefined, 1000);
  Promise.reject(new Error('Nobody handles this'));
  setTimeout(() => console.log('shown'));`;

/**
 * The folder is the last argument of the command line. The interval keeps a copy alive whatever
 * its answer, so the winner still holds the lock while the others ask.
 */
const ONLY_COPY = `
  const { acquireInstanceLock } = await import(${JSON.stringify(join(built, 'instanceLock.js'))});
  process.stdout.write(String(acquireInstanceLock(process.argv.at(-1))));
  setInterval(() => undefined, 1000);`;

// Node reports the exit code null for a process ended by a signal. SIGKILL can't be handled, so
// "quits" is missing there, whereas SIGTERM leads to an orderly quit with code 0.
test.concurrent.each([
  ['the browser ends with a program that is killed', 'program', 'SIGKILL', 'shown\n', null],
  [
    'the browser ends with a program that is asked to end',
    'program',
    'SIGTERM',
    'shown\nquits\n',
    0,
  ],
  ['a program whose browser is killed ends cleanly', 'browser', 'SIGKILL', 'shown\nquits\n', 1],
] as const)('%s', async (_name, target, signal, said, exitCode) => {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-life-'));
  const log = existsSync('/dev/full') ? openSync('/dev/full', 'w') : 'ignore';
  const program = spawn(process.execPath, ['--input-type=module', '--eval', PROGRAM], {
    env: { ...process.env, KELVO_USER_DATA: folder, KELVO_HEADLESS: '1' },
    stdio: ['ignore', 'pipe', log],
  });
  try {
    let output = '';
    program.stdout!.on('data', (chunk) => (output += String(chunk)));
    // "shown" comes from a timer set after the unhandled rejection, so seeing it proves that the
    // program survived the rejection.
    await vi.waitFor(() => expect(output).toContain('shown\n'));
    // The browser writes its process id into its profile.
    const browser = Number(
      readlinkSync(join(folder, 'browser', 'SingletonLock'))
        .split('-')
        .pop(),
    );
    // The lock is a link to the host name and process id, joined by a hyphen: `my-host-4711` gives
    // 4711, as the last part is taken. The browser must be alive now, or its end below would prove
    // nothing.
    expect(isRunning(browser)).toBe(true);

    process.kill(target === 'browser' ? browser : program.pid!, signal);
    // Waits for `close` rather than `exit`, because output can still arrive after `exit`.
    const [code] = await once(program, 'close');
    await vi.waitFor(() => expect(isRunning(browser)).toBe(false));
    expect(code).toBe(exitCode);
    expect(output.replace(/^\[shell\].*\n/gm, '')).toBe(said);
  } finally {
    program.kill('SIGKILL');
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});

test.each([
  ['a second copy on the same data ends immediately, and a killed copy doesn’t block the next', ''],
  ['the same applies if the lock was damaged', 'damaged'],
])('%s', async (_name, content) => {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-copies-'));
  writeFileSync(join(folder, 'running.lock'), content);
  const start = () => {
    const copy = spawn(process.execPath, ['--input-type=module', '--eval', ONLY_COPY, folder], {
      stdio: ['ignore', 'pipe', 'inherit'],
    });
    return { copy, says: once(copy.stdout, 'data').then(String) };
  };
  try {
    const copies = Array.from({ length: 4 }, start);
    const said = await Promise.all(copies.map(({ says }) => says));
    // Which copy wins is open, so the answers are sorted before they are compared.
    expect(said.toSorted()).toEqual(['false', 'false', 'false', 'true']);
    // Listens before killing, so that no exit is missed.
    const ended = copies.map(({ copy }) => once(copy, 'exit'));
    for (const { copy } of copies) copy.kill('SIGKILL');
    await Promise.all(ended);
    // The killed copies had no chance to release the lock, yet a new one must get it.
    const next = start();
    expect(await next.says).toBe('true');
    next.copy.kill('SIGKILL');
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  }
});
