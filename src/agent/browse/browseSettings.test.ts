/*
 * Checks the browsing settings from three sides: over the IPC channels with a real file, directly
 * with a store that can fail, and through the host functions that decide which sites may be kept.
 * The channel tests build settings, router and file with one helper, in a new folder unless one is
 * passed. The storage test swaps in its own load and save, so that a full disk can be switched on
 * and off between calls.
 */
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { createBrowseSettings, createDefaultBrowseSettings } from './browseSettings.ts';
import { registerBrowseSettingsIpc } from './channels.ts';
import { hostOf, isBlockedHost, normalizeHosts, toolKeyForHost } from './sites.ts';

async function start(folder = newTestFolder(), stored?: string) {
  const file = join(folder, 'browse-settings.json');
  // Must be written before the settings are created, because they are loaded from it.
  if (stored !== undefined) writeFileSync(file, stored);
  const settings = await createDefaultBrowseSettings(folder);
  const router = createTestRouter();
  const opened: string[] = [];
  registerBrowseSettingsIpc(router, {
    settings,
    extensionConnected: () => true,
    // push returns the new length, so the first call gives false (1 > 1) and later ones true. The
    // first install request therefore fails and the second succeeds.
    openInChrome: async (url) => opened.push(url) > 1,
  });
  return { file, settings, request: router.request, opened };
}

test('browsing is off until the engineer turns it on, and never allows more than is available', async () => {
  const { file, settings, request } = await start();
  expect(await request('browse-settings:get')).toEqual({
    mode: 'off',
    allowedHosts: [],
    extensionConnected: true,
    writeAvailable: false,
  });
  expect(await request('browse-settings:set-mode', { mode: 'read' })).toEqual({
    ok: true,
    mode: 'read',
  });
  await settings.allowHostAlways('App.Example.com');
  // Resolves without storing the host: the file checked below lists only app.example.com.
  await settings.allowHostAlways('mybank.example.com');
  expect(await request('browse-settings:set-mode', { mode: 'write' })).toEqual({
    ok: false,
    error: 'writes mode is not available yet',
  });
  for (const mode of ['Read', 7, undefined]) {
    expect(await request('browse-settings:set-mode', { mode })).toEqual({
      ok: false,
      error: 'mode must be off, read or write',
    });
  }
  // Comparing the whole text also shows that the refused write mode left "read" in the file, and
  // that the host was stored in lower case.
  expect(readFileSync(file, 'utf8')).toBe(
    '{\n  "mode": "read",\n  "allowedHosts": [\n    "app.example.com"\n  ]\n}',
  );
  // The mask drops the file type bits from the mode, leaving the permissions: read and write for
  // the owner only.
  expect(statSync(file).mode & 0o777).toBe(0o600);
  expect(await request('browse-settings:remove-host', { host: 'APP.example.com' })).toEqual({
    ok: true,
    allowedHosts: [],
  });
  expect(await request('browse-settings:remove-host', {})).toMatchObject({ ok: false });
});

test('a setting that allows more applies only once it is stored, and one that allows less always applies', async () => {
  let isFull = false;
  const settings = await createBrowseSettings({
    load: () => Promise.resolve({ mode: 'off', allowedHosts: ['a.example.com'] }),
    save: () => (isFull ? Promise.reject(new Error('disk full')) : Promise.resolve()),
  });
  isFull = true;
  await expect(settings.setMode('read')).rejects.toThrow('disk full');
  await expect(settings.allowHostAlways('b.example.com')).rejects.toThrow('disk full');
  expect(settings.get()).toEqual({ mode: 'off', allowedHosts: ['a.example.com'] });
  isFull = false;
  await settings.setMode('read');
  expect(settings.get()).toEqual({ mode: 'read', allowedHosts: ['a.example.com'] });
  isFull = true;
  // The call rejects, yet the new value must already apply in memory, or browsing would stay on
  // after being turned off.
  await expect(settings.setMode('off')).rejects.toThrow('disk full');
  await expect(settings.removeAllowedHost('a.example.com')).rejects.toThrow('disk full');
  expect(settings.get()).toEqual({ mode: 'off', allowedHosts: [] });
});

// In the first row, the first two hosts become the same one after trimming and lowercasing, so one
// is kept. The IP address, "host", "a.b" and the number are dropped, and write becomes read.
// Broken JSON gives the defaults instead of an error.
test.each([
  [
    '{"mode":"write","allowedHosts":[" A.Example.com","a.example.com","10.0.0.1","host","a.b",7]}',
    'read',
    ['a.example.com'],
  ],
  ['{"mode":"on"}', 'off', []],
  ['[1]', 'off', []],
  ['{"mode":"rea', 'off', []],
])('a file that contains %s is read as %s', async (stored, mode, allowedHosts) => {
  const { settings } = await start(undefined, stored);
  expect(settings.get()).toEqual({ mode, allowedHosts });
});

test('the extension is installed from its store, in the browser that supports it', async () => {
  const { request, opened } = await start();
  expect(await request('browse-settings:open-extension-install')).toEqual({
    ok: false,
    error: 'chrome-not-installed',
  });
  expect(await request('browse-settings:open-extension-install')).toEqual({ ok: true });
  // The address is recorded even when opening fails, so the first entry comes from the failed
  // request.
  expect(opened[0]).toMatch(/^https:\/\/[^/]+\/detail\/[a-p]{32}$/);
});

test('hosts are normalised, and sensitive ones are blocked', () => {
  const blocked = ['PayPal.com', 'www.paypal.com', 'netbanking.example.com', 'admin.google.com'];
  // Filtering for hosts that aren't blocked makes a failure name them.
  expect(blocked.filter((host) => !isBlockedHost(host))).toEqual([]);
  // Ending in the same letters isn't enough: a match has to start at a dot or at the beginning of
  // the host.
  expect(isBlockedHost('notpaypal.com')).toBe(false);
  expect(normalizeHosts('a.example.com')).toEqual([]);
  const others = ['http://a.test/', 'about:blank', 'x', `https://a${'.'.repeat(250_000)}test/`];
  expect(['https://A.test:8/x', ...others].map(hostOf)).toEqual([
    'a.test',
    ...others.map(() => undefined),
  ]);
  const hosts = [undefined, 'analytics.google.com', 'acme.lightning.force.com', 'acme.test'];
  expect(hosts.map(toolKeyForHost)).toEqual(['other', 'ga4', 'salesforce', 'other']);
});
