import { mkdirSync } from 'node:fs';
import { basename, join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import type { ShellWindow } from '../types.ts';
import { createDialogs } from './dialogs.ts';
import { openTestShell, type TestShell } from './testShell.ts';

let desk: TestShell;
beforeAll(async () => {
  desk = await openTestShell();
});
afterAll(() => desk.close());

/** Dialogs at which a user does one thing after the other: scripts that run in the dialog's page. */
function dialogsWith(...steps: string[]) {
  return createDialogs((options) => {
    const window = desk.shell.createWindow(options);
    window.once('ready-to-show', () => void use(window, steps));
    return window;
  });
}

async function use(window: ShellWindow, steps: string[]): Promise<void> {
  for (const step of steps) {
    if (step === 'close') window.close();
    else {
      try {
        await window.webContents.executeJavaScript(`(async () => { ${step} })()`);
      } catch (error) {
        // An answer closes the dialog, often before the page has told that the step is done.
        if (!window.isDestroyed()) throw error;
      }
    }
  }
}

const question = { message: 'Delete <it>?', detail: 'For good.', buttons: ['Delete', 'Cancel'] };
const press = (key: string) => `dispatchEvent(new KeyboardEvent('keydown', { key: '${key}' }))`;

test.each([
  ['a click', `document.querySelectorAll('button')[0].click()`, 0],
  ['Escape', press('Escape'), 1],
  ['closing the window', 'close', 1],
])('a message is answered by %s', async (_way, step, response) => {
  expect(await dialogsWith(step).showMessageBox(undefined, question)).toEqual({ response });
});

test('a folder is chosen by going there, by list or by name', async () => {
  const start = newTestFolder();
  mkdirSync(join(start, 'code', 'kelvo'), { recursive: true });
  /** Waits until the page lists that folder. */
  const at = (folder: string, inside: string) => `
    const input = document.querySelector('input');
    const items = () => Array.from(document.querySelectorAll('li'), (item) => item.textContent);
    while (!input.value.endsWith('${folder}') || items().join() !== '${inside}') {
      await new Promise((resolve) => setTimeout(resolve, 5));
    }`;
  const options = { defaultPath: start };
  const chosen = await dialogsWith(
    `${at(basename(start), '..,code')} document.querySelectorAll('li')[1].click()`,
    `${at('code', '..,kelvo')} input.value = 'nowhere'; ${press('Enter')}`,
    `${at('code', '..,kelvo')} input.value += '/kelvo'; ${press('Enter')}`,
    `${at('kelvo', '..')} document.querySelectorAll('button')[1].click()`,
  ).showOpenDialog(undefined, options);
  expect(chosen).toEqual({ canceled: false, filePaths: [join(start, 'code', 'kelvo')] });
  const givesUp = `${at(basename(start), '..,code')} ${press('Escape')}`;
  expect(await dialogsWith(givesUp).showOpenDialog(undefined, options)).toEqual({
    canceled: true,
    filePaths: [],
  });
});
