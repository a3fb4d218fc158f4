import { expect, test, vi } from 'vitest';

import { installNavigationGuard, type PendingNavigation } from './navigationGuard.ts';
import { decidePermission } from './permissionPolicy.ts';
import { routeWindowOpen } from './windowOpenRouting.ts';

const APP = 'https://app.kelvo.example';

test.each([
  ['will-navigate', { url: `${APP}/meetings` }, 'goes on'],
  ['will-navigate', { url: 'https://else.example/' }, 'opens outside'],
  ['will-navigate', { url: 'mailto:a@b.example' }, 'opens outside'],
  ['will-navigate', { url: 'file:///etc/passwd' }, '[nav-guard] blocked navigation to a file: URL'],
  ['will-navigate', {}, '[nav-guard] blocked navigation to a unparseable URL'],
  ['will-redirect', { url: 'https://sign-in.example/' }, 'opens outside'],
  ['will-redirect', { url: 'data:text/html,x' }, '[nav-guard] blocked redirect to a data: URL'],
  ['will-redirect', { url: 'https://ads.example/', isMainFrame: false }, 'goes on'],
] as const)('%s %o %s', (event, navigation, outcome) => {
  const warn = vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  const listeners = new Map<string, (navigation: PendingNavigation) => void>();
  const openExternal = vi.fn(() => Promise.reject(new Error('no browser')));
  installNavigationGuard(
    { on: (name, listener) => listeners.set(name, listener) },
    { isAllowed: (url) => url.startsWith(APP), openExternal },
  );
  const preventDefault = vi.fn();
  listeners.get(event)?.({ ...navigation, preventDefault });
  expect(preventDefault).toHaveBeenCalledTimes(outcome === 'goes on' ? 0 : 1);
  expect(openExternal).toHaveBeenCalledTimes(outcome === 'opens outside' ? 1 : 0);
  expect(warn.mock.calls.flat()).toEqual(outcome.startsWith('[') ? [outcome] : []);
  warn.mockRestore();
});

test.each([
  [`${APP}/card/1`, 'in-app'],
  ['https://else.example/', 'external'],
  ['mailto:a@b.example', 'external'],
  ['file:///etc/passwd', 'deny'],
  ['nonsense', 'deny'],
])('opens a new window for %s: %s', (url, route) => {
  expect(routeWindowOpen(url, APP)).toBe(route);
});

test.each([
  ['media', `${APP}/dashboard`, undefined, true],
  ['media', 'https://else.example/', undefined, false],
  ['notifications', `${APP}/dashboard`, undefined, false],
  ['openExternal', `${APP}/dashboard`, 'mailto:a@b.example', true],
  ['openExternal', `${APP}/dashboard`, 'smb://host/share', false],
  ['openExternal', `${APP}/dashboard`, undefined, false],
])('decides about the permission %s for %s (%s): %s', (permission, url, externalURL, granted) => {
  expect(decidePermission(permission, url, APP, { externalURL })).toBe(granted);
});
