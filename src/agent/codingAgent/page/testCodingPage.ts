import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { buildCodingPage, buildPageScript } from '../../../../scripts/bundles/program.ts';
import { CODING_PAGE_PATH } from '../../../bridge/names.ts';
import { CODING_PAGE_BRIDGE } from '../../../bridge/table.ts';
import { createChromiumShell } from '../../../shell/chromium/chromiumShell.ts';
import type { Page } from '../../../shell/chromium/page.ts';
import { borrowBrowser } from '../../../shell/chromium/testBrowser.ts';
import { testInPage } from '../../../shell/chromium/testInPage.ts';
import type { CodingSettings } from '../record/codingSession.ts';
import type { CodingPageEvent, CodingSessionView } from '../sessions/views.ts';

/** A program that knows these sessions and does everything that the page requests. */
interface CodingProgram {
  settings: CodingSettings;
  readonly views: CodingSessionView[];
  /** Additional fields in the answer to a request. By default it is only "ok". */
  readonly answers: Record<string, (...args: unknown[]) => object | Promise<object>>;
  /** Each request that changes something, with its arguments. */
  readonly asked: unknown[][];
}

const KEYS = {
  Enter: { windowsVirtualKeyCode: 13, text: '\r' },
  'Shift+Enter': { key: 'Enter', modifiers: 8, windowsVirtualKeyCode: 13, text: '\r' },
  /** As it arrives while a word is being composed. */
  'composing Enter': { key: 'Enter', windowsVirtualKeyCode: 13 },
  Escape: { windowsVirtualKeyCode: 27 },
  Tab: { windowsVirtualKeyCode: 9 },
  '/': { windowsVirtualKeyCode: 191, text: '/' },
};

/**
 * Opens the local coding page in a real window, with a fake program. Outside of a test, `runIn` and
 * `launch` replace what only works in one.
 */
export async function openCodingPage(
  folder: string,
  query = '',
  runIn = testInPage,
  launch = borrowBrowser,
) {
  await Promise.all([buildCodingPage(folder), buildPageScript(folder)]);
  let onExit = (): void => undefined;
  const exited = new Promise<void>((resolve) => (onExit = resolve));
  const shell = createChromiumShell({
    env: { ...process.env, KELVO_USER_DATA: join(folder, 'data'), KELVO_HEADLESS: '1' },
    exit: onExit,
    launch,
  });
  const program: CodingProgram = {
    settings: { enabled: true, repoMap: { ORD: '/code/shop' } },
    views: [],
    answers: {},
    asked: [],
  };
  for (const [name, member] of Object.entries(CODING_PAGE_BRIDGE)) {
    if (member.kind !== 'request') continue;
    shell.ipcMain.handle(member.channel, (_event, ...args: unknown[]) => {
      if (name === 'state') {
        const sessions = program.views.map(({ record }) => record);
        return { ok: true, ...program.settings, sessions };
      }
      if (name === 'attach') {
        const view = program.views.find(({ record }) => record.ref === args[0]) ?? null;
        return { ok: true, view };
      }
      program.asked.push([name, ...args]);
      return program.answers[name]?.(...args) ?? { ok: true };
    });
  }
  const window = shell.createWindow({
    width: 1280,
    height: 800,
    webPreferences: { preload: join(folder, 'pageScript.js') },
  });
  const page = window.webContents as Page;
  const inPage = runIn(page);
  await window.loadURL(`${pathToFileURL(join(folder, CODING_PAGE_PATH)).href}${query}`);
  const browser = await page.ready;
  return {
    program,
    browser,
    ...inPage,
    /** Presses keys one after the other, or types text. */
    async press(...keys: (keyof typeof KEYS)[]) {
      for (const key of keys) {
        const stroke = { key, ...KEYS[key] };
        await browser.send('Input.dispatchKeyEvent', { type: 'keyDown', ...stroke });
        await browser.send('Input.dispatchKeyEvent', { type: 'keyUp', ...stroke });
      }
    },
    type: (text: string) => browser.send('Input.insertText', { text }),
    push: (event: CodingPageEvent) => page.send('coding-agent-page:event', event),
    async close() {
      shell.app.quit();
      await exited;
    },
  };
}
