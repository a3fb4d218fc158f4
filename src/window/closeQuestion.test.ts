import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import type { Page } from '../shell/chromium/page.ts';
import { openTestShell, scriptsIn, type TestShell } from '../shell/chromium/testShell.ts';
import type { ShellWindow } from '../shell/types.ts';
import { createCloseQuestion } from './closeQuestion.ts';

let desk: TestShell;
let window: ShellWindow;
const ask = vi.fn<TestShell['shell']['dialog']['showMessageBox']>();
let setRecording: (isRecording: boolean) => void;
const { inPage } = scriptsIn(() => window);

beforeAll(async () => {
  desk = await openTestShell();
  const { app } = desk.shell;
  setRecording = createCloseQuestion({ app, dialog: { showMessageBox: ask } }, () => window);
});
afterAll(() => desk.close());

/** Opens the window and starts recording in it, like a user who has clicked there. */
async function record(): Promise<void> {
  window = await desk.open('/meeting');
  setRecording(true);
  await inPage('1');
}

/** Closes it like its close button does, which asks the page first. */
async function closeByHand(): Promise<void> {
  const browser = await (window.webContents as Page).ready;
  browser.post('Page.close');
}

test('closing the window during a meeting asks first, and closes it after the answer', async () => {
  await record();
  ask.mockResolvedValue({ response: 1 });
  await closeByHand();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(1));
  expect(await inPage('location.pathname')).toBe('/meeting');

  ask.mockResolvedValue({ response: 0 });
  await closeByHand();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  expect(ask).toHaveBeenCalledTimes(2);
});

test('nothing is asked after the meeting, if the page navigates, or when the program quits', async () => {
  ask.mockClear();
  await record();
  await inPage(`location.href = '/next'`);
  await vi.waitFor(async () => expect(await inPage('location.pathname')).toBe('/next'));

  setRecording(false);
  await closeByHand();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));

  // The end of all tests quits while this one is recording.
  await record();
  expect(ask).not.toHaveBeenCalled();
});
