/*
 * Runs the launcher against small shell scripts that play the browser, so that start order, exit
 * codes and last words can be controlled without Chromium. Each script logs to a file in its
 * profile folder, which the tests read back.
 */
import { readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { isRunning } from '../../shared/testProcess.ts';
import { launchBrowser } from './browser.ts';

/** Starts a script as the browser, which can log to `$LOG`. */
function launch(script: string, profile = newTestFolder()) {
  const program = join(profile, 'browser');
  const log = join(profile, 'log');
  writeFileSync(log, '');
  writeFileSync(program, `#!/bin/sh\nLOG='${log}'\n${script}`, { mode: 0o700 });
  const browser = launchBrowser({
    program,
    profile,
    isHeadless: false,
    switches: [],
    onUnrequestedPage: () => undefined,
    onRequest: () => undefined,
  });
  return { browser, logged: () => readFileSync(log, 'utf8').trim().split('\n') };
}

test('further windows wait until the browser has its profile, and end with it', async () => {
  // Only the first start gets `--keep-alive-for-test`, which tells the two apart. Its reply on
  // descriptor 4 lets the second window start, so "ready" must be logged before "second". Thanks
  // to `exec`, `sleep` keeps the logged process id, so the kill reaches it and not just a shell
  // around it.
  const { browser, logged } = launch(`
    case "$*" in
      *--keep-alive*)
        sleep 0.3
        echo ready >> "$LOG"
        printf '{"id":1,"result":{}}\\0' >&4
        while ! grep -q second "$LOG"; do sleep 0.05; done;;
      *)
        echo "second $$" >> "$LOG"
        exec sleep 60;;
    esac`);
  browser.openWindow(() => undefined);
  browser.openWindow(() => undefined);
  await browser.ended;
  expect(logged()).toEqual(['ready', expect.stringMatching(/^second \d+$/)]);
  const second = Number(logged()[1]!.split(' ')[1]);
  await vi.waitFor(() => expect(isRunning(second)).toBe(false));
});

test.each([
  ['its own words if nothing has the profile', false, 21, /window: Failed to create/],
  ['that Kelvo is running if its window was passed on', true, 0, /already running.*folder\.$/],
  ['which lock to delete if that is from another machine', true, 21, /delete .*SingletonLock$/],
])('a browser that ends immediately explains %s', async (_name, isLocked, code, reason) => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const profile = newTestFolder();
  // The link leads nowhere, so the lock is only found by looking at the link itself.
  if (isLocked) symlinkSync('another-machine-1', join(profile, 'SingletonLock'));
  await launch(`echo 'Failed to create a lock' >&2; exit ${code}`, profile).browser.ended;
  expect(error).toHaveBeenCalledExactlyOnceWith(expect.stringMatching(reason));
  expect(process.exitCode).toBe(1);
  // The failed launch set this in the test's own process, where it would make the run fail.
  process.exitCode = undefined;
  error.mockRestore();
});
