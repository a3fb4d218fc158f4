/*
 * Checks several small parts of the shell on their own, without starting a browser. Secrets and
 * the data folder use real files in new test folders, while sleep is simulated with a fake clock.
 * The tests share no state, as each restores the console or the timers that it replaced.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import { expect, test, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import { openUserDataFolder } from '../userDataFolder.ts';
import { joinFeatures } from './browser.ts';
import { findChromium } from './findChromium.ts';
import { openLink } from './openLink.ts';
import { createSecretStorage } from './secretStorage.ts';
import { watchResume } from './watchResume.ts';

test('secrets are protected by a key file, and it says that there is no system store', () => {
  const path = join(newTestFolder(), 'data', 'secret.key');
  const encrypted = createSecretStorage(() => path).encryptString('sk-💡');
  expect(encrypted.includes('sk-')).toBe(false);
  expect(statSync(path).mode & 0o777).toBe(0o600);
  expect(readdirSync(dirname(path))).toEqual(['secret.key']);

  // The first storage keeps its key in memory, so only a new one shows that the key can be read
  // back from the file.
  const later = createSecretStorage(() => path);
  expect(later.isEncryptionAvailable()).toBe(false);
  expect(later.decryptString(encrypted)).toBe('sk-💡');
  // The text comes after the nonce and the tag, so this changes one bit of it, and the tag no
  // longer matches.
  encrypted[encrypted.length - 1]! ^= 1;
  expect(() => later.decryptString(encrypted)).toThrow();

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  // The first has the wrong length; the second has the right 32 bytes, but all are zero. Each is
  // renamed to the same name, replacing the one before.
  for (const damaged of ['half', '\0'.repeat(32)]) {
    writeFileSync(path, damaged);
    const reopened = createSecretStorage(() => path);
    expect(reopened.decryptString(reopened.encryptString('x'))).toBe('x');
    expect(readFileSync(`${path}.damaged`, 'utf8')).toBe(damaged);
  }
  expect(warn).toHaveBeenCalledTimes(2);
  warn.mockRestore();
});

test('sleep is noticed once, and a busy machine never counts as asleep', () => {
  vi.useFakeTimers();
  const woken = vi.fn();
  watchResume(woken);
  vi.advanceTimersByTime(60_000);
  // This moves the clock without running any timers, as a delay would. 20 seconds must still pass
  // for a busy machine, but the hour below must not.
  vi.setSystemTime(Date.now() + 20_000);
  vi.advanceTimersByTime(10_000);
  expect(woken).not.toHaveBeenCalled();
  vi.setSystemTime(Date.now() + 3_600_000);
  vi.advanceTimersByTime(10_000);
  expect(woken).toHaveBeenCalledOnce();
  vi.useRealTimers();
});

test('only links to the web or to a mail program are passed to the system', async () => {
  for (const url of ['file:///etc/hosts', 'javascript:alert(1)', '--help', '']) {
    await expect(openLink(url)).rejects.toThrow('Only web and mail links');
  }
});

test('features from several switches are combined, because the browser reads only one switch', () => {
  // A value may itself contain "=", as in `C=1` and `x=y`, and must stay whole. The combined
  // switch takes the place of the first.
  const switches = ['--enable-features=A,B', '--mute-audio', '--enable-features=C=1', '--top=x=y'];
  expect(joinFeatures(switches)).toEqual([
    '--enable-features=A,B,C=1',
    '--mute-audio',
    '--top=x=y',
  ]);
});

test('a missing browser or data folder is explained in one clear line', () => {
  const folder = join(newTestFolder(), 'file', 'data');
  // The parent is a file, so the folder can't be created whatever rights the user has.
  writeFileSync(dirname(folder), '');
  expect(() => openUserDataFolder(folder)).toThrow(
    `Kelvo can't write to its data folder ${folder}: make it writable, or set KELVO_USER_DATA`,
  );
  expect(() => findChromium({ PATH: '/nowhere' })).toThrow('Kelvo needs Chromium: install it');
  expect(() => findChromium({ KELVO_CHROMIUM: '/nowhere/chromium' })).toThrow('KELVO_CHROMIUM');
});
