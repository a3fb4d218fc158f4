import { mkdir, mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { buildCodingPage, buildPageScript } from '../../scripts/bundles/program.ts';
import { type ModelStandins, startModelStandins } from '../../standins/models/modelStandins.ts';
import { connectSampleRepository } from '../../standins/repository/sampleRepository.ts';
import { codingAnswers } from '../../standins/sampleMeeting/codingAnswers.ts';
import { startWebServer, type WebServer } from '../../web/server.ts';
import { testGit } from '../shared/testGit.ts';
import { createChromiumShell } from '../shell/chromium/chromiumShell.ts';
import type { ShellWindow } from '../shell/types.ts';
import { composeApp } from './composeApp.ts';

// The coding agent in the whole program, with a prepared model.

let web: WebServer;
let models: ModelStandins;
let folder: string;
beforeAll(async () => {
  for (const method of ['log', 'warn', 'error'] as const)
    vi.spyOn(console, method).mockReturnValue();
  folder = await mkdtemp(join(tmpdir(), 'kelvo-coding-'));
  await mkdir(join(folder, 'home'));
  [web, models] = await Promise.all([
    startWebServer({ port: 0 }),
    startModelStandins({ prepared: [codingAnswers] }),
    buildPageScript(folder),
    buildCodingPage(folder),
    connectSampleRepository(join(folder, 'data')),
  ]);
  Object.assign(process.env, {
    KELVO_WEB_URL: web.url,
    KELVO_USER_DATA: join(folder, 'data'),
    KELVO_CORPUS_ROOT: join(folder, 'corpus'),
    KELVO_HEADLESS: '1',
    XDG_CONFIG_HOME: join(folder, 'config'),
    HOME: join(folder, 'home'),
    GOOGLE_GEMINI_BASE_URL: models.google.url,
    GOOGLE_GENERATIVE_AI_API_KEY: 'a key for the stand-in',
  });
});
afterAll(async () => {
  await Promise.all([web.close(), models.close()]);
  await rm(folder, { recursive: true, force: true, maxRetries: 5 });
});

test('a request from the page is committed on a branch, next to an untouched checkout', async () => {
  const exit = vi.fn();
  const shell = createChromiumShell({ exit });
  const opened: ShellWindow[] = [];
  const createWindow = shell.createWindow.bind(shell);
  shell.createWindow = (options) => {
    opened.push(createWindow(options));
    return opened.at(-1)!;
  };
  composeApp({ shell, flavour: 'dev', programFolder: folder });
  /** Runs code in the window that was opened last, or in another one. */
  const run = async (code: string, window = opened.at(-1)) =>
    await window?.webContents.executeJavaScript(code);
  const inApp = (code: string) => run(code, opened[0]);
  const until = (condition: string, window?: ShellWindow) =>
    vi.waitFor(async () => expect(await run(`Boolean(${condition})`, window)).toBe(true), {
      interval: 50,
    });
  const isShown = (id: string) => `document.querySelector('#${id}')?.checkVisibility()`;
  const click = async (selector: string) => {
    // Something that the page has only just shown may not accept a click yet.
    await until(
      `document.querySelector('${selector}:not([aria-disabled=true])')?.checkVisibility()`,
    );
    await run(`document.querySelector('${selector}').click()`);
  };

  await until('globalThis.kelvoDesktop');
  await run(`kelvoDesktop.setAuthToken('sample-token-mira-solberg')`);
  await run(`kelvoDesktop.codingAgent.setEnabled(true)`);
  const openPage = () => inApp(`kelvoDesktop.codingAgent.open()`);
  const type = () => run(`document.querySelector('#request').value = 'Do ORD-423, please'`);
  await run(`location.hash = 'settings/coding', globalThis.typed = 'And the warehouse?'`);
  await openPage();
  await until(isShown('no-sessions'));
  await type();
  await inApp(`location.hash = 'live'`);
  await click('#add-repository');
  await until(`location.hash === '#settings/coding'`, opened[0]);
  await inApp(`kelvoDesktop.codingAgent.setEnabled(false)`);
  await until(isShown('off'));
  await inApp(`kelvoDesktop.codingAgent.setEnabled(true)`);
  // Whoever goes from one to the other finds both as they were.
  await openPage();
  expect(opened).toHaveLength(2);
  expect(await inApp(`typed`)).toBe('And the warehouse?');
  expect(await run(`document.querySelector('#request').value`)).toBe('Do ORD-423, please');

  const begin = async () => {
    await click('#places [value=ORD]');
    await type();
    await click('#prepare');
    await click('#start');
    await until(isShown('question-options'));
  };
  await begin();
  await click('#question-options button');
  await click('#deny');
  await until(`document.querySelector('#session-state').innerText === '✓ ready for review'`);
  expect(await run(`document.querySelector('#meta').innerText`)).toMatch(
    /^~\/Kelvo\/coding\/worktrees\/order-service\/do-ord-423-please · branch kelvo\/do-ord-423-please · \$0\.\d\d$/,
  );
  const repository = join(folder, 'data/standins/order-service');
  const branch = 'kelvo/do-ord-423-please';
  expect(await testGit(repository, ['diff', '--name-only', 'main', branch])).toBe(
    'README.md\nmigrations/013_unique_request.sql\n',
  );
  expect(await testGit(repository, ['status', '--short', '--branch'])).toBe('## main\n');

  await click('#pop-out');
  await until(`document.querySelector('#steps li')`);
  // The next user sees neither window, also if the last one hasn't signed out.
  const areClosed = () =>
    vi.waitFor(() => expect(opened.slice(1).every((each) => each.isDestroyed())).toBe(true));
  await inApp(`kelvoDesktop.setAuthToken('sample-token-tomas-okoro')`);
  await areClosed();
  await openPage();
  await until(isShown('sessions'));
  await inApp(`kelvoDesktop.setAuthToken('')`);
  await areClosed();

  // The program quits while a run is waiting for an answer.
  await inApp(`kelvoDesktop.setAuthToken('sample-token-tomas-okoro')`);
  await openPage();
  await until(isShown('sessions'));
  await begin();
  // Somebody closes all windows, and then lets the agent go on.
  const ask = vi.spyOn(shell.dialog, 'showMessageBox').mockResolvedValue({ response: 1 });
  opened.filter((window) => !window.isDestroyed()).forEach((window) => window.close());
  await vi.waitFor(() => expect(ask).toHaveBeenCalled());
  await until('globalThis.kelvoDesktop');
  expect(ask.mock.calls[0]?.[1].message).toContain('still at work');
  expect(exit).not.toHaveBeenCalled();
  shell.app.quit();
  await vi.waitFor(() => expect(exit).toHaveBeenCalled());
  const stored = async (file: string) => await readFile(join(folder, 'data', file), 'utf8');
  expect(JSON.parse(await stored('kelvo-coding-agent.json'))).toMatchObject({
    sessions: [{ state: 'review' }, { state: 'interrupted' }],
  });
  expect(await stored('telemetry/events.ndjson')).toMatch(
    /"kind":"coding_run".*"outcome":"done"[^]*"kind":"coding_run".*"outcome":"question"/,
  );
  const worktree = join(
    folder,
    'home/Kelvo/coding/worktrees/order-service',
    `${branch.slice(6)}-2`,
  );
  expect(await testGit(worktree, ['rev-parse', '--path-format=absolute', '--git-common-dir'])).toBe(
    `${join(repository, '.git')}\n`,
  );
});
