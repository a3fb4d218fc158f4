import { readFile, writeFile } from 'node:fs/promises';

import { expect, test } from 'vitest';

import { newTestFolder } from '../../../shared/testFolder.ts';
import { codingAgentStorePath, createCodingAgentStore, fileStorePersistence } from './store.ts';
import { codingDraft, codingSession } from './testSessions.ts';

async function storeWith(content: unknown) {
  const path = codingAgentStorePath(newTestFolder());
  if (content !== undefined) await writeFile(path, JSON.stringify(content));
  return {
    store: await createCodingAgentStore(fileStorePersistence(path)),
    reopen: () => createCodingAgentStore(fileStorePersistence(path)),
    stored: async () => JSON.parse(await readFile(path, 'utf8')) as unknown,
  };
}

test('stored data is there at the next start, in the same order', async () => {
  const { store, reopen } = await storeWith(undefined);
  await store.setEnabled(true);
  await store.setRepo(' qpx ', '/src/Orders');
  await Promise.all(['a', 'b', 'c'].map((ref) => store.putSession(codingSession({ ref }))));
  await store.putSession(codingSession({ ref: 'a', title: 'changed' }));
  await store.deleteSession('b');
  await store.putDraft(codingDraft({ ref: 'x' }));
  await store.putDraft(codingDraft({ ref: 'y' }));
  await store.putDraft(codingDraft({ ref: 'x', brief: 'again' }));
  await store.putHandledRow('1');
  await store.putHandledRow('2');
  await store.deleteHandledRows(['1']);

  const next = await reopen();
  expect(next.settings()).toEqual({ enabled: true, repoMap: { QPX: '/src/Orders' } });
  expect(next.sessions().map(({ ref, title }) => [ref, title])).toEqual([
    ['a', 'changed'],
    ['c', 'Fix the footer'],
  ]);
  expect(next.draft('x')?.brief).toBe('again');
  expect(next.handledRows()).toEqual(['2']);
});

test('a session that was active when the program ended is interrupted, and reported as such until the next save', async () => {
  const { store, reopen, stored } = await storeWith({
    sessions: [
      codingSession({ ref: 'a', state: 'waiting' }),
      codingSession({ ref: 'b', state: 'review' }),
      { ref: 'of an earlier design' },
    ],
  });
  expect(store.sessions().map(({ state }) => state)).toEqual(['interrupted', 'review']);
  expect((await reopen()).justInterrupted()).toEqual(['a']);
  await store.setEnabled(false);
  expect(await stored()).toMatchObject({ sessions: [{ state: 'interrupted' }, { ref: 'b' }] });
  expect((await reopen()).justInterrupted()).toEqual([]);
});

test('only a switch that is really on and usable folders count', async () => {
  const repoMap = { QPX: '/src/orders', qpx: '/a', Q: '/b', REL: 'src/rel', NUM: 1 };
  const { store } = await storeWith({ settings: { enabled: 'true', repoMap } });
  expect(store.settings()).toEqual({ enabled: false, repoMap: { QPX: '/src/orders' } });
  await expect(store.setRepo('Q', '/b')).rejects.toThrow('Invalid JIRA project key');
  await expect(store.setRepo('REL', 'src/rel')).rejects.toThrow('absolute path');
});

test('a repository is found by its project, its folder or a ticket', async () => {
  const { store } = await storeWith(undefined);
  await store.setRepo('QPX', '/src/Web');
  await store.setRepo('WEB', '/src/shop');
  await store.setRepo('BOOKS', '/src/B\u{fc}cher'.normalize('NFD'));
  expect(store.repoNamed(' web')).toEqual({ projectKey: 'QPX', path: '/src/Web' });
  expect(store.repoNamed('WEB')?.path).toBe('/src/shop');
  expect(store.repoNamed('b\u{fc}cher')?.projectKey).toBe('BOOKS');
  expect(store.repoNamed('SHOP')?.projectKey).toBe('WEB');
  expect(store.repoFor('qpx-12')).toBe('/src/Web');
  expect([store.repoFor('NO-1'), store.repoFor('constructor-1')]).toEqual([null, null]);
});

test('changing an object from the store doesn’t change the store', async () => {
  const { store } = await storeWith(undefined);
  await store.putSession(codingSession({ ref: 'a' }));
  Object.assign(store.session('a') ?? {}, { title: 'changed' });
  expect(store.session('a')?.title).toBe('Fix the footer');
});
