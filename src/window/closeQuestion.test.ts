/*
 * Tests the questions asked before a window closes or the program quits, using windows of the test
 * shell and a mocked message box. Answer 0 lets the end go ahead and 1 prevents it. One close
 * question is created for the whole run, so the tests share its recording state, the current
 * window and the mock. Those that need a meeting call record first, which replaces the window.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import type { App } from '../shell/chromium/app.ts';
import type { Page } from '../shell/chromium/page.ts';
import { openTestShell, scriptsIn, type TestShell } from '../shell/chromium/testShell.ts';
import type { ShellWindow } from '../shell/types.ts';
import { createCloseQuestion, createQuitQuestion } from './closeQuestion.ts';

let desk: TestShell;
let window: ShellWindow;
/**
 * Plays the part of the app that ends a recording. The recording is switched off before the window
 * closes, so this second close asks nothing.
 */
const ended = vi.fn(() => {
  setRecording(false);
  window.close();
});
const ask = vi.fn<TestShell['shell']['dialog']['showMessageBox']>();
let setRecording: (isRecording: boolean) => void;
/**
 * Takes a function because record assigns a new window each time.
 */
const { inPage } = scriptsIn(() => window);

beforeAll(async () => {
  desk = await openTestShell();
  desk.shell.ipcMain.handle('end-recording', ended);
  setRecording = createCloseQuestion(
    { ...desk.shell, dialog: { showMessageBox: ask } },
    () => window,
  );
});
// Drops call counts and leftover answers, so each test counts its questions from zero.
beforeEach(() => void ask.mockReset());
afterAll(() => desk.close());

/** Opens the window and starts recording on its second page, like a user who has clicked there. */
async function record(): Promise<void> {
  window = await desk.open('/');
  await window.loadURL(`${desk.site}/meeting`);
  setRecording(true);
  await inPage('1');
}

/** Closes it like its close button does, which asks the page first. */
async function closeByHand(): Promise<void> {
  const browser = await (window.webContents as Page).ready;
  browser.post('Page.close');
}

/** Ends the recording when the window is about to close, like the app's page. */
const endsRecording = () =>
  inPage(`bridge.on('window-closing', () => bridge.invoke('end-recording'))`);

test('closing the window during a meeting asks first, and closes it after the answer', async () => {
  await record();
  await endsRecording();
  ask.mockResolvedValue({ response: 1 });
  await closeByHand();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(1));
  // The app's own button asks too.
  window.close();
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(2));
  // The page is still there after two refusals.
  expect(await inPage('location.pathname')).toBe('/meeting');

  ask.mockResolvedValue({ response: 0 });
  await closeByHand();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  expect(ask).toHaveBeenCalledTimes(3);
  // The page was told to end the recording once, after the answer 0. The two refusals didn't reach
  // it.
  expect(ended).toHaveBeenCalledTimes(1);
});

test('quitting during a meeting asks first, and happens after the answer', async () => {
  const app = desk.shell.app as App;
  // Replaced so that the shell keeps running for the later tests. The calls show whether the
  // program would have quit.
  const quit = vi.spyOn(app, 'quit').mockReturnValue();
  const preventDefault = vi.fn();
  await record();
  await endsRecording();
  ask.mockResolvedValueOnce({ response: 1 });
  app.emit('before-quit', { preventDefault });
  await vi.waitFor(() => expect(ask).toHaveBeenCalledTimes(1));
  // Now the user only closes the window. Others may stay open.
  ask.mockResolvedValueOnce({ response: 0 });
  // The refused quit must not be remembered: agreeing to close the window now closes it without
  // quitting.
  window.close();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  expect(quit).not.toHaveBeenCalled();

  await record();
  await endsRecording();
  ask.mockResolvedValueOnce({ response: 0 });
  // This time the question comes from quitting, so the answer 0 has to close the window and then
  // quit again.
  app.emit('before-quit', { preventDefault });
  await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(1));
  expect(window.isDestroyed()).toBe(true);
  expect(preventDefault).toHaveBeenCalledTimes(2);

  // If the page was hanging, its window is gone before the capture ends.
  await record();
  // Recording is still switched on here, but with its window gone there is nothing to ask about.
  // The next quit isn't prevented, and the count stays at two.
  window.destroy();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));
  app.emit('before-quit', { preventDefault });
  expect(preventDefault).toHaveBeenCalledTimes(2);
  quit.mockRestore();
});

test('during a meeting, the page can be neither reloaded nor left', async () => {
  await record();
  const browser = await (window.webContents as Page).ready;
  // The new history entry belongs to the same document. The mark on its window object would be
  // lost with a new document, so it shows whether the page was replaced.
  await inPage(`history.pushState(null, '', '#chat'); window.isSame = true`);
  const { entries } = await browser.send('Page.getNavigationHistory');
  const leave = [
    () => browser.post('Page.navigateToHistoryEntry', { entryId: entries[0]!.id }),
    () => browser.post('Page.reload'),
    () => void inPage(`location.reload()`),
    () => void inPage(`location.href = '/next'`),
    () => browser.post('Page.navigate', { url: `${desk.site}/typed` }),
  ];
  for (const attempt of leave) {
    attempt();
    // Waits 300 ms inside the page, which gives the attempt time to take effect before the mark is
    // read.
    expect(await inPage(`new Promise((done) => setTimeout(() => done(isSame), 300))`)).toBe(true);
  }
  // Going back within the page stays possible.
  await inPage(`history.back()`);
  await vi.waitFor(async () => expect(await inPage('location.hash')).toBe(''));

  setRecording(false);
  await inPage(`location.reload()`);
  // The same reload now goes through, and the new document has no mark.
  await vi.waitFor(async () => expect(await inPage('typeof isSame')).toBe('undefined'));
  expect(ask).not.toHaveBeenCalled();
  window.destroy();
});

test('a window whose page hangs during a meeting can still be closed', async () => {
  // Only these two are faked, so the exchange with the page continues in real time.
  vi.useFakeTimers({ toFake: ['setInterval', 'setTimeout'] });
  try {
    await record();
    ask.mockResolvedValue({ response: 0 });
    // An answer takes real time, which the next script waits for.
    for (let turn = 0; turn < 3; turn += 1) {
      // Three turns make 45 seconds, more than the 30 after which the hanging page below leads to
      // a question. A page that answers in between must not cause one.
      await vi.advanceTimersByTimeAsync(15_000);
      await inPage('1');
    }
    expect(ask).not.toHaveBeenCalled();
    // The loop doesn't end, so its result can't be awaited, and the failure that follows is
    // ignored.
    void inPage(`for (;;);`).catch(() => undefined);
    // Without a display, nobody can be asked, and nobody wanted to close it.
    ask.mockRejectedValueOnce(new Error('Nobody can see the dialog'));
    await vi.advanceTimersByTimeAsync(30_000);
    expect(ask).toHaveBeenCalledTimes(1);
    expect(window.isDestroyed()).toBe(false);
    // The failed question is asked again within the next 30 seconds. The single rejection is used
    // up, so the standing answer 0 applies and the window is removed.
    await vi.advanceTimersByTimeAsync(30_000);
    expect(ask.mock.calls[0]?.[1].message).toContain('isn’t responding');
    expect(window.isDestroyed()).toBe(true);
  } finally {
    vi.useRealTimers();
  }
});

test('the program asks before it ends while the coding agent is at work', async () => {
  const app = desk.shell.app as App;
  const quit = vi.spyOn(app, 'quit').mockReturnValue();
  const open = vi.fn();
  const isWorking = vi.fn(() => true);
  const shell = { app, dialog: { showMessageBox: ask } };
  const current = vi.fn<() => ShellWindow | undefined>();
  const onLastClosed = createQuitQuestion(shell, { current, open }, isWorking);
  ask.mockResolvedValueOnce({ response: 1 });
  // No window is left, since current returns undefined, so refusing to quit has to open one.
  onLastClosed();
  await vi.waitFor(() => expect(open).toHaveBeenCalledTimes(1));
  expect(quit).not.toHaveBeenCalled();

  const preventDefault = vi.fn();
  const show = vi.fn();
  current.mockReturnValue({ show } as Partial<ShellWindow> as ShellWindow);
  ask.mockResolvedValueOnce({ response: 0 });
  app.emit('before-quit', { preventDefault });
  await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(1));
  // The question would be as invisible as a minimised window.
  expect(show).toHaveBeenCalledTimes(1);
  // The quit that follows the agreement raises this event again. It must pass without another
  // question, or the program could not end.
  app.emit('before-quit', { preventDefault });
  expect(preventDefault).toHaveBeenCalledTimes(1);

  isWorking.mockReturnValue(false);
  // With no work in progress, the last closed window leads straight to quitting, and the number of
  // questions stays at two.
  onLastClosed();
  await vi.waitFor(() => expect(quit).toHaveBeenCalledTimes(2));
  expect(ask).toHaveBeenCalledTimes(2);
  quit.mockRestore();
});

test('nothing is asked after the meeting, or when a signal ends the program', async () => {
  await record();
  setRecording(false);
  await closeByHand();
  await vi.waitFor(() => expect(window.isDestroyed()).toBe(true));

  // The end of all tests quits while this one is recording.
  await record();
  expect(ask).not.toHaveBeenCalled();
});
