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
  const run = async (code: string, at = 0) => await opened[at]?.webContents.executeJavaScript(code);
  const until = (condition: string, at = 0) =>
    vi.waitFor(async () => expect(await run(`Boolean(${condition})`, at)).toBe(true), {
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
  // A meeting that is being recorded would end with its page.
  await run(`kelvoDesktop.screenCapture.setActive(true)`);
  await run(`location.hash = 'settings/coding'`);
  await run(`kelvoDesktop.codingAgent.open()`);
  await until(isShown('no-sessions'), 1);
  await run(`location.hash = 'live', globalThis.isRecording = true`);
  await run(`document.querySelector('#add-repository').click()`, 1);
  await until(`globalThis.isRecording && location.hash === '#settings/coding'`);
  // That window stays open while the settings change.
  await run(`kelvoDesktop.codingAgent.setEnabled(false)`);
  await until(isShown('off'), 1);
  await run(`kelvoDesktop.codingAgent.setEnabled(true)`);
  opened[1]?.close();
  await run(`kelvoDesktop.screenCapture.setActive(false)`);
  await run(`void setTimeout(() => kelvoDesktop.codingAgent.open())`);
  await until(isShown('no-sessions'));

  const begin = async () => {
    await click('#places [value=ORD]');
    await run(`document.querySelector('#request').value = 'Do ORD-423, please'`);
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
  await until(`document.querySelector('#steps li')`, 2);
  await click('#back');
  await until('globalThis.kelvoDesktop');
  // The next user doesn't see it.
  await run(`kelvoDesktop.setAuthToken('sample-token-tomas-okoro')`);
  await vi.waitFor(() => expect(opened[2]?.isDestroyed()).toBe(true));

  // The program quits while a run is waiting for an answer.
  const open = `void setTimeout(() => {
    location.hash = 'settings/coding';
    kelvoDesktop.codingAgent.open();
  })`;
  await run(open);
  await click('#add-repository');
  await until(`globalThis.kelvoDesktop && location.hash === '#settings/coding'`);
  await run(open);
  await until(isShown('sessions'));
  await begin();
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
