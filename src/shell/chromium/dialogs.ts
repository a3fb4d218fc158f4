import { readdir } from 'node:fs/promises';
import { homedir } from 'node:os';
import { resolve } from 'node:path';

import type {
  BrowserWindow,
  BrowserWindowConstructorOptions,
  MessageBoxOptions,
  OpenDialogOptions,
} from 'electron';

import type { ShellDialog, ShellWindow } from '../types.ts';
import {
  DIALOG_WIDTH,
  type FolderAnswer,
  folderPageUrl,
  messagePageUrl,
  widthFor,
} from './dialogPages.ts';

const HEIGHT = 240;

/**
 * Dialogs in small windows of their own, where no page of the program can draw or answer them.
 * Without a display a message fails, and no folder is chosen.
 */
export function createDialogs(
  openWindow: ((options: BrowserWindowConstructorOptions) => ShellWindow) | undefined,
): ShellDialog {
  /** What `ask` comes to in a window on that address; none when the user closes it. */
  async function inWindow<Answer>(
    parent: ShellWindow | undefined,
    url: string,
    width: number,
    ask: (run: (code: string) => Promise<unknown>) => Promise<Answer>,
  ): Promise<Answer | undefined> {
    if (!openWindow) return undefined;
    const window = openWindow({
      width,
      height: HEIGHT,
      ...(parent && { parent: parent as BrowserWindow, modal: true }),
    });
    try {
      await window.loadURL(url);
      return await ask((code) => window.webContents.executeJavaScript(code));
    } catch (error) {
      if (window.isDestroyed()) return undefined;
      throw error;
    } finally {
      window.destroy();
    }
  }

  const dialogs: ShellDialog = {
    async showMessageBox(parent, options) {
      const cancelId = cancelIdOf(options);
      // An answer would pass for the user's: what has to be told once would never be told.
      if (!openWindow) throw new Error(`Nobody can see the dialog "${options.message}"`);
      const url = messagePageUrl(options, cancelId);
      const chosen = await inWindow(parent, url, widthFor(options), (run) => run('answer'));
      return { response: typeof chosen === 'number' ? chosen : cancelId };
    },
    showErrorBox(title, content) {
      console.error(`${title}: ${content}`);
      dialogs.showMessageBox(undefined, { message: title, detail: content }).catch(() => undefined);
    },
    async showOpenDialog(parent, options) {
      const folder = await inWindow(parent, openPageUrl(options), DIALOG_WIDTH, (run) =>
        chooseFolder(options.defaultPath ?? homedir(), run),
      );
      return { canceled: folder === undefined, filePaths: folder === undefined ? [] : [folder] };
    },
  };
  return dialogs;
}

/** Electron's rule for what closing a dialog answers. */
function cancelIdOf({ cancelId, buttons = [] }: MessageBoxOptions): number {
  return (
    cancelId ??
    Math.max(
      0,
      buttons.findIndex((label) => /^(cancel|no)$/i.test(label)),
    )
  );
}

function openPageUrl({ title, message, buttonLabel }: OpenDialogOptions): string {
  return folderPageUrl(title ?? 'Choose a folder', message ?? '', buttonLabel ?? 'Choose');
}

/** Shows one folder after the other until the user has settled on one, or gives up. */
async function chooseFolder(
  start: string,
  run: (code: string) => Promise<unknown>,
): Promise<string | undefined> {
  let folder = resolve(start);
  let names = (await foldersIn(folder)) ?? [];
  for (;;) {
    const answer = (await run(
      `show(${JSON.stringify(folder)}, ${JSON.stringify(names)})`,
    )) as FolderAnswer;
    if (answer === 'cancel') return undefined;
    if (answer === 'choose') return folder;
    const next = resolve(folder, answer.go);
    const inside = await foldersIn(next);
    // The user sees the one before again.
    if (!inside) continue;
    folder = next;
    names = inside;
  }
}

/** None when the folder can't be read. */
async function foldersIn(folder: string): Promise<string[] | undefined> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => undefined);
  return entries
    ?.filter((entry) => !entry.name.startsWith('.') && !entry.isFile())
    .map((entry) => entry.name)
    .toSorted((one, other) => one.localeCompare(other));
}
