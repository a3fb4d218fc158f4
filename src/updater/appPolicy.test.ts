/*
 * Checks how versions are compared, and which replies of a fake back end count as a policy.
 */
import { expect, test } from 'vitest';

import { fetchAppPolicy, isBelowMinimum } from './appPolicy.ts';

// `1.0` and the empty minimum aren't valid versions, so the answer is false without a comparison.
test.each([
  ['1.0.9', '1.0.10', true],
  ['1.0.10', '1.0.10', false],
  ['1.0.10-beta.1', '1.0.10', true],
  [' v1.0.9', '1.0.10', true],
  ['1.0.10+build.1', '1.0.10', false],
  ['1.0', '1.0.1', false],
  ['1.0.0', '', false],
])('%s is older than %s: %s', (current, min, below) => {
  expect(isBelowMinimum(current, min)).toBe(below);
});

const POLICY = { minSupportedVersion: '2.0.0', downloadUrl: 'https://kelvo.example/download' };

test('reads the policy without a token, and only if it is complete', async () => {
  const requests: unknown[] = [];
  const answer = (body: string, status = 200) =>
    fetchAppPolicy('https://app.example/', async (url, init) => {
      requests.push(url, new Headers(init?.headers).get('authorization'));
      return new Response(body, { status });
    });
  expect(await answer(JSON.stringify({ ...POLICY, more: 1 }))).toEqual(POLICY);
  // This has to come before the next `answer`, which would add two more entries.
  expect(requests).toEqual(['https://app.example/api/desktop/app-policy', null]);
  expect(await answer('{"minSupportedVersion":"2.0.0"}')).toBeUndefined();
  expect(await answer(JSON.stringify(POLICY), 500)).toBeUndefined();
  // This rejects, whereas an error status or a missing field gives undefined.
  await expect(answer('<html>')).rejects.toThrow('not JSON');
});
