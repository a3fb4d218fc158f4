/*
 * Runs the composed app with a browser window, a local web server with its back end and a
 * temporary folder, and drives it mostly through the bridge that the page receives. The
 * environment variables set in `beforeAll` lead the program to that server and folder, so they
 * must be in place before `start`. Server and data are shared, so what one test stores is still
 * there for the next. `start` covers one run of the program, and each test ends its runs, which
 * frees the data folder for the following one.
 */
import { mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import Database from 'better-sqlite3';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { buildPageScript } from '../../scripts/bundles/program.ts';
import { startWebServer, type WebServer } from '../../web/server.ts';
import type { RequestChannel } from '../bridge/contract.ts';
import { calledChannels } from '../bridge/testChannels.ts';
import { readMeta } from '../data/recording/corpusBundle.ts';
import { createChromiumShell } from '../shell/chromium/chromiumShell.ts';
import { composeApp } from './composeApp.ts';

// The whole program, with a real window that shows the web app's page.

let web: WebServer;
let folder: string;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'kelvo-program-'));
  // Port 0 lets the system choose a free port, so the address is known only once the server has
  // started.
  [web] = await Promise.all([startWebServer({ port: 0 }), buildPageScript(folder)]);
  process.env['KELVO_WEB_URL'] = web.url;
  process.env['KELVO_USER_DATA'] = join(folder, 'data');
  process.env['KELVO_CORPUS_ROOT'] = join(folder, 'corpus');
  process.env['KELVO_HEADLESS'] = '1';
  // Where the engineer's own browser would have its profile.
  process.env['XDG_CONFIG_HOME'] = join(folder, 'config');
  // Only the browser's own folder is created here. The file that the first test looks for below it
  // must come from the program.
  await mkdir(join(folder, 'config', 'chromium'), { recursive: true });
});

afterAll(async () => {
  await web.close();
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

/** What the program logs, and what it logs as an error. */
const log: string[] = [];
const errors: string[] = [];
beforeEach(() => {
  // Joins the arguments with blanks, as the console does with strings, so that the tests can
  // compare whole lines.
  const noteIn =
    (lines: string[]) =>
    (...words: unknown[]) =>
      void lines.push(words.join(' '));
  vi.spyOn(console, 'log').mockImplementation(noteIn(log));
  vi.spyOn(console, 'warn').mockReturnValue();
  vi.spyOn(console, 'error').mockImplementation(noteIn(errors));
});
// Tests compare the complete list of errors, so nothing may remain from the one before.
afterEach(() => {
  vi.restoreAllMocks();
  log.length = 0;
  errors.length = 0;
});

/** Starts the program. The given channels are already taken, so their steps fail. */
async function start(takenChannels: readonly RequestChannel[] = []) {
  // Stands in for ending the process, which would take the test run with it. `untilEnded` waits
  // for this call.
  const exit = vi.fn();
  const shell = createChromiumShell({ exit });
  for (const channel of takenChannels) shell.ipcMain.handle(channel, () => undefined);
  // Placed after the taken channels and before `composeApp`, so that the spies record the
  // program's own registrations and nothing else.
  const handlers = [vi.spyOn(shell.ipcMain, 'handle'), vi.spyOn(shell.ipcMain, 'on')];
  const mainWindow = composeApp({ shell, flavour: 'dev', programFolder: folder });
  // Gives undefined while there is no window. The `true` runs the code as if the user had acted,
  // which browsers require for some functions.
  const evaluate = async (code: string) =>
    await mainWindow.current()?.webContents.executeJavaScript(code, true);
  return {
    window: mainWindow.current,
    evaluate,
    /** The channels that have a handler. */
    handled: () => handlers.flatMap(({ mock }) => mock.calls.map(([channel]) => channel)),
    /** Calls the bridge that the page received. */
    ask: (expression: string) => evaluate(`kelvoDesktop.${expression}`),
    // Only the value `true` counts, not a merely truthy one. An evaluation that throws, for
    // instance while the page is changing, is tried again until the wait times out.
    async untilTrue(condition: string) {
      const isTrue = async () => expect(await evaluate(condition)).toBe(true);
      await vi.waitFor(isTrue);
    },
    async untilEnded() {
      await vi.waitFor(() => expect(exit).toHaveBeenCalled());
    },
    // Uses `this`, so it has to be called on the returned object and can't be destructured.
    async quit() {
      shell.app.quit();
      await this.untilEnded();
    },
  };
}

/** Starts the program and waits until its window shows the web app. */
async function startOnline(takenChannels?: readonly RequestChannel[]) {
  const program = await start(takenChannels);
  // The `?.` matters, because the bridge is missing until the web app's page has arrived.
  await program.untilTrue('globalThis.kelvoDesktop?.isDesktop');
  return program;
}

test('what the page stores is there after a restart, and has reached the back end', async () => {
  const [account] = web.backEnd.accounts;
  const userId = account!.id;
  const first = await startOnline();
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
  // Kept for the second run, whose local memory must report this same number as its total.
  const sent = web.backEnd.recordsOf(userId).length;
  const warmUps = () =>
    log.filter((line) => line.includes(`firing for userId=${userId.slice(0, 8)}`)).length;
  // The first warm-up must be over before capture is switched on, or the count of 2 below couldn't
  // be assigned to the switch. That second one is expected without waiting: it has to be logged by
  // the time the call returns.
  await vi.waitFor(() => expect(warmUps()).toBe(1));
  await first.ask(`screenCapture.setActive(true, '${userId}')`);
  expect(warmUps()).toBe(2);
  const readEvents = () => readFile(join(folder, 'data', 'telemetry', 'events.ndjson'), 'utf8');
  // The role is only known once the back end has answered.
  await vi.waitFor(async () => {
    // Sent anew in each attempt, because a line already written doesn't gain the role later. The
    // file can therefore hold several of these events.
    await first.ask(`telemetry.emitUxEvent({ kind: 'moment_flag', note: 'Friday' })`);
    expect(await readEvents()).toMatch(/"userRole":"engineer","kind":"moment_flag"}/);
  });
  expect(await first.ask(`corpus.start('mtg-1')`)).toEqual({ ok: true });
  expect(await first.ask(`corpus.frame('QUFB', 1)`)).toMatchObject({ ok: true });
  // Frames are accepted only while screen capture is on: the same call succeeds before this line
  // and is refused after it.
  await first.ask(`screenCapture.set(false)`);
  expect(await first.ask(`corpus.frame('QUFB', 2)`)).toMatchObject({ ok: false });
  await first.quit();
  const handled = first.handled();
  // This one exists only in development mode.
  expect(calledChannels().filter((channel) => !handled.includes(channel))).toEqual([
    'memory:debugAppend',
  ]);
  expect(await readMeta('mtg-1')).toMatchObject({ userId: 'unknown' });
  expect(await readEvents()).toMatch(/"kind":"app_session","hasProviderKey":/);

  // Nothing but the folder and the back end links the two runs, so the answers below must come
  // from what was stored.
  const second = await startOnline();
  expect(await second.ask('keys.status()')).toMatchObject({ services: ['google'] });
  // No provider was chosen in the first run; only a key for google was stored.
  expect(await second.ask('provider.get()')).toEqual({ provider: 'google' });
  expect(await second.ask('glossary.get()')).toMatchObject({ terms: ['Kubernetes', 'TitaNet'] });
  expect(await second.ask(`memory.status('${userId}')`)).toMatchObject({ ok: true, total: sent });
  expect(await second.ask(`mobileQa.list('${userId}')`)).toEqual({ ok: true, groups: [] });
  expect(await second.ask('browseSettings.get()')).toMatchObject({ extensionConnected: false });
  // Chromium looks in this folder for the programs an extension may talk to. The entry must lead
  // into the data folder of this run.
  const host = join(folder, 'config/chromium/NativeMessagingHosts/com.kelvo.browse.json');
  expect(await readFile(host, 'utf8')).toContain(join(folder, 'data', 'browse-bridge'));
  await second.quit();

  const memory = join(folder, 'data', 'memory');
  const [partition = ''] = await readdir(memory);
  // Anybody who copies that file must get everything.
  expect(await readdir(join(memory, partition))).not.toContain('store.db-wal');
  // SQLite keeps recent writes in the `-wal` file and removes it when the last connection closes
  // properly. Its absence thus shows that quitting closed the database, and the row read here
  // shows that the segment is in the main file.
  const db = new Database(join(memory, partition, 'store.db'), { readonly: true });
  expect(db.prepare('SELECT text FROM transcript_segments').all()).toEqual([
    { text: segment.text },
  ]);
  db.close();
});

// Twelve channels are taken, but thirteen errors are expected: the voiceprint step fails as well,
// because it needs the live transcription that `live-asr:window` has prevented.
test('a step that fails leaves out only its own component, and says so', async () => {
  const program = await startOnline([
    'repos:status',
    'keys:status',
    'provider:get',
    'glossary:get',
    'screen-capture:get',
    'project-identity:get',
    'cost-mode:get',
    'inference-mode:get',
    'agent:run',
    'browse-settings:get',
    'live-asr:window',
    'memory:status',
  ]);
  // Compares the text before the first ": ", in the order of the steps. The list is complete by
  // now, since the window opens after these steps and the page has already loaded.
  expect(errors.map((line) => line.split(': ')[0])).toEqual([
    '[KELVO Desktop] Failed to register repo IPC',
    '[KELVO Desktop] Failed to initialize secure key store',
    '[KELVO Desktop] Failed to initialize provider settings',
    '[KELVO Desktop] Failed to initialize glossary settings',
    '[KELVO Desktop] Failed to initialize screen-capture settings',
    '[KELVO Desktop] Failed to initialize project-identity settings',
    '[KELVO Desktop] Failed to initialize cost-mode settings',
    '[KELVO Desktop] Failed to initialize inference-mode settings',
    '[KELVO Desktop] Failed to register local agent IPC',
    '[KELVO Desktop] Failed to initialize browse settings',
    '[KELVO Desktop] Failed to register live ASR IPC',
    '[KELVO Desktop] Failed to register memory IPC',
    '[KELVO Desktop] Failed to register voiceprint IPC',
  ]);
  // Pairing needs both the key store and the provider settings. Without them it is left out with
  // no error of its own, which is why the list above doesn't name it.
  await expect(program.ask('mobilePairing.getInfo()')).rejects.toThrow(/No handler/);
  expect(await program.ask('asrConfig.get()')).toEqual({ windowMs: 30_000 });
  // The updater starts after the window, so this line shows that the sequence got to its last
  // step.
  expect(log).toContain('[KELVO Desktop] Auto-update inert (unpackaged)');
  await program.quit();
});

test('test mode leaves out what needs the network or the screen', async () => {
  process.env['KELVO_RUN_MODE'] = 'test';
  const program = await startOnline();
  // Removed once the program is up, or the next test's program would start in test mode too.
  delete process.env['KELVO_RUN_MODE'];
  expect(await program.ask('costMode.get()')).toMatchObject({ mode: expect.any(String) });
  expect(await program.ask('captureScreenshot()')).toBeTruthy();
  expect(await program.ask('enableLoopbackAudio()')).toBeUndefined();
  await expect(program.ask('memory.status("u")')).rejects.toThrow(/No handler/);
  // Hides a key that the environment of the test run may hold, since the agent must fail below for
  // lack of one.
  vi.stubEnv('OPENAI_API_KEY', '');
  await program.ask(`provider.set('openai')`);
  expect(await program.ask(`runAgent('Hi', 'r1')`)).toMatchObject({
    error: expect.stringMatching(/^No OpenAI API key/),
  });
  expect(log.join('\n')).not.toMatch(/Memory manager|Auto-update/);
  await program.quit();
});

test('started offline, the window gets the web app by Retry, and closing it ends the program', async () => {
  web.availability = 'unreachable';
  // Not `startOnline`, which would wait for a bridge that the offline page doesn't get.
  const program = await start();
  const isOffline = `document.body?.innerText.includes('Cannot Connect to KELVO')`;
  await program.untilTrue(isOffline);
  expect(await program.evaluate('document.body.innerText')).toContain(web.url);
  expect(await program.evaluate('typeof kelvoDesktop')).toBe('undefined');

  // Clicked twice, as people do.
  const retry = () =>
    program.evaluate(`{
      const button = document.querySelector('[role=button]');
      button.click();
      setTimeout(() => button.click(), 30);
    }`);
  await retry();
  // One failure from the start and one from the retry. The second click, 30 ms after the first,
  // must not add a third; the comparison at the end of the offline part confirms that it stays at
  // two.
  await vi.waitFor(() => expect(errors).toHaveLength(2));
  await program.untilTrue(isOffline);

  web.availability = 'up';
  await retry();
  await program.untilTrue('globalThis.kelvoDesktop?.isDesktop');
  expect(program.window()?.webContents.getURL()).toBe(`${web.url}/dashboard`);
  // The offline page is meant to get no bridge, so that isn't reported as a fault.
  const failure = expect.stringMatching(/^Failed to load web app: /);
  expect(errors).toEqual([failure, failure]);

  // The same call toggles: the first maximizes the window, the second restores it.
  for (const isMaximized of [true, false]) {
    await program.ask('maximizeWindow()');
    await vi.waitFor(() => expect(program.window()?.isMaximized()).toBe(isMaximized));
  }
  // `void` drops the call's promise, as the window that would deliver its answer is about to
  // close. No quit follows, so closing the window has to end the program by itself.
  await program.evaluate('void kelvoDesktop.closeWindow()');
  await program.untilEnded();
});
