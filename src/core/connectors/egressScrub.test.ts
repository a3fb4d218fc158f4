import { expect, test } from 'vitest';

import { scrubWebSearchQuery } from './egressScrub.ts';

const POLICY = { projectKeys: [' ORD ', '', 'C++'], internalDomains: ['kelvo.example'] };

test.each([
  ['  ', ''],
  ['connect to 10.0.0.12 timeout', '10.0.0.12'],
  ['172.31.255.255 unreachable', '172.31.255.255'],
  ['127.0.0.1:8080', '127.0.0.1'],
  ['db01.corp failover', 'db01.corp'],
  ['cache.internal.payments', 'cache.internal'],
  ['why does ord-421 fail', 'ord-421'],
  ['why does ORD\u2011421 fail', 'ORD-421'],
  ['ORD\u200b–421', 'ORD-421'],
  ['mail mira@shop.kelvo.example', 'shop.kelvo.example'],
])('"%s" does not leave the machine', (query, matched) => {
  expect(scrubWebSearchQuery(query, POLICY)).toMatchObject({ allowed: false, matched });
});

test.each([
  'node 10.2 release notes',
  '172.15.0.1',
  '8.8.8.8',
  'localhost foo.land',
  'CVE-2024-1234 RFC-822',
  'ORD-12a XORD-1',
])('"%s" may be searched in public', (query) => {
  expect(scrubWebSearchQuery(` ${query} `, POLICY)).toEqual({ allowed: true, query });
});

test('an error message is searched without the key that it quotes', () => {
  const query = 'Incorrect API key provided: sk-proj-abcdef123456';
  expect(scrubWebSearchQuery(query)).toEqual({
    allowed: true,
    query: 'Incorrect API key provided: ***',
  });
});

test('without known projects, a word that looks like a ticket is allowed', () => {
  expect(scrubWebSearchQuery('ORD-421')).toMatchObject({ allowed: true });
});

test('while the projects are unknown, only names known to be public are allowed', () => {
  const scrub = (query: string) => scrubWebSearchQuery(query, { projectsUnknown: true });
  expect(scrub('utf-8 in CVE-2024-3094')).toMatchObject({ allowed: true });
  expect(scrub('UTF-8 in ord-421')).toMatchObject({ allowed: false, matched: 'ord-421' });
});
