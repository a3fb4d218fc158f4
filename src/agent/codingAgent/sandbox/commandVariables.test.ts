import { expect, test } from 'vitest';

import { commandVariables } from './commandVariables.ts';

test('a command gets its toolchain’s variables, but no keys', () => {
  const own = {
    PATH: '/bin',
    LC_ALL: 'C',
    GOROOT: '/go',
    KELVO_X: '1',
    SSH_AUTH_SOCK: '/s',
    HTTPS_PROXY: 'http://proxy.example:8080',
    http_proxy: 'http://me:secret@proxy.example:8080',
    GOPRIVATE: 'git.example',
    GOPROXY: 'https://go.example,https://me:secret@modules.example/go|direct',
  };
  const kept = (loginPath?: string) =>
    Object.entries(commandVariables({ ...own, TZ: undefined }, loginPath, { HOME: '/h' })).filter(
      ([name]) => name in own || name === 'TZ' || name === 'HOME',
    );
  const common = {
    LC_ALL: 'C',
    GOROOT: '/go',
    HOME: '/h',
    HTTPS_PROXY: own.HTTPS_PROXY,
    GOPRIVATE: own.GOPRIVATE,
    GOPROXY: 'https://go.example,https://modules.example/go|direct',
  };
  expect(Object.fromEntries(kept())).toEqual({ ...common, PATH: '/bin' });
  expect(Object.fromEntries(kept('/opt/bin'))).toEqual({ ...common, PATH: '/opt/bin' });
});
