import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';

import type { BrowserWindow, BrowserWindowConstructorOptions, MessageBoxOptions } from 'electron';

import { errorText } from '../../shared/errors.ts';
import { expandHome } from '../../shared/expandHome.ts';
import type { ShellDialog, ShellWindow } from '../types.ts';
import {
  type DialogPage,
  type FolderAnswer,
  folderPage,
  type ListedFolder,
  messagePage,
} from './dialogPages.ts';

const HEIGHT = 240;

/**
 * Shows dialogs in separate small windows, where no page of the program can draw or answer them.
 * Without a display, a message fails, and no folder is chosen.
 */
export function createDialogs(
  openWindow: ((options: BrowserWindowConstructorOptions) => ShellWindow) | undefined,
): ShellDialog {
  /** Returns the result of `ask` in a window with that page, or undefined if the user closes it. */
  async function inWindow<Answer>(
    parent: ShellWindow | undefined,
    page: DialogPage,
    ask: (run: (code: string) => Promise<unknown>) => Promise<Answer>,
  ): Promise<Answer | undefined> {
    if (!openWindow) return undefined;
    const { title, url, width } = page;
    const window = openWindow({
      title,
      width,
      height: HEIGHT,
      ...(parent && { parent: parent as BrowserWindow, modal: true }),
    });
    try {
      await window.loadURL(url);
      window.focus();
      return await ask((code) => window.webContents.executeJavaScript(code));
    } catch (error) {
      // The browser may report later that the window is gone, but not after the next command.
      await window.webContents.executeJavaScript('0').catch(() => undefined);
      if (window.isDestroyed()) return undefined;
      if (!errorText(error).includes('navigated')) throw error;
      // Reloading the page answers nothing.
      window.destroy();
      return await inWindow(parent, page, ask);
    } finally {
      window.destroy();
    }
  }

  const dialogs: ShellDialog = {
    async showMessageBox(parent, options) {
      const cancelId = cancelIdOf(options);
      // An answer would look as if the user had given it, and a message that has to be shown once would
      // never be shown.
      if (!openWindow) throw new Error(`Nobody can see the dialog "${options.message}"`);
      const page = messagePage(options, cancelId);
      const chosen = await inWindow(parent, page, (run) => run('answer'));
      return { response: typeof chosen === 'number' ? chosen : cancelId };
    },
    showErrorBox(title, content) {
      console.error(`${title}: ${content}`);
      dialogs.showMessageBox(undefined, { message: title, detail: content }).catch(() => undefined);
    },
    async showOpenDialog(parent, options) {
      const folder = await inWindow(parent, folderPage(options), (run) =>
        chooseFolder(options.defaultPath ?? homedir(), run),
      );
      return { canceled: folder === undefined, filePaths: folder === undefined ? [] : [folder] };
    },
  };
  return dialogs;
}

/** Electron's rule for the answer if a dialog is closed. */
function cancelIdOf({ cancelId, buttons = [] }: MessageBoxOptions): number {
  return (
    cancelId ??
    Math.max(
      0,
      buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
    )
  );
}

/** Shows one folder after the other until the user has chosen one or cancels. */
async function chooseFolder(
  start: string,
  run: (code: string) => Promise<unknown>,
): Promise<string | undefined> {
  let folder = resolve(start);
  let inside = (await foldersIn(folder)) ?? [];
  let unreadable: string | undefined;
  for (;;) {
    const shown = [folder, inside, unreadable].map((each) => JSON.stringify(each)).join();
    const answer = (await run(`show(${shown})`)) as FolderAnswer;
    if (answer === 'cancel') return undefined;
    const isChosen = 'choose' in answer;
    const path = isChosen ? answer.choose : answer.open;
    const next = resolve(folder, expandHome(path));
    const insideNext = await foldersIn(next);
    unreadable = insideNext ? undefined : path;
    if (!insideNext) continue;
    if (isChosen) return next;
    folder = next;
    inside = insideNext;
  }
}

/** Lists the parent folder first. Returns undefined if the folder can't be read. */
async function foldersIn(folder: string): Promise<ListedFolder[] | undefined> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
  const names = entries
    ?.filter((entry) => !entry.name.startsWith('.') && !entry.isFile())
    .map((entry) => entry.name)
    .toSorted((one, other) => one.localeCompare(other));
  return names && ['..', ...names].map((name) => ({ name, path: resolve(folder, name) }));
}
