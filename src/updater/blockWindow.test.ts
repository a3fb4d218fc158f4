/*
 * Exercises the forced-update window against a fake shell. setUp hands the presenter one fake
 * window and collects what happens in three shared arrays: options of created windows, decoded
 * page addresses, and effects in order. A click goes straight to the navigation listener that the
 * presenter registered, so a block must be shown before click does anything.
 */
import { EventEmitter } from 'node:events';

import type { BrowserWindowConstructorOptions } from 'electron';
import { expect, test } from 'vitest';

import type { ShellNavigation, ShellWindow } from '../shell/types.ts';
import { createBlockWindowPresenter } from './blockWindow.ts';
import { FALLBACK_DOWNLOAD_URL } from './downloadHosts.ts';

function setUp(mainWindow?: ShellWindow) {
  const events: string[] = [];
  const created: BrowserWindowConstructorOptions[] = [];
  const pages: string[] = [];
  let navigate: (navigation: ShellNavigation) => void = () => undefined;
  // A real emitter, because the presenter removes its window in a before-quit listener. The event
  // is emitted before 'quit' is recorded, so the log shows whether the window went first.
  const app = Object.assign(new EventEmitter(), {
    quit() {
      app.emit('before-quit');
      events.push('quit');
    },
  });
  let isOpen = true;
  const window = {
    isDestroyed: () => !isOpen,
    destroy() {
      isOpen = false;
      events.push('window destroyed');
    },
    once: () => undefined,
    loadURL: async (url: string) => void pages.push(decodeURIComponent(url)),
    webContents: {
      setWindowOpenHandler: () => undefined,
      on: (_event: string, listener: typeof navigate) => void (navigate = listener),
    },
  } as unknown as ShellWindow;
  const showBlock = createBlockWindowPresenter({
    shell: {
      createWindow: (options) => {
        created.push(options);
        // The same window object serves every call, so creating it again has to mark it as open.
        isOpen = true;
        return window;
      },
      openExternal: async (url) => void events.push(url),
      app,
    },
    getWindow: () => mainWindow,
    currentVersion: '1.0.0-<b>',
    onRestart: () => void events.push('restart'),
  });
  const click = async (url: string) => {
    navigate({ url, preventDefault: () => void events.push(`stopped ${url}`) });
    // The presenter runs its action with setImmediate. This one is queued after it, so the action
    // has run by the time click returns.
    await new Promise((resolve) => setImmediate(resolve));
  };
  return { showBlock, events, created, pages, click };
}

test('covers the main window and always shows the newest state', () => {
  const mainWindow = {
    isDestroyed: () => false,
    getBounds: () => ({ x: 10, y: 20, width: 1200, height: 800 }),
  } as ShellWindow;
  const { showBlock, created, pages } = setUp(mainWindow);
  showBlock({ downloadUrl: '', readyVersion: undefined });
  showBlock({ downloadUrl: '', readyVersion: '2.0.0' });
  expect(created).toHaveLength(1);
  expect(created[0]).toMatchObject({
    parent: mainWindow,
    modal: true,
    closable: false,
    x: 10,
    width: 1200,
  });
  expect(pages[0]).toContain('KELVO 1.0.0-&#60;b&#62; is no longer supported. The new version is');
  expect(pages[0]).not.toContain('kelvo-update://restart');
  expect(pages[1]).toContain('Version 2.0.0 is ready');
  expect(pages[1]).toContain('href="kelvo-update://restart"');
});

test("does what its links say, and opens no address except the product's own", async () => {
  const { showBlock, events, created, click } = setUp();
  const state = { downloadUrl: 'https://evil.example/', readyVersion: '2.0.0' };
  showBlock(state);
  expect(created[0]).toMatchObject({ width: 520, height: 420 });
  await click('kelvo-update://download');
  // An unknown action is stopped like the others but has no effect, so no entry follows it in the
  // log.
  await click('kelvo-update://format-disk');
  await click('https://elsewhere.example/');
  // The slash at the end is removed before the action is compared, so this still means restart.
  await click('kelvo-update://restart/');
  expect(events).toEqual([
    'stopped kelvo-update://download',
    FALLBACK_DOWNLOAD_URL,
    'stopped kelvo-update://format-disk',
    'stopped kelvo-update://restart/',
    // As long as this window exists, nothing can end the program.
    'window destroyed',
    'restart',
  ]);

  events.length = 0;
  // The restart destroyed the window, so this call opens another. Without it, the quit below would
  // find nothing to destroy.
  showBlock(state);
  await click('kelvo-update://quit');
  expect(events).toEqual(['stopped kelvo-update://quit', 'window destroyed', 'quit']);
});
