import { expect, test } from 'vitest';

import {
  DEV_WEB_URL,
  PROD_WEB_URL,
  resolveAppRuntime,
  resolveRemoteSecureOrigin,
} from './appRuntime.ts';
import { RUN_MODE_VARIABLE } from './runMode.ts';

test('a packaged build reads nothing from the environment', () => {
  const env = {
    KELVO_WEB_URL: 'https://evil.example',
    KELVO_RELAY_URL: 'https://evil.example',
    [RUN_MODE_VARIABLE]: 'test',
  };
  const runtime = resolveAppRuntime(env, 'packaged');
  expect(JSON.stringify(runtime)).not.toContain('evil');
  expect(runtime).toMatchObject({ isDev: false, isTestMode: false, appOrigin: PROD_WEB_URL });
});

test.each([
  [{}, { webAppUrl: PROD_WEB_URL, relayUrl: PROD_WEB_URL, isDev: false }],
  [{ [RUN_MODE_VARIABLE]: 'development' }, { webAppUrl: DEV_WEB_URL, relayUrl: DEV_WEB_URL }],
  [
    { KELVO_WEB_URL: 'http://10.0.0.5:4002/app/', KELVO_RELAY_URL: 'http://relay.example/' },
    {
      webAppUrl: 'http://10.0.0.5:4002/app',
      appOrigin: 'http://10.0.0.5:4002',
      relayUrl: 'http://relay.example',
    },
  ],
  [
    { KELVO_WEB_URL: '', KELVO_RELAY_URL: '' },
    { webAppUrl: PROD_WEB_URL, webUrlOverride: undefined },
  ],
  [{ KELVO_WEB_URL: 'nonsense' }, { appOrigin: 'nonsense' }],
])('a development build respects %o', (env, expected) => {
  expect(resolveAppRuntime(env, 'dev')).toMatchObject(expected);
});

test.each([
  [undefined, undefined],
  ['https://10.0.0.5:4002', undefined],
  ['http://localhost:4002', undefined],
  ['http://127.0.0.1:4002', undefined],
  ['http://[::1]:4002', undefined],
  ['http://10.0.0.5:4002/dashboard', 'http://10.0.0.5:4002'],
])('for the web app at %s, the origin to treat as secure is %s', (url, origin) => {
  expect(resolveRemoteSecureOrigin(url)).toBe(origin);
});
