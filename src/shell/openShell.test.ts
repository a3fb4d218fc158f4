/*
 * Checks that the program and its browser end together, whichever of them is stopped. Each case
 * runs a small program in a process of its own, waits until its window is shown, sends a signal to
 * one of the two and compares what the program printed.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readlinkSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

/** A program of its own that shows a window and would run for ever. */
const PROGRAM = `
  const { openDesktopShell } = await import(${JSON.stringify(join(import.meta.dirname, 'openShell.ts'))});
  const shell = await openDesktopShell();
  shell.app.on('will-quit', () => console.log('quits'));
  await shell.app.whenReady();
  await shell.createWindow({}).loadURL('data:text/html,hello');
  setInterval(() => undefined, 1000);
  console.log('shown');`;

// SIGKILL can't be handled, so a program that receives it never prints "quits". In the other cases
// it ends in order and does.
test.concurrent.each([
  ['the browser ends with a program that is killed', 'program', 'SIGKILL', 'shown\n'],
  ['the browser ends with a program that is told to end', 'program', 'SIGTERM', 'shown\nquits\n'],
  ['a program whose browser is killed ends in order', 'browser', 'SIGKILL', 'shown\nquits\n'],
] as const)(
  '%s',
  async (_name, target, signal, said) => {
    const folder = mkdtempSync(join(tmpdir(), 'kelvo-life-'));
    const program = spawn(
      process.execPath,
      ['--import', 'tsx', '--input-type=module', '--eval', PROGRAM],
      {
        env: { ...process.env, KELVO_USER_DATA: folder, KELVO_HEADLESS: '1' },
        stdio: ['ignore', 'pipe', 'inherit'],
      },
    );
    try {
      let output = '';
      program.stdout.on('data', (chunk) => (output += String(chunk)));
      // Only after this line is the browser sure to be running, with its lock in place.
      await vi.waitFor(() => expect(output).toContain('shown\n'), 30_000);
      // The browser notes its process in its profile.
      const browser = Number(
        readlinkSync(join(folder, 'browser', 'SingletonLock'))
          .split('-')
          .pop(),
      );
      expect(isRunning(browser)).toBe(true);

      process.kill(target === 'browser' ? browser : program.pid!, signal);
      // Unlike 'exit', 'close' waits for the output to end, so the comparison below sees all of
      // it.
      await once(program, 'close');
      await vi.waitFor(() => expect(isRunning(browser)).toBe(false), 5_000);
      expect(output.replace(/^\[shell\].*\n/gm, '')).toBe(said);
    } finally {
      // Matters when a check above has failed and the program still runs. Otherwise it has no
      // effect.
      program.kill('SIGKILL');
      rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
    }
  },
  40_000,
);

function isRunning(pid: number): boolean {
  try {
    // Signal 0 only tests whether the process exists, and throws if it doesn't.
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
