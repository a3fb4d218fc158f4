import { readdirSync, readFileSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';

import { describe, expect, test, vi } from 'vitest';

import type { RequestChannel } from '../../bridge/contract.ts';
import type { MessageRouter } from '../../bridge/router.ts';
import { DESKTOP_BRIDGE } from '../../bridge/table.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { createDefaultGlossarySettings, registerGlossaryIpc } from './glossarySettings.ts';
import { normalizeGlossary } from './glossaryTerms.ts';
import {
  checkLocalHealth,
  createDefaultInferenceModeSettings,
  registerInferenceModeIpc,
} from './inferenceModeSettings.ts';
import {
  createDefaultCostModeSettings,
  createDefaultProjectIdentitySettings,
  createDefaultScreenCaptureSettings,
  registerCostModeIpc,
  registerProjectIdentityIpc,
  registerScreenCaptureIpc,
} from './plainSettings.ts';
import { createDefaultProviderSettings, registerProviderIpc } from './providerSettings.ts';
import { SETTINGS } from './settings.ts';

interface Case {
  readonly name: string;
  readonly file: string;
  /** Creates the setting in the folder and registers its channels. */
  readonly start: (router: MessageRouter, folder: string) => Promise<void>;
  readonly get: RequestChannel;
  readonly set: RequestChannel;
  readonly unset: unknown;
  readonly input: unknown;
  readonly written: string;
  readonly refused: readonly unknown[];
  readonly error: string;
  /** Contents that count as nothing chosen. Empty for a setting that may have forbidden something. */
  readonly invalid: readonly string[];
}

const CASES: readonly Case[] = [
  {
    name: 'provider',
    file: 'kelvo-provider.json',
    start: async (router, folder) =>
      registerProviderIpc(router, await createDefaultProviderSettings(folder)),
    get: 'provider:get',
    set: 'provider:set',
    unset: { provider: null },
    input: { provider: 'local' },
    written: '{"provider":"local"}',
    refused: [undefined, {}, { provider: 'azure' }, { provider: 'Google' }],
    error: 'Invalid provider: must be one of anthropic, openai, google, local',
    invalid: ['{"provider":"azure"}', '["google"]', 'null', 'google'],
  },
  {
    name: 'inference mode',
    file: 'kelvo-inference-mode.json',
    start: async (router, folder) =>
      registerInferenceModeIpc(router, await createDefaultInferenceModeSettings(folder)),
    get: 'inference-mode:get',
    set: 'inference-mode:set',
    unset: { mode: null, localEnabled: false },
    input: { mode: 'hybrid' },
    written: '{"mode":"hybrid"}',
    refused: [undefined, { mode: 'Local' }],
    error: 'Invalid mode: must be one of cloud, hybrid, local',
    invalid: ['{"mode":"offline"}'],
  },
  {
    name: 'cost mode',
    file: 'kelvo-cost-mode.json',
    start: async (router, folder) =>
      registerCostModeIpc(router, await createDefaultCostModeSettings(folder)),
    get: 'cost-mode:get',
    set: 'cost-mode:set',
    unset: { mode: 'workhorse' },
    input: { mode: 'ultra' },
    written: '{"mode":"ultra"}',
    refused: [undefined, { mode: 'Ultra' }],
    error: 'Invalid mode: must be one of light, workhorse, ultra',
    invalid: ['{"mode":"deep"}'],
  },
  {
    name: 'screen capture',
    file: 'kelvo-screencapture.json',
    start: async (router, folder) =>
      registerScreenCaptureIpc(router, await createDefaultScreenCaptureSettings(folder)),
    get: 'screen-capture:get',
    set: 'screen-capture:set',
    unset: { enabled: true },
    input: { enabled: false },
    written: '{"enabled":false}',
    refused: [undefined, { enabled: 'true' }, { enabled: 1 }],
    error: 'Invalid payload: { enabled: boolean } required',
    invalid: [],
  },
  {
    name: 'project identity',
    file: 'kelvo-identity.json',
    start: async (router, folder) =>
      registerProjectIdentityIpc(router, await createDefaultProjectIdentitySettings(folder)),
    get: 'project-identity:get',
    set: 'project-identity:set',
    unset: { identity: '' },
    input: { identity: 'Payments board' },
    written: '{"identity":"Payments board"}',
    refused: [undefined, { identity: 42 }],
    error: 'Invalid payload: { identity: string } required',
    invalid: ['{"identity":5}'],
  },
  {
    name: 'glossary',
    file: 'kelvo-glossary.json',
    start: async (router, folder) =>
      registerGlossaryIpc(router, await createDefaultGlossarySettings(folder)),
    get: 'glossary:get',
    set: 'glossary:set',
    unset: { terms: [], max: 40 },
    input: { terms: ['Kelvo', 'Zarn'] },
    written: '{\n  "terms": [\n    "Kelvo",\n    "Zarn"\n  ]\n}',
    refused: [undefined, { terms: 'Kelvo' }],
    error: 'terms must be an array of strings',
    invalid: ['{"terms":"Kelvo"}', '["Kelvo"]'],
  },
];

describe.each(CASES)('$name', (setting) => {
  /** Starts a process that uses the folder. */
  async function started(folder: string) {
    const router = createTestRouter();
    await setting.start(router, folder);
    return router;
  }

  test('survives a restart, and a rejected value changes nothing', async () => {
    const folder = newTestFolder();
    const router = await started(folder);
    expect(await router.request(setting.get)).toEqual(setting.unset);
    expect(await router.request(setting.set, setting.input)).toMatchObject({ ok: true });
    for (const input of setting.refused) {
      const reply = await router.request(setting.set, input);
      expect(reply).toEqual({ ok: false, error: setting.error });
    }
    expect(await readFile(join(folder, setting.file), 'utf8')).toBe(setting.written);
    expect(await (await started(folder)).request(setting.get)).toMatchObject(
      setting.input as object,
    );
  });

  test.each(setting.invalid)('treats a file with %s as nothing chosen', async (content) => {
    const folder = newTestFolder();
    await writeFile(join(folder, setting.file), content);
    expect(await (await started(folder)).request(setting.get)).toEqual(setting.unset);
  });
});

test.each([
  ['cut in half', '{"mode":"lo', ''],
  ['replaced by others', '{"mode":"offline"}', '{"enabled":"false"}'],
])(
  'files %s don’t allow anything that may have been forbidden, and are reported',
  async (_case, mode, screen) => {
    const warn = vi.spyOn(console, 'warn').mockReturnValue();
    const folder = newTestFolder();
    await writeFile(join(folder, 'kelvo-inference-mode.json'), mode);
    await writeFile(join(folder, 'kelvo-screencapture.json'), screen);
    for (const [enabled, read] of [
      ['1', 'local'],
      ['', null],
    ] as const) {
      const env = { KELVO_ENABLE_LOCAL_INFERENCE: enabled };
      expect((await createDefaultInferenceModeSettings(folder, env)).get()).toBe(read);
    }
    expect(warn).toHaveBeenLastCalledWith(expect.stringContaining('kelvo-inference-mode.json'));
    expect((await createDefaultScreenCaptureSettings(folder)).get()).toBe(false);
    expect(warn).toHaveBeenLastCalledWith(expect.stringContaining('kelvo-screencapture.json'));
    warn.mockRestore();
  },
);

test.each(Object.entries(SETTINGS))(
  '%s has its own channels, a row in the window and a reader in the program',
  (group, { name }) => {
    expect(DESKTOP_BRIDGE).toHaveProperty([group, 'get', 'channel'], `${name}:get`);
    expect(DESKTOP_BRIDGE).toHaveProperty([group, 'set', 'channel'], `${name}:set`);
    const root = join(import.meta.dirname, '../../..');
    const window = join(root, 'web/page/settings');
    const rows = readdirSync(window).map((file) => readFileSync(join(window, file), 'utf8'));
    expect(rows.join('').includes(`bridge.${group}.set(`), 'a row in the window').toBe(true);
    const start = readFileSync(join(root, 'src/startup/readySequence.ts'), 'utf8');
    expect(new RegExp(`\\bsettings\\.${group}\\b`).test(start), 'a reader').toBe(true);
  },
);

test('no two settings share a file or channels', () => {
  const settings = Object.values(SETTINGS);
  expect(new Set(settings.map(({ file }) => file)).size).toBe(settings.length);
  expect(new Set(settings.map(({ name }) => name)).size).toBe(settings.length);
});

test('the glossary keeps valid terms once, in their first form, up to its limit', () => {
  const terms = ['  Kelvo ', 'x', '2024', 'kelvo', 'Zarn v2', 7, null, 'ZARN V2', '😀', '-1'];
  expect(normalizeGlossary(terms)).toEqual(['Kelvo', 'Zarn v2', '😀', '-1']);
  expect(normalizeGlossary(['a'.repeat(61), 'b'.repeat(60)])).toEqual(['b'.repeat(60)]);
  const many = Array.from({ length: 50 }, (_, index) => `term ${index}`);
  const unusable = Array.from({ length: 45 }, () => ' ');
  expect(normalizeGlossary([...unusable, ...many])).toEqual(many.slice(0, 40));
});

test('a project identity is trimmed and then cut, even if the file was edited manually', async () => {
  const folder = newTestFolder();
  const path = join(folder, 'kelvo-identity.json');
  await writeFile(path, JSON.stringify({ identity: `  ${'a'.repeat(199)} tail` }));
  const settings = await createDefaultProjectIdentitySettings(folder);
  expect(settings.get()).toBe(`${'a'.repeat(199)} `);
  await settings.set(' \u00a0 ');
  expect(settings.get()).toBe('');
});

test('the local server counts as healthy only if its root says so in time', async () => {
  const server = createServer((request, reply) => {
    if (request.url === '/health') reply.writeHead(200).write('a body that never ends');
    else if (request.url === '/busy/health') reply.writeHead(503).end();
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const root = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  try {
    for (const [path, isHealthy] of [
      ['v1/', true],
      ['v1', true],
      ['busy', false],
    ] as const) {
      expect(await checkLocalHealth(`${root}/${path}`, 60_000), path).toBe(isHealthy);
    }
    expect(await checkLocalHealth(`${root}/silent/v1`, 50)).toBe(false);
    expect(await checkLocalHealth('http://127.0.0.1:1/v1')).toBe(false);
  } finally {
    server.closeAllConnections();
    server.close();
  }
});
