/*
 * Answers message and folder dialogs the way a user would, in windows of one test shell that the
 * tests share. `dialogsWith` hands `createDialogs` a window factory, and `use` runs the scripted
 * steps in the dialog's page once it is ready. Those steps settle the promise inside the page,
 * which in turn settles the call that the test awaits. The last two tests watch focus and
 * navigation instead of an answer.
 */
import { mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, relative } from 'node:path';

import type { BrowserWindow } from 'electron';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { newTestFolder } from '../../shared/testFolder.ts';
import type { ShellWindow } from '../types.ts';
import { createDialogs } from './dialogs.ts';
import { openTestShell, type TestShell } from './testShell.ts';

let desk: TestShell;
beforeAll(async () => {
  desk = await openTestShell();
});
afterAll(() => desk.close());

/**
 * Creates dialogs in which a user does one thing after the other. The steps are scripts that run in the
 * dialog's page.
 */
function dialogsWith(...steps: string[]) {
  // The factory runs again for a dialog that has to be reopened, and the new window then gets all
  // steps from the start.
  return createDialogs((options) => {
    const window = desk.shell.createWindow(options);
    window.once('ready-to-show', () => void use(window, steps));
    return window;
  });
}

async function use(window: ShellWindow, steps: string[]): Promise<void> {
  for (const step of steps) {
    // This step is no script. Closing makes the pending question fail, which the dialog turns into
    // its cancel answer.
    if (step === 'close') window.close();
    else {
      try {
        // The function around the step allows `await` in it and keeps its constants local, so two
        // steps in one page can both declare `input` and `list`.
        await window.webContents.executeJavaScript(`(async () => { ${step} })()`);
      } catch (error) {
        // An answer closes the dialog, often before the page has reported that the step is done.
        if (!window.isDestroyed()) throw error;
      }
    }
  }
}

/**
 * "Cancel" stands at index 1, so a cancelled dialog answers 1, which differs both from "Delete" at
 * 0 and from the fallback 0 for buttons without a cancel label.
 */
const question = { message: 'Delete <it>?', detail: 'For good.', buttons: ['Delete', 'Cancel'] };
/**
 * Without a target, the event goes to the page's window, where the message page listens for keys.
 */
const press = (key: string) => `dispatchEvent(new KeyboardEvent('keydown', { key: '${key}' }))`;

test.each([
  ['a click', `document.querySelectorAll('button')[0].click()`, 0],
  ['Escape', press('Escape'), 1],
  ['closing the window', 'close', 1],
])('a message is answered by %s', async (_way, step, response) => {
  expect(await dialogsWith(step).showMessageBox(undefined, question)).toEqual({ response });
});

// The reload ends the wait for `answer`, so the dialog destroys its window and opens a second one.
// The first window gets the reload and the second the click, hence a factory of its own here.
test('a message that is reloaded asks again', async () => {
  const steps = ['location.reload()', `document.querySelectorAll('button')[0].click()`];
  const dialogs = createDialogs((options) => {
    const window = desk.shell.createWindow(options);
    // A third window would be closed and answer 1, so the test would fail rather than hang.
    const step = steps.shift() ?? 'close';
    window.once('ready-to-show', () => void use(window, [step]));
    return window;
  });
  expect(await dialogs.showMessageBox(undefined, question)).toEqual({ response: 0 });
  // Both steps are used up, so the answer came from the second window.
  expect(steps).toEqual([]);
});

/** Opens a folder dialog on `code`, which contains one folder, and returns the result of the steps. */
async function chooseFrom(...steps: string[]) {
  const start = newTestFolder();
  mkdirSync(join(start, 'code', 'kelvo'), { recursive: true });
  const options = { defaultPath: join(start, 'code') };
  const { filePaths } = await dialogsWith(...steps).showOpenDialog(undefined, options);
  // Relative paths make the result independent of where the test folder is: `code/kelvo` for the
  // inner folder, and an empty list if the user cancels.
  return filePaths.map((path) => relative(start, path));
}

/** Waits until the page lists these folders. */
const listed = (names: string) => `
  const [input, list] = document.querySelectorAll('input, select');
  const [cancel, choose] = document.querySelectorAll('button');
  while (Array.from(list, (item) => item.text).join() !== '${names}') {
    await new Promise((resolve) => setTimeout(resolve, 5));
  }`;
/** Sends a key to the control as if it had the focus. */
const pressOn = (control: string, key: string) =>
  `${control}.dispatchEvent(new KeyboardEvent('keydown', { key: '${key}', bubbles: true }));`;

// `show` fills the list and sets its handlers in one go, so a step that has seen the expected
// names can act at once. "kelvo" is empty, so after it is opened, just ".." is listed. In the
// typed case the list stays the same, so the second step waits for the field to become invalid,
// then cuts "kelvoo" to "kelvo", which is resolved against `code`. A key event made by a script
// doesn't press a button, so the Enter case also clicks Cancel itself.
test.each([
  ['the folder on which the dialog opens', [`${listed('..,kelvo')} choose.click()`], ['code']],
  [
    'a folder in the list, by a click',
    [`${listed('..,kelvo')} list[1].click()`, `${listed('..')} choose.click()`],
    ['code/kelvo'],
  ],
  [
    'a folder in the list, by keyboard',
    [
      `${listed('..,kelvo')} list.selectedIndex = 1; ${pressOn('list', 'Enter')}`,
      `${listed('..')} ${pressOn('input', 'Enter')}`,
    ],
    ['code/kelvo'],
  ],
  [
    'a typed path, once its error is corrected',
    [
      `${listed('..,kelvo')} input.value = 'kelvoo'; choose.click()`,
      `while (input.checkValidity()) await new Promise((resolve) => setTimeout(resolve, 5));
      input.value = input.value.slice(0, -1); choose.click()`,
    ],
    ['code/kelvo'],
  ],
  [
    'none, by Enter on Cancel',
    [`${listed('..,kelvo')} ${pressOn('cancel', 'Enter')} cancel.click()`],
    [],
  ],
  ['none, by Escape', [`${listed('..,kelvo')} ${pressOn('input', 'Escape')}`], []],
])('a folder is chosen: %s', async (_which, steps, chosen) => {
  expect(await chooseFrom(...steps)).toEqual(chosen);
});

test('a typed ~ is the home folder', async () => {
  // Taken literally, "~" would be a folder inside the empty one that is shown.
  const dialogs = dialogsWith(`${listed('..')} input.value = '~'; choose.click()`);
  const { filePaths } = await dialogs.showOpenDialog(undefined, { defaultPath: newTestFolder() });
  expect(filePaths).toEqual([homedir()]);
});

test('the path has the focus, every dialog declares its language, and Escape finds no navigation to stop', async () => {
  const seen: unknown[] = [];
  const onNavigation = vi.fn();
  const dialogs = createDialogs((options) => {
    const window = desk.shell.createWindow(options);
    // Attached before the dialog loads its page, so a navigation reported during that load would
    // count too.
    window.webContents.on('did-start-navigation', onNavigation);
    // The body is the active element until the field gets the focus, so the script waits for that.
    // The facts are stored before the window closes, and closing is what lets `showOpenDialog`
    // return.
    window.once('ready-to-show', () => {
      void window.webContents
        .executeJavaScript(
          `(async () => {
            while (document.activeElement === document.body) {
              await new Promise((resolve) => setTimeout(resolve, 5));
            }
            return [document.documentElement.lang, document.activeElement.ariaLabel];
          })()`,
        )
        .then((facts) => seen.push(facts))
        .finally(() => window.close());
    });
    return window;
  });
  await dialogs.showOpenDialog(undefined, {});
  expect(seen).toEqual([['en', 'Folder']]);
  expect(onNavigation).not.toHaveBeenCalled();
});

test('a dialog comes to the front together with the window that it belongs to', async () => {
  const parent = await desk.open('/');
  const dialog = desk.shell.createWindow({ parent: parent as BrowserWindow, modal: true });
  await dialog.loadURL('data:text/html,<title>Question</title>');
  // Watched from here on, so that calls made while the dialog was opening don't count.
  const focus = vi.spyOn(dialog, 'focus');
  // Without a display, each page believes that it has the focus.
  await parent.webContents.executeJavaScript(`void dispatchEvent(new Event('focus'))`);
  await vi.waitFor(() => expect(focus).toHaveBeenCalledTimes(1));
  parent.close();
});
