/*
 * Gives the wrapped fetch a fake that answers the first request with a redirect, and records which
 * addresses are asked. A refused redirect must leave no second request and return the 307 itself.
 */
import { expect, test } from 'vitest';

import { withinHost } from './withinHost.ts';

// The host includes the port, so 8443 counts as another one. Moving from http to https is
// followed, but not the reverse.
test.each([
  ['https://vendor.example/a', '/b', true],
  ['http://127.0.0.1:4010/a', 'http://127.0.0.1:4010/b', true],
  ['http://vendor.example/a', 'https://vendor.example/a', true],
  ['https://vendor.example/a', 'http://vendor.example/a', false],
  ['https://vendor.example/a', 'https://vendor.example:8443/a', false],
  ['https://vendor.example/a', 'https://vendor.example.evil.example/a', false],
])('with a key for %s, a redirect to %s is followed: %s', async (from, location, isFollowed) => {
  const asked: string[] = [];
  const reply = await withinHost(async (url) => {
    asked.push(url as string);
    return asked.length > 1
      ? new Response()
      : new Response(null, { status: 307, headers: { location } });
  })(from, { headers: { authorization: 'Bearer key' } });
  expect(asked.slice(1)).toEqual(isFollowed ? [new URL(location, from).href] : []);
  expect(reply.status).toBe(isFollowed ? 200 : 307);
});
