import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { expect, onTestFinished, test } from 'vitest';

import { SAMPLE_CONFIG_BUNDLE } from '../../../standins/backEnd/sampleConfigBundle.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { DEFAULT_BUNDLE } from './builtInBundle.ts';
import { fileBundlePersistence } from './bundleCache.ts';
import {
  type ConfigStoreOptions,
  createConfigStore,
  createDefaultConfigStore,
} from './configStore.ts';

const bundle = (version: string) => ({ ...DEFAULT_BUNDLE, version });

/** Creates a store whose answers the test sets one by one. A fetch without an answer fails. */
function storeOver(options: Partial<ConfigStoreOptions> & { cached?: unknown } = {}) {
  const answers: unknown[] = [];
  const asked: string[] = [];
  const saved: unknown[] = [];
  const changes: string[] = [];
  const waits: number[] = [];
  const store = createConfigStore({
    persistence: {
      load: () => options.cached,
      save: async (value) => void saved.push(value),
    },
    fetcher: async (since) => {
      asked.push(since);
      if (answers.length === 0) throw new Error('offline');
      return answers.shift();
    },
    onEffectiveChange: (changed) => void changes.push(changed.version),
    sleep: async (ms) => void waits.push(ms),
    ...options,
  });
  return { store, answers, asked, saved, changes, waits };
}

test('starts with the cached bundle, or with the built-in one if the cache can’t be used', () => {
  expect(storeOver({ cached: bundle('cached-1') }).changes).toEqual(['cached-1']);
  expect(storeOver({ cached: { version: 'bad' } }).store.get().version).toBe(
    DEFAULT_BUNDLE.version,
  );
});

test('accepts only a valid bundle that differs, and only once', async () => {
  const { store, answers, asked, saved, changes } = storeOver();
  answers.push(bundle('cloud-2'), bundle('cloud-2'), { version: 'evil' }, undefined);
  const adopted = [];
  for (let fetches = 0; fetches < 5; fetches++) adopted.push(await store.refresh());
  expect(adopted).toEqual([true, false, false, false, false]);
  expect(store.get().version).toBe('cloud-2');
  expect(saved).toEqual([bundle('cloud-2')]);
  expect(changes).toEqual([DEFAULT_BUNDLE.version, 'cloud-2']);
  expect(asked.slice(0, 2)).toEqual([DEFAULT_BUNDLE.version, 'cloud-2']);
});

test('a bundle that can’t be cached still takes effect', async () => {
  const lines: string[] = [];
  const { store, answers, changes } = storeOver({
    persistence: { load: () => undefined, save: () => Promise.reject(new Error('disk full')) },
    log: (line) => void lines.push(line),
  });
  answers.push(bundle('cloud-2'));
  expect(await store.refresh()).toBe(true);
  expect(store.get().version).toBe('cloud-2');
  expect(changes.at(-1)).toBe('cloud-2');
  expect(lines).toEqual(['[config] bundle cloud-2 could not be cached: disk full']);
});

test('if two bundles are saved at the same time, the later one stays', async () => {
  const path = join(newTestFolder(), 'config', 'bundle.json');
  const persistence = fileBundlePersistence(path);
  const older = { ...bundle('cloud-2'), publishedAt: 'x'.repeat(4_000_000) };
  await Promise.all([persistence.save(older), persistence.save(bundle('cloud-3'))]);
  expect(fileBundlePersistence(path).load()).toEqual(bundle('cloud-3'));
});

test('thousands of invalid overrides cost no more than a few, and can’t forge log lines', async () => {
  const lines: string[] = [];
  const { store, answers } = storeOver({ log: (line) => void lines.push(line) });
  const bad = {
    payload: '{}',
    signature: 'AAAA',
    keyid: 'x\n[config] signed overrides applied: all',
  };
  answers.push({
    ...bundle('cloud-2'),
    signedOverrides: Array.from({ length: 10_000 }, () => bad),
  });
  expect(await store.refresh()).toBe(true);
  expect(lines).toHaveLength(101);
  expect(lines[0]).toBe(
    '[config] signed override #0 rejected: unknown keyid x [config] signed overrides applied: all',
  );
  expect(lines[100]).toBe('[config] signed override #100 rejected: list: only 100 entries count');
});

test('nothing changes during a capture; anything that arrives takes effect afterwards', async () => {
  const { store, answers, changes } = storeOver();
  store.pin();
  answers.push(bundle('cloud-2'));
  await store.refresh();
  store.pin();
  expect(store.get().version).toBe(DEFAULT_BUNDLE.version);
  expect(changes).toEqual([DEFAULT_BUNDLE.version]);
  store.unpin();
  expect(store.get().version).toBe('cloud-2');
  store.pin();
  store.unpin();
  expect(changes).toEqual([DEFAULT_BUNDLE.version, 'cloud-2']);
});

test('retries only failures, and waits only between attempts', async () => {
  const offline = storeOver();
  expect(await offline.store.refreshWithRetry()).toBe(false);
  expect(offline.asked).toHaveLength(5);
  expect(offline.waits).toEqual([2000, 2000, 2000, 2000]);

  const unchanged = storeOver();
  unchanged.answers.push(undefined);
  expect(await unchanged.store.refreshWithRetry({ attempts: 3 })).toBe(false);
  expect(unchanged.asked).toHaveLength(1);
});

test('fetches with the token, applies the signed override and keeps it for the next start', async () => {
  const userDataDir = await mkdtemp(join(tmpdir(), 'kelvo-config-'));
  onTestFinished(() => rm(userDataDir, { recursive: true }));
  const requests: string[] = [];
  const server = createServer((request, response) => {
    requests.push(`${request.url} ${request.headers.authorization}`);
    response.statusCode = request.headers.authorization ? 200 : 401;
    response.end(JSON.stringify(SAMPLE_CONFIG_BUNDLE));
  }).listen(0, '127.0.0.1');
  onTestFinished(() => void server.close());
  await new Promise((resolve) => server.once('listening', resolve));

  const tokens: string[] = [];
  const lines: string[] = [];
  const open = () =>
    createDefaultConfigStore({
      userDataDir,
      webAppUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/`,
      getToken: () => tokens[0],
      appVersion: '1.0.0',
      log: (line) => void lines.push(line),
    });
  const store = open();
  expect(await store.refresh()).toBe(false);
  tokens.push('desktop-token');
  expect(await store.refresh()).toBe(true);
  expect(requests).toEqual([
    '/api/desktop/config-bundle?since=default-2026-06-11&appVersion=1.0.0 undefined',
    '/api/desktop/config-bundle?since=default-2026-06-11&appVersion=1.0.0 Bearer desktop-token',
  ]);
  expect(store.get().tunables.surfacingGather).toEqual({ timeoutMs: 90_000 });
  expect(lines).toEqual([
    '[config] signed overrides applied: Live gathers get 90 seconds; price of gemini-3.9-flash',
  ]);
  expect(open().get()).toEqual(store.get());

  const cacheFile = join(userDataDir, 'config', 'bundle.json');
  expect(await readFile(cacheFile, 'utf8')).toBe(JSON.stringify(SAMPLE_CONFIG_BUNDLE));
  await writeFile(cacheFile, '{"version":');
  expect(open().get().version).toBe(DEFAULT_BUNDLE.version);
});
