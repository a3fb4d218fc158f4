import { join } from 'node:path';

import { buildPageScript } from '../scripts/bundles/program.ts';
import { newTestFolder } from '../src/shared/testFolder.ts';
import { createChromiumShell } from '../src/shell/chromium/chromiumShell.ts';
import { borrowBrowser } from '../src/shell/chromium/testBrowser.ts';
import { testInPage } from '../src/shell/chromium/testInPage.ts';
import type { ShellRouter } from '../src/shell/types.ts';
import { appOriginArg } from '../src/trust/appOrigin.ts';
import type { WebServer } from './server.ts';

/** Code of a function for the page. It replaces a microphone or a shared tab, and a tone is heard there. */
export const OPEN_TONE = `async () => {
  const context = new AudioContext();
  const sound = new MediaStreamAudioDestinationNode(context);
  const tone = new OscillatorNode(context);
  tone.connect(sound);
  tone.start();
  return sound.stream;
}`;

/** Makes time pass on the page when the test says so. */
export const clockFrom = (start: string) => `{
  const { now } = Date;
  const tasks = [];
  let passed = ${start} - now();
  Date.now = () => now() + passed;
  window.setInterval = (task) => tasks.push(task);
  window.pass = (minutes) => {
    passed += minutes * 60_000;
    for (const task of tasks) task();
  };
}`;

/** The web app in a real window, with a program that has only the channels that the test registers. */
export async function openTestWindow(
  server: WebServer,
  registerOn: (router: ShellRouter) => void,
  /**
   * Gives the program a browser of its own. Passing the same folder again means the same program,
   * restarted.
   */
  ownFolder?: string,
) {
  const folder = ownFolder ?? newTestFolder();
  await buildPageScript(folder);
  let onExit = (): void => undefined;
  const exited = new Promise<void>((resolve) => (onExit = resolve));
  const shell = createChromiumShell({
    env: { ...process.env, KELVO_USER_DATA: folder, KELVO_HEADLESS: '1' },
    exit: onExit,
    ...(ownFolder === undefined && { launch: borrowBrowser }),
  });
  registerOn(shell.ipcMain);
  const window = shell.createWindow({
    webPreferences: {
      preload: join(folder, 'pageScript.js'),
      additionalArguments: [appOriginArg(server.url)],
    },
  });
  const { evaluate, until } = testInPage(window.webContents);
  const load = () => window.loadURL(`${server.url}/dashboard`);
  await load();
  return {
    load,
    evaluate,
    until,
    async signIn() {
      await until(`document.querySelector('.person')`);
      await evaluate(`document.querySelector('.person').click()`);
    },
    async close() {
      shell.app.quit();
      await exited;
    },
  };
}
