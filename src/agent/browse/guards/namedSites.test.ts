/*
 * Pins down which addresses count as naming a site other than their own, and what that means for
 * navigation. Two tables feed pages of docs.test to namedSites, one expecting a single foreign
 * site and one expecting none. The last test runs executeAction with a stub driver, where a
 * foreign site needs its own consent before anything opens.
 */
import { expect, test } from 'vitest';

import { executeAction } from './executeAction.ts';
import { namedSites } from './namedSites.ts';

// In "out?u=other.test?revenue=4.2M" a slash is put before the second "?", so the value becomes
// "other.test/" and passes as a site under "u".
test.each([
  'viewer?url=https://other.test/a.pdf',
  'viewer?url=https%253A%252F%252Fother.test%252Fa.pdf',
  'viewer?url=other.test/a.pdf',
  'viewer?url=//other.test',
  'viewer?url=+HTTP:%5C%5Cother.test:8080',
  'viewer?url=ht%09tps:other.test',
  'viewer?url=https://docs.test@other.test/',
  'viewer?url=https://docs.test/viewer%3Furl%3Dhttps://other.test/',
  'viewer?u=aHR0cHM6Ly9vdGhlci50ZXN0L2E',
  'viewer?pages=a.pdf,https://other.test/a.pdf',
  'viewer?page={"url":"https://other.test/a.pdf"}',
  'web/2026/https://other.test/a',
  '#/preview?src=https://other.test/a',
  'login?image=https://other.test/a.png',
  'redirect?next=https://other.test/',
  'login?next=https%3A%2F%2Fother.test%2F',
  'url?q=https://other.test/?revenue=4.2M',
  'out?u=other.test?revenue=4.2M',
  'out?to=other.test/a',
  'out?to=https://docs.test/web/https://other.test/a',
  '/other.test/a',
])('%s names another site', (page) => {
  // Scheme, port and path are dropped, so "HTTP:" with port 8080 gives the same result.
  expect(namedSites(`https://docs.test/${page}`)).toEqual(['https://other.test/']);
});

test.each([
  'oauth2/v2/auth?redirect_uri=https://docs.test/cb&scope=https://api.other.test/read',
  'search?q=pages+like+https://other.test/',
  'profile?u=john.doe',
  'search?src=organic.product.siteSearch',
  'chart?from=now-6h&to=now&job=app.kubernetes.io/name',
  'viewer?url=https://docs.test/a.pdf',
  'viewer?url=a.pdf&version=1.2.3&file=README.md',
  'viewer?url=/files/2026.1/a.pdf',
  'github.com/acme/shop',
  'browse?path=s3://bucket/key',
  'explore?left=["Logs",{"expr":"{url=\\"https://other.test\\"}"}]',
])('%s names no other site', (page) => {
  // Addresses on docs.test itself are found too, but filtered out by hostname.
  expect(namedSites(`https://docs.test/${page}`)).toEqual([]);
});

test('an address that names another site opens only with consent to that site as well', async () => {
  const opened: string[] = [];
  const driver = {
    evaluate: async () => [],
    goto: async (url: string) => void opened.push(url),
  };
  const url = 'https://docs.test/viewer?url=https://other.test/?d=1';
  const open = (consents: readonly string[]) =>
    executeAction(
      driver as never,
      'navigate',
      { url },
      {
        width: 1440,
        height: 900,
        allowedHosts: ['docs.test'],
        requestHost: async (site) => consents.includes(site),
      },
    );
  expect(await open([])).toMatchObject({ outcome: 'blocked', reason: 'host' });
  // Has to run before the second call, which adds to the same array.
  expect(opened).toEqual([]);
  expect(await open(['https://other.test/'])).toEqual({ outcome: 'ok' });
  expect(opened).toEqual([url]);
});
