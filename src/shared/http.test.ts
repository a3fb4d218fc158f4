import { expect, test } from 'vitest';

import { httpRequest } from './http.ts';

test('a token that no header can carry fails the request, and is not quoted', async () => {
  for (const token of ['first-half\nsecond-half', 'token-with-a-✓']) {
    const reply = await httpRequest(fetch, { url: 'http://127.0.0.1:1', token, timeoutMs: 1000 });
    expect(reply).toMatchObject({ ok: false, status: 0, reason: 'network' });
    expect(JSON.stringify(reply)).not.toMatch(/half|token-with/);
  }
});
