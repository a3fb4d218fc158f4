import type { BrowserWindow } from 'electron';

import type { DesktopShell, ShellWindow } from '../shell/types.ts';
import { BLOCK_ACTION_PREFIX, renderBlockHtml } from './blockPage.ts';
import { safeDownloadUrl } from './downloadHosts.ts';
import type { BlockState } from './updateController.ts';

interface BlockWindowOptions {
  readonly shell: Pick<DesktopShell, 'createWindow' | 'openExternal'> & {
    readonly app: Pick<DesktopShell['app'], 'quit' | 'on'>;
  };
  /** The main window, which the block covers. */
  getWindow(): ShellWindow | undefined;
  readonly currentVersion: string;
  onRestart(): void;
}

/** Returns a function that shows the forced-update window, or updates it if it already exists. */
export function createBlockWindowPresenter(
  options: BlockWindowOptions,
): (state: BlockState) => void {
  const { shell, currentVersion } = options;
  let block: ShellWindow | undefined;
  let downloadUrl = '';

  // A window that can't be closed would prevent the program from ending, so it is removed first,
  // however the end starts. An installer closes the windows before it asks the program to quit.
  const remove = () => {
    if (!block?.isDestroyed()) block?.destroy();
  };
  shell.app.on('before-quit', remove);

  const act = (action: string): void => {
    if (action === 'restart') {
      remove();
      options.onRestart();
    }
    if (action === 'quit') shell.app.quit();
    if (action === 'download') {
      shell.openExternal(safeDownloadUrl(downloadUrl)).catch(() => undefined);
    }
  };

  const openBlock = (): ShellWindow => {
    const mainWindow = options.getWindow();
    const window = shell.createWindow({
      ...(mainWindow && !mainWindow.isDestroyed()
        ? { parent: mainWindow as BrowserWindow, modal: true, ...mainWindow.getBounds() }
        : { width: 520, height: 420 }),
      title: 'Update required',
      closable: false,
      minimizable: false,
      resizable: false,
      movable: false,
      show: false,
      webPreferences: { sandbox: true, contextIsolation: true, nodeIntegration: false },
    });
    window.once('ready-to-show', () => window.show());
    const page = window.webContents;
    page.setWindowOpenHandler(() => ({ action: 'deny' }));
    page.on('will-navigate', (navigation) => {
      if (!navigation.url.startsWith(BLOCK_ACTION_PREFIX)) return;
      navigation.preventDefault();
      // Runs later, because most of these actions end the window, which is still asking about this
      // step.
      setImmediate(act, navigation.url.slice(BLOCK_ACTION_PREFIX.length).replace(/\/$/, ''));
    });
    return window;
  };

  return (state) => {
    downloadUrl = state.downloadUrl;
    if (!block || block.isDestroyed()) block = openBlock();
    const html = renderBlockHtml(state, currentVersion);
    // A newer state may replace the page while it is loading, which makes the older load fail.
    block
      .loadURL(`data:text/html;charset=utf-8,${encodeURIComponent(html)}`)
      .catch(() => undefined);
  };
}
