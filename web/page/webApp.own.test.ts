/*
 * Checks that `newPairingCode` fails with the same message for a foreign page, a refused request
 * and a lost connection.
 */
import { expect, test, vi } from 'vitest';

import { SAMPLE_ACCOUNTS } from '../../standins/backEnd/accounts.ts';
import { newPairingCode } from './webApp.ts';

test.each<[string, () => Response]>([
  ['a guest network answers', () => new Response('<!doctype html><title>Welcome</title>')],
  ['the sign-in has expired', () => Response.json({ error: 'expired' }, { status: 401 })],
  ['there is no connection', () => Response.error()],
])('if %s, the engineer is told in plain words', async (_, answer) => {
  vi.stubGlobal('fetch', async () => {
    const reply = answer();
    // The real `fetch` rejects without a connection, so the error response only marks this case
    // and is never returned.
    if (reply.type === 'error') throw new TypeError('Failed to fetch');
    return reply;
  });
  await expect(newPairingCode(SAMPLE_ACCOUNTS[0]!)).rejects.toThrow('The web app didn’t answer.');
  vi.unstubAllGlobals();
});
