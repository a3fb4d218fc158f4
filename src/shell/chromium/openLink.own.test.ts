/*
 * Runs openLink against small shell scripts that take the place of the system's opener, found
 * through a PATH that leads nowhere else. Each test prepares its opener before the call, and the
 * hook after each test restores the real clock and environment.
 */
import { chmodSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterEach, expect, test, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { openLink } from './openLink.ts';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
});

/** Makes this shell script the system's only opener. */
function useOpener(script: string): void {
  const folder = newTestFolder();
  // With nothing else in PATH, the scripts must name other programs by full path, such as
  // /bin/sleep.
  vi.stubEnv('PATH', folder);
  const opener = join(folder, process.platform === 'darwin' ? 'open' : 'xdg-open');
  writeFileSync(opener, `#!/bin/sh\n${script}\n`);
  chmodSync(opener, 0o755);
}

const LINK = 'https://meet.example/a?b=c&d';

test.each([
  ['fails immediately', () => useOpener('exit 3')],
  ['fails after a while', () => useOpener('/bin/sleep 0.3; exit 4')],
  ['is missing', () => vi.stubEnv('PATH', newTestFolder())],
])('a link isn’t opened if the opener %s', async (_how, prepare) => {
  prepare();
  await expect(openLink(LINK)).rejects.toThrow('no program that opens links');
});

test('a link is opened if the opener gets it and ends well, or runs as long as the browser', async () => {
  // The script exits with 1 unless its arguments are exactly the link, and openLink would then
  // reject.
  useOpener(`[ "$*" = '${LINK}' ]`);
  await openLink(LINK);

  // Only setTimeout is faked, so the opener really sleeps for 3 seconds while the 60 seconds pass
  // at once. The promise resolves although the opener is still running.
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  useOpener('exec /bin/sleep 3');
  const opening = openLink(LINK);
  vi.advanceTimersByTime(60_000);
  await opening;
});
