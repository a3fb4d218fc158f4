import { readFile, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import type { ShellSecretStorage } from '../../shell/types.ts';
import { registerKeysIpc } from './keysChannels.ts';
import { createDefaultKeyStore } from './keyStore.ts';
import { createDefaultProviderSettings } from './providerSettings.ts';
import { seedFromEnv } from './seedFromEnv.ts';

/** Encrypts for one user. What was encrypted for another one can't be decrypted. */
function secretsOf(user: string, available = true): ShellSecretStorage {
  return {
    isEncryptionAvailable: () => available,
    encryptString(text) {
      if (!available) throw new Error('no secret store');
      return Buffer.from(`${user}|${Buffer.from(text).toString('hex')}`);
    },
    decryptString(sealed) {
      const [owner, hex] = sealed.toString().split('|');
      if (owner !== user || hex === undefined) throw new Error('sealed by somebody else');
      return Buffer.from(hex, 'hex').toString();
    },
  };
}

const keyFile = (folder: string) => join(folder, 'kelvo-keys.json');
const members = async (folder: string) =>
  Object.keys(JSON.parse(await readFile(keyFile(folder), 'utf8')) as object);

test('keys survive a restart in order, and are never readable in the file', async () => {
  const folder = newTestFolder();
  const store = await createDefaultKeyStore(folder, secretsOf('ann'));
  await Promise.all([
    store.set('slack', 'xoxb-first'),
    store.set('figma', ' figd_ü '),
    store.set('slack', 'xoxb-second'),
  ]);
  expect(await readFile(keyFile(folder), 'utf8')).not.toMatch(/xoxb|figd/);
  expect((await stat(keyFile(folder))).mode & 0o777).toBe(0o600);

  const restarted = await createDefaultKeyStore(folder, secretsOf('ann'));
  expect(restarted.list()).toEqual(['slack', 'figma']);
  expect(restarted.get('slack')).toBe('xoxb-second');
  expect(restarted.get('figma')).toBe(' figd_ü ');
  expect(restarted.get('jira')).toBeNull();
  await restarted.delete('slack');
  expect(await members(folder)).toEqual(['figma']);
});

test('keys that can’t be decrypted now count as empty, and survive every write', async () => {
  const folder = newTestFolder();
  const anns = await createDefaultKeyStore(folder, secretsOf('ann'));
  await anns.set('claude', 'sk-ann');
  await anns.set('brave', 'brave-ann');
  await anns.set('jira', 'jira-ann');
  const stored = JSON.parse(await readFile(keyFile(folder), 'utf8')) as object;
  await writeFile(keyFile(folder), JSON.stringify({ ...stored, github: 'eA==', figma: 5 }));

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const store = await createDefaultKeyStore(folder, secretsOf('bob'));
  expect(warn.mock.calls).toEqual([[expect.stringMatching(/: claude, brave, jira$/)]]);
  expect(store.list()).toEqual([]);
  await store.set('google', 'AIza-bob');
  await store.set('jira', 'jira-bob');
  await store.delete('brave');
  expect(await members(folder)).toEqual(['google', 'jira', 'claude', 'jira.earlier']);

  for (const [user, keys] of [
    ['ann', { claude: 'sk-ann', jira: 'jira-ann', google: null, brave: null }],
    ['bob', { claude: null, jira: 'jira-bob', google: 'AIza-bob', brave: null }],
  ] as const) {
    const again = await createDefaultKeyStore(folder, secretsOf(user));
    for (const [service, value] of Object.entries(keys)) {
      expect(again.get(service as 'jira'), `${user}'s ${service}`).toBe(value);
    }
    await again.set('figma', user);
  }
});

test.each([
  ['a list', '[1]'],
  ['invalid JSON', '{"claude": "half'],
])('a key file that contains %s counts as empty', async (_name, content) => {
  const folder = newTestFolder();
  await writeFile(keyFile(folder), content);
  const store = await createDefaultKeyStore(folder, secretsOf('ann'));
  expect(store.list()).toEqual([]);
  await store.set('brave', 'b');
  expect(await members(folder)).toEqual(['brave']);
});

test('without a secret store nothing is written and the call fails, but the key still works', async () => {
  const folder = newTestFolder();
  const store = await createDefaultKeyStore(folder, secretsOf('ann', false));
  const router = createTestRouter();
  const onKeySet = vi.fn<(service: string) => void>();
  registerKeysIpc(router, store, onKeySet);
  const call = router.request('keys:set', { service: 'brave', value: 'plain' });
  await expect(call).rejects.toThrow('no secret store');
  expect(onKeySet).not.toHaveBeenCalled();
  expect(await router.request('keys:status')).toEqual({ services: ['brave'], secure: false });
  expect(store.get('brave')).toBe('plain');
  await expect(stat(keyFile(folder))).rejects.toThrow('ENOENT');
});

test('the page fills and empties slots, and the first provider key selects its provider', async () => {
  const folder = newTestFolder();
  const store = await createDefaultKeyStore(folder, secretsOf('ann'));
  const providerSettings = await createDefaultProviderSettings(folder);
  const router = createTestRouter();
  const onKeySet = vi.fn<(service: string) => void>();
  registerKeysIpc(router, store, onKeySet, () => providerSettings);

  for (const [input, error] of [
    [undefined, 'unknown service'],
    [{ service: 'azure', value: '' }, 'unknown service'],
    [{ service: 'claude', value: ' \n' }, 'value is required'],
    [{ service: 'claude', value: 7 }, 'value is required'],
    [{ service: 'claude', value: '\u200b' }, 'value is required'],
    [{ service: 'claude', value: 'sk-••••abcd' }, expect.stringContaining('Copy the whole key')],
    [{ service: 'jira', value: '{"apiKey":"é","serviceUrl":"x"}' }, expect.anything()],
  ] as const) {
    expect(await router.request('keys:set', input)).toEqual({ ok: false, error });
  }
  expect(onKeySet).not.toHaveBeenCalled();

  const set = (service: string) => router.request('keys:set', { service, value: ` ${service} ` });
  expect(await set('jira')).toEqual({ ok: true, services: ['jira'], secure: true });
  expect(providerSettings.get()).toBeNull();
  await set('google');
  await set('claude');
  expect(providerSettings.get()).toBe('google');
  expect(store.get('claude')).toBe(' claude ');
  expect(onKeySet.mock.calls).toEqual([['jira'], ['google'], ['claude']]);
  // A web page put invisible characters between those that the engineer copied.
  await router.request('keys:set', { service: 'figma', value: '\ufefffigd_\u200b1\u00ad2' });
  expect(store.get('figma')).toBe('figd_12');
  await store.delete('figma');

  expect(await router.request('keys:delete', { service: 'github' })).toEqual({
    ok: false,
    error: 'unknown service',
  });
  for (const _again of [1, 2]) {
    expect(await router.request('keys:delete', { service: 'jira' })).toEqual({
      ok: true,
      services: ['google', 'claude'],
    });
  }
});

test('empty slots are filled from the environment, but only with complete credentials', async () => {
  const store = await createDefaultKeyStore(newTestFolder(), secretsOf('ann'));
  await store.set('figma', 'entered');
  const env = {
    ANTHROPIC_API_KEY: '',
    CLAUDE_API_KEY: 'sk',
    GOOGLE_API_KEY: 'not for this',
    KELVO_FIGMA_TOKEN: 'seeded',
    KELVO_SLACK_XOXC: 'xoxc-1',
    KELVO_SLACK_XOXD: 'xoxd-1',
    KELVO_JIRA_URL: 'https://jira.test',
    KELVO_JIRA_EMAIL: 'ann@jira.test',
    KELVO_JIRA_TOKEN: 'token',
    KELVO_CONFLUENCE_URL: 'https://wiki.test',
    KELVO_CONFLUENCE_EMAIL: 'ann@wiki.test',
  };
  expect(await seedFromEnv(store, env)).toEqual(['claude', 'slack_session', 'jira']);
  expect(store.get('figma')).toBe('entered');
  expect(store.get('slack_session')).toBe('{"xoxc":"xoxc-1","xoxd":"xoxd-1"}');
  expect(store.get('jira')).toBe(
    '{"apiKey":"token","serviceUrl":"https://jira.test","serviceEmail":"ann@jira.test"}',
  );
  expect(await seedFromEnv(store, env)).toEqual([]);
});
