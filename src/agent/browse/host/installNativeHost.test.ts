/*
 * Installs the native host into a test folder and runs the launcher that this writes, so that
 * quoting, file modes and the manifest are checked on real files. The start command is checked
 * separately, as a plain list of words.
 */
import { execFileSync } from 'node:child_process';
import { chmodSync, readFileSync, statSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { installNativeHost, nativeHostCommand } from './installNativeHost.ts';

test('the browser finds a launcher that passes everything on unchanged', async () => {
  const folder = newTestFolder();
  const launcherDir = join(folder, "it's here", 'bin');
  // The apostrophe, the space and `$HOME` reach the host unchanged only if the launcher quotes the
  // value for the shell.
  const socketPath = "/tmp/o'clock $HOME/bridge.sock";
  // With `-e`, `process.argv` holds the runtime and then what follows `--`, so `slice(1)` leaves
  // just the arguments that the launcher was given.
  const print = 'console.log(process.env.KELVO_BROWSE_SOCKET, process.argv.slice(1).join())';
  const install = () =>
    installNativeHost({
      launcherDir,
      command: [process.execPath, '-e', print, '--'],
      socketPath,
      chromeUserDataDir: join(folder, 'chrome'),
    });
  const { launcherPath } = await install();
  // Loosens the mode, so that the second installation has to bring back 0o700 on a file that
  // already exists.
  chmodSync(launcherPath, 0o755);
  const { manifestPath } = await install();
  expect(statSync(launcherPath).mode & 0o777).toBe(0o700);
  expect(statSync(manifestPath).mode & 0o777).toBe(0o600);
  expect(JSON.parse(readFileSync(manifestPath, 'utf8'))).toEqual({
    name: 'com.kelvo.browse',
    description: 'Kelvo desktop bridge',
    path: launcherPath,
    type: 'stdio',
    allowed_origins: [
      expect.stringMatching(/^chrome-extension:\/\/[a-p]{32}\/$/),
      expect.stringMatching(/^chrome-extension:\/\/[a-p]{32}\/$/),
    ],
  });
  const said = execFileSync(launcherPath, ['chrome-extension://x/'], { encoding: 'utf8' });
  expect(said).toBe(`${socketPath} chrome-extension://x/\n`);
});

test('an unpackaged program is started with its folder', () => {
  const app = { execPath: '/node', appPath: '/kelvo' };
  expect(nativeHostCommand({ ...app, packaged: true })).toEqual(['/node', '--kelvo-native-host']);
  expect(nativeHostCommand({ ...app, packaged: false })).toEqual([
    '/node',
    '/kelvo',
    '--kelvo-native-host',
  ]);
});
