/*
 * Checks which provider failures the status store keeps, and what it makes of saved data. The
 * first test records failures directly and reads them over the IPC channel and from the store; the
 * second starts from a persisted object and watches what is written back.
 */
import { expect, test, vi } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import { registerLlmStatusIpc } from './channels.ts';
import { createLlmStatusStore } from './llmStatus.ts';

test('only lasting failures are kept, the latest one for each provider', async () => {
  const store = createLlmStatusStore();
  const router = createTestRouter();
  registerLlmStatusIpc(router, store);
  for (const passing of ['RATE_LIMIT', 'OVERLOADED', 'ERROR', 'MODEL', 'TIMEOUT'] as const) {
    store.record('google', passing, 1);
  }
  store.record('anthropic', 'CREDITS', 3000);
  // Replaces the CREDITS record although its time is earlier: the order of the calls decides.
  // Times are compared only with the last `clear`, and there has been none yet.
  store.record('anthropic', 'AUTH', 0);
  store.record('openai', 'CREDITS', 2000);
  expect(await router.request('llmStatus:get')).toEqual({
    anthropic: { errorCode: 'AUTH', at: 0 },
    openai: { errorCode: 'CREDITS', at: 2000 },
  });
  store.clear('anthropic');
  expect(store.get('anthropic')).toBeUndefined();
  expect(Object.keys(store.getAll())).toEqual(['openai']);
  // A run that still used the key from before.
  store.record('anthropic', 'AUTH', Date.now() - 1000);
  expect(store.get('anthropic')).toBeUndefined();
});

test('saved records are read back field by field', () => {
  const save = vi.fn();
  const load = () => ({
    google: { errorCode: 'AUTH', at: 9999 },
    openai: { errorCode: 'RATE_LIMIT', at: 1 },
    anthropic: { errorCode: 'CREDITS', at: 'noon' },
    local: null,
  });
  const store = createLlmStatusStore({ persist: { load, save } });
  expect(store.getAll()).toEqual({
    google: { errorCode: 'AUTH', at: 9999 },
    anthropic: { errorCode: 'CREDITS', at: expect.any(Number) },
  });
  // Loading writes nothing back, even though it dropped two entries and replaced an unusable time.
  expect(save).not.toHaveBeenCalled();
  store.clear('anthropic');
  expect(save.mock.calls).toEqual([[{ google: { errorCode: 'AUTH', at: 9999 } }]]);
});
