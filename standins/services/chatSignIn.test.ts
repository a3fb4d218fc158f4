import { existsSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { openTestShell, type TestShell } from '../../src/shell/chromium/testShell.ts';
import type { ShellWindow } from '../../src/shell/types.ts';
import { captureSlackSession, clearSlackCaptureSession } from '../../src/window/slackSignIn.ts';
import { type ChatSignIn, startChatSignIn } from './chatSignIn.ts';

let chat: ChatSignIn;
let desk: TestShell;
/**
 * Nothing keeps the controller, so this signal is never aborted.
 */
const NEVER = new AbortController().signal;

// The server has to start first, because the browser's switches contain its port.
beforeAll(async () => {
  chat = await startChatSignIn({ token: 'the-token', cookie: 'the%2Fcookie' });
  desk = await openTestShell(() => [...chat.switches]);
});
afterAll(async () => {
  await desk.close();
  await chat.close();
});

test('a sign-in in the window returns the session, and leaves nothing behind', async () => {
  // The cookie keeps its percent encoding. The page also lists another workspace first, so this
  // shows that the last active one is chosen.
  expect(await captureSlackSession(desk.shell, undefined, NEVER)).toEqual({
    xoxc: 'the-token',
    xoxd: 'the%2Fcookie',
    teamId: 'T0SAMPLE',
    teamUrl: 'https://kelvo-sample.slack.com/',
  });
  expect([...chat.userAgents]).toEqual([
    expect.stringMatching(/^Mozilla\/5\.0 \(Macintosh; .* Chrome\/139\.0\.0\.0 Safari\/537\.36$/),
  ]);
  // Sorted, because the page reports the three permissions in no fixed order.
  expect(chat.permissions.toSorted()).toEqual([
    'camera-denied',
    'geolocation-denied',
    'notifications-denied',
  ]);
  const profile = join(
    desk.folder,
    'partitions',
    encodeURIComponent('persist:kelvo-slack-connect'),
  );
  // Without this check, a wrong path would make the next one pass as well.
  expect(existsSync(profile)).toBe(true);
  await clearSlackCaptureSession(desk.shell);
  expect(existsSync(profile)).toBe(false);
});

test('it closes when it is cancelled', async () => {
  // The spy still opens the window, and it is the test's only way to get hold of it.
  const createWindow = vi.spyOn(desk.shell, 'createWindow');
  const cancelling = new AbortController();
  const attempt = captureSlackSession(desk.shell, undefined, cancelling.signal);
  cancelling.abort();
  await expect(attempt).rejects.toThrow('Slack connection cancelled');
  const [opened] = createWindow.mock.results;
  expect((opened!.value as ShellWindow).isDestroyed()).toBe(true);
});

test('it closes with the main window, and a page that can’t be loaded says why', async () => {
  const { shell } = desk;
  const mainWindow = await desk.open('/');
  const attempt = captureSlackSession(shell, mainWindow, NEVER);
  setTimeout(() => mainWindow.close(), 200);
  await expect(attempt).rejects.toThrow('Slack connection cancelled');
  await clearSlackCaptureSession(shell);
  await chat.close();
  await expect(captureSlackSession(shell, undefined, NEVER)).rejects.toThrow(
    // Refused, or no network at all.
    /^Could not load Slack sign-in page \(-10[26]\)$/,
  );
});
