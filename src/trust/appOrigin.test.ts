import { expect, test } from 'vitest';

import { appBridgeAllowedFor, isTrustedAppUrl, readAppOriginArg } from './appOrigin.ts';

const APP = 'https://app.kelvo.example';

test.each([
  ['a deep link', `${APP}/meetings/4?tab=1#top`, true],
  ['an explicit default port', `${APP}:443/`, true],
  ['another port', `${APP}:8443/`, false],
  ['another scheme', 'http://app.kelvo.example/', false],
  ['a subdomain', 'https://x.app.kelvo.example/', false],
  ['a host with the same beginning', `${APP}.evil.example/`, false],
  ['credentials', 'https://app.kelvo.example@evil.example/', false],
  ['a user name on the right host', 'https://me@app.kelvo.example/', false],
  ['a data document', 'data:text/html,hello', false],
  ['a blob of the app origin', `blob:${APP}/1234`, false],
  ['an empty string', '', false],
  ['undefined', undefined, false],
])('decides whether to trust %s', (_name, url, trusted) => {
  expect(isTrustedAppUrl(url, APP)).toBe(trusted);
});

test('an invalid app origin trusts nothing, not even itself', () => {
  expect(isTrustedAppUrl('not an origin', 'not an origin')).toBe(false);
});

test('the first origin argument decides, and an empty one exposes nothing', () => {
  const args = ['page', `--kelvo-app-origin=${APP}`, '--kelvo-app-origin=https://evil.example'];
  expect(readAppOriginArg(args)).toBe(APP);
  expect(appBridgeAllowedFor(`${APP}/dashboard`, args)).toBe(true);
  expect(appBridgeAllowedFor('https://evil.example/', args)).toBe(false);
  expect(appBridgeAllowedFor(`${APP}/`, ['--kelvo-app-origin=', args[1] ?? ''])).toBe(false);
  expect(appBridgeAllowedFor(`${APP}/`, [])).toBe(false);
});
