import { mkdtemp, readdir, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import Database from 'better-sqlite3';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { buildPageScript } from '../../scripts/build.ts';
import { startWebStandin, type WebStandin } from '../../standins/web/server.ts';
import { createChromiumShell } from '../shell/chromium/chromiumShell.ts';
import { composeApp } from './composeApp.ts';

// The whole program, with its real window on the web app's page.

let web: WebStandin;
let folder: string;

beforeAll(async () => {
  vi.spyOn(console, 'log').mockImplementation(() => undefined);
  folder = await mkdtemp(join(tmpdir(), 'kelvo-program-'));
  [web] = await Promise.all([startWebStandin({ port: 0 }), buildPageScript(folder)]);
  process.env['KELVO_WEB_URL'] = web.url;
  process.env['KELVO_USER_DATA'] = join(folder, 'data');
  process.env['KELVO_HEADLESS'] = '1';
});

afterAll(async () => {
  await web.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** Starts the program; `ask` evaluates in the page, where the bridge is `kelvoDesktop`. */
async function start() {
  const exit = vi.fn();
  const shell = createChromiumShell({ exit });
  const mainWindow = composeApp({ shell, flavour: 'dev', programFolder: folder });
  const ask = (expression: string) =>
    mainWindow.current()?.webContents.executeJavaScript(`kelvoDesktop.${expression}`);
  await vi.waitFor(async () => expect(await ask('isDesktop')).toBe(true), { timeout: 20_000 });
  return {
    ask,
    async quit() {
      shell.app.quit();
      await vi.waitFor(() => expect(exit).toHaveBeenCalled(), { timeout: 10_000 });
    },
  };
}

test('what the page hands over is there after a restart, and has reached the back end', async () => {
  const [account] = web.backEnd.accounts;
  const userId = account!.id;
  const first = await start();
  await first.ask(`setAuthToken('${account!.token}')`);
  expect(await first.ask(`keys.set('google', 'a-secret-of-some-length')`)).toMatchObject({
    ok: true,
  });
  expect(await first.ask(`glossary.set(['Kubernetes', 'TitaNet'])`)).toMatchObject({ ok: true });
  const segment = {
    text: 'We ship the gateway on Friday',
    timestamp: '2026-12-30T10:00:00.000Z',
    isFinal: true,
  };
  expect(
    await first.ask(`transcript.append('${userId}', 'm1', [${JSON.stringify(segment)}])`),
  ).toEqual({ ok: true, count: 1 });
  await first.ask(`memory.migrateProjectMemory('${userId}')`);
  await vi.waitFor(() => expect(web.backEnd.recordsOf(userId).length).toBeGreaterThan(0));
  const sent = web.backEnd.recordsOf(userId).length;
  await first.quit();

  const second = await start();
  expect(await second.ask('keys.status()')).toMatchObject({ services: ['google'] });
  expect(await second.ask('provider.get()')).toEqual({ provider: 'google' });
  expect(await second.ask('glossary.get()')).toMatchObject({ terms: ['Kubernetes', 'TitaNet'] });
  expect(await second.ask(`memory.status('${userId}')`)).toMatchObject({ ok: true, total: sent });
  await expect(second.ask('briefing.run("u", "r")')).rejects.toThrow(/briefing:run/);
  await second.quit();

  const [partition] = await readdir(join(folder, 'data', 'memory'));
  const db = new Database(join(folder, 'data', 'memory', partition!, 'store.db'), {
    readonly: true,
  });
  expect(db.prepare('SELECT text FROM transcript_segments').all()).toEqual([
    { text: segment.text },
  ]);
  db.close();
});
