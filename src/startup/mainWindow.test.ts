/*
 * Drives the main window in a real browser against a test site and checks which page finally
 * shows, what is opened outside and which loads count as failed. One shell serves the whole run.
 * `openOn` puts a page under /dashboard, opens a window on it and hands back a list that fills as
 * addresses go outside. Loads end asynchronously, so the tests poll the page's text instead of
 * reading it once. Each test closes its own window.
 */
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { buildPageScript } from '../../scripts/bundles/program.ts';
import type { Page } from '../shell/chromium/page.ts';
import { openTestShell, scriptsIn, type TestShell } from '../shell/chromium/testShell.ts';
import type { ShellWindow } from '../shell/types.ts';
import { resolveAppRuntime } from '../trust/appRuntime.ts';
import { createMainWindow } from '../window/mainWindow.ts';

let desk: TestShell;
/** Loads that the program considers failed. */
const failures: unknown[] = [];
// Emptied in place, because the spy set up in `beforeAll` keeps pushing into this same array.
beforeEach(() => void (failures.length = 0));
beforeAll(async () => {
  desk = await openTestShell();
  await buildPageScript(desk.folder);
  vi.spyOn(console, 'error').mockImplementation((text) => {
    // Other errors are swallowed here, so a test that expects no failures says nothing about them.
    if (String(text).startsWith('Failed to load')) failures.push(text);
  });
  vi.spyOn(console, 'log').mockReturnValue();
});
afterAll(async () => {
  await desk.close();
  vi.restoreAllMocks();
});

const { inPage } = scriptsIn(() => {
  throw new Error('Name the window');
});

/** Opens the main window with an entry page of that content, and returns what was opened outside. */
function openOn(entryPage: string | Promise<string>, address = desk.site) {
  // Drops the requests recorded so far. Otherwise a wait for /dashboard could be met by an earlier
  // test's request.
  desk.takeRequests();
  desk.pages.set('/dashboard', entryPage);
  const outside: string[] = [];
  const mainWindow = createMainWindow({
    shell: { ...desk.shell, openExternal: async (url) => void outside.push(url) },
    runtime: resolveAppRuntime({ KELVO_WEB_URL: address }, 'dev'),
    pageScriptPath: join(desk.folder, 'pageScript.js'),
    onPageGone: () => undefined,
    presentDisclosure: () => undefined,
  });
  mainWindow.open();
  // The cast relies on `open()` having run just before; without it there may be no current window.
  return { window: mainWindow.current() as ShellWindow, outside, isUp: mainWindow.isUp };
}

const text = (window: ShellWindow) => inPage('document.body.innerText', window);

test('an entry page that redirects by script is followed', async () => {
  desk.pages.set('/sign-in', '<h1>Sign in</h1>');
  const { window } = openOn(`<h1>Wait</h1><script>location.href = '/sign-in'</script>`);
  await vi.waitFor(async () => expect(await text(window)).toBe('Sign in'));
  // The script's navigation cuts off the load of /dashboard, and that must not count as a failure.
  expect(failures).toEqual([]);
  window.close();
});

test('an entry page that requests an outside address stays, and the address opens outside', async () => {
  const address = `${desk.otherSite}/outside`;
  const { window, outside } = openOn(
    `<h1>First</h1><script>location.href = '${address}'</script><h1>Last</h1>`,
  );
  await vi.waitFor(() => expect(outside).toEqual([address]));
  // "Last" stands after the script, so finding it shows that the refused navigation didn't stop
  // the rest of the page from arriving.
  await vi.waitFor(async () => expect(await text(window)).toMatch(/First\s+Last/));
  expect(failures).toEqual([]);
  window.close();
});

test('an entry page that the server redirects outside opens there, and can be tried again', async () => {
  const address = `${desk.otherSite}/outside`;
  // The entry is an address here instead of markup, and the test site answers /dashboard with a
  // redirect to it.
  const { window, outside } = openOn(address);
  await vi.waitFor(async () => expect(await text(window)).toContain('Retry'));
  expect(outside).toEqual([address]);
  desk.pages.set('/dashboard', '<h1>Signed in</h1>');
  await inPage(`document.querySelector('[role=button]').click()`, window);
  await vi.waitFor(async () => expect(await text(window)).toBe('Signed in'));
  window.close();
});

// The first parses as a URL, but with `localhost:` as its scheme; the second has an unclosed
// bracket and doesn't parse at all.
test.each(['localhost:4002', 'http://[localhost'])(
  'reports an address that no browser accepts: %s',
  async (address) => {
    const { window } = openOn('', address);
    await vi.waitFor(async () => expect(await text(window)).toContain(`running at ${address}`));
    expect(failures).toHaveLength(1);
    window.close();
  },
);

test('the window is up even if an image never arrives', async () => {
  let answer = (_page: string): void => undefined;
  // The request for the picture hangs until `answer` is called, and the page's load event waits
  // with it. If `isUp` depended on that event, the test would time out.
  desk.pages.set('/picture', new Promise((resolve) => (answer = resolve)));
  const { window, isUp } = openOn('<h1>Here</h1><img src="/picture">');
  await isUp;
  expect(window.webContents.getURL()).toBe(`${desk.site}/dashboard`);
  answer('');
  window.close();
});

test('an entry page that is reloaded before it has arrived still arrives', async () => {
  let answer = (_page: string): void => undefined;
  const { window } = openOn(new Promise((resolve) => (answer = resolve)));
  // Taking the requests removes them, so the second call can succeed only through the request that
  // the reload causes.
  const isAskedFor = () => vi.waitFor(() => expect(desk.takeRequests()).toContain('/dashboard'));
  await isAskedFor();
  const browser = await (window.webContents as Page).ready;
  await browser.send('Page.reload');
  await isAskedFor();
  answer('<h1>Here</h1>');
  await vi.waitFor(async () => expect(await text(window)).toBe('Here'));
  expect(failures).toEqual([]);
  window.close();
});

test('a page that crashes is restored, and one that keeps crashing can be tried again', async () => {
  const { window } = openOn('<h1>Here</h1>');
  await vi.waitFor(async () => expect(await text(window)).toBe('Here'));
  // Marks the old document. Without this, the wait after the crash could succeed on the page that
  // was there before it.
  await inPage(`document.body.innerText = 'Old'`, window);
  const browser = await (window.webContents as Page).ready;
  browser.post('Page.crash');
  await vi.waitFor(async () => expect(await text(window)).toBe('Here'));
  browser.post('Page.crash');
  await vi.waitFor(async () => expect(await text(window)).toContain('Retry'));
  window.close();
});

test('what the page has opened closes with the main window, so that the program can end', async () => {
  const { window } = openOn('<h1>Here</h1>');
  // The listener must be in place before the page calls `open`, or the event would be missed.
  const opened = new Promise<ShellWindow>((resolve) =>
    window.webContents.on('did-create-window', resolve),
  );
  await vi.waitFor(async () => expect(await text(window)).toBe('Here'));
  await inPage(`void open('/phone')`, window);
  const child = await opened;
  await vi.waitFor(() => expect(child.webContents.getURL()).toBe(`${desk.site}/phone`));
  window.close();
  await vi.waitFor(() => expect(child.isDestroyed()).toBe(true));
});
