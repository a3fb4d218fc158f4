/*
 * Clicks links in a real page and in a frame of another site, and checks that the window open
 * handler is asked first. The setup opens one page for all tests, and its handler records each
 * address in `asked` and allows just the app's `/child`. Windows that do open are collected in
 * `children`.
 */
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import type { ShellWindow } from '../types.ts';
import { openTestShell, scriptsIn, type TestShell } from './testShell.ts';

let desk: TestShell;
let window: ShellWindow;
const { inPage } = scriptsIn(() => window);
const asked: string[] = [];
/**
 * Not emptied between tests: the earlier ones expect it to be empty, and the last one takes its
 * first entry, so that one has to stay last.
 */
const children: ShellWindow[] = [];

beforeAll(async () => {
  desk = await openTestShell();
  // Two links to the other site and one to the app, each 100 pixels high, followed by a frame with the
  // same links.
  const links = `<style>body { margin: 0 } a, iframe { display: block; height: 100px; border: 0 } iframe { height: 300px }</style>
    <a href="${desk.otherSite}/outside" target="_blank">New</a>
    <a href="${desk.otherSite}/outside">Here</a><a href="${desk.site}/child">Home</a>`;
  desk.pages.set(
    '/frame',
    `${links}<script>onmousemove = () => parent.postMessage('', '*')</script>`,
  );
  // The page's links start at 0, 100 and 200 pixels and the frame at 300, so a click at 350 hits
  // the frame's first link and one at 450 its second.
  desk.pages.set(
    '/links',
    `${links}<iframe src="${desk.otherSite}/frame"></iframe>
    <script>var isFrameReached = false; onmessage = () => (isFrameReached = true)</script>`,
  );
  window = await desk.open('/links');
  window.webContents.setWindowOpenHandler(({ url }) => {
    asked.push(url);
    return { action: url === `${desk.site}/child` ? 'allow' : 'deny' };
  });
  window.webContents.on('did-create-window', (child) => children.push(child));
  // A frame of another site loads before it gets clicks.
  await vi.waitFor(async () => {
    await desk.point(window, { x: 20, y: 350 });
    expect(await inPage('isFrameReached')).toBe(true);
  });
});
afterAll(() => desk.close());
beforeEach(() => {
  // Drops what the setup or an earlier test has requested, so that a test sees its own requests.
  desk.takeRequests();
  asked.length = 0;
});

test.each([
  ['new window', 'the page', 50, 'left'],
  ['middle click', 'the page', 150, 'middle'],
  ['new window', "another site's frame", 350, 'left'],
  ['middle click', "another site's frame", 450, 'middle'],
] as const)(
  'for a link elsewhere with a %s in %s, the program decides before anything opens',
  async (_how, _where, y, button) => {
    await desk.press(window, { x: 20, y }, button);
    await vi.waitFor(() => expect(asked).toEqual([`${desk.otherSite}/outside`]));
    // The page still has to run scripts after the refusal.
    expect(await inPage('1 + 1')).toBe(2);
    expect(children).toEqual([]);
    // The other site must not even be contacted for a window that was refused.
    expect(desk.takeRequests()).toEqual([]);
  },
);

test('a page can’t open a window with content that it has made up', async () => {
  const made = `URL.createObjectURL(new Blob(['<h1>x'], { type: 'text/html' }))`;
  // Turned into strings, because a window object couldn't be returned from the page as a plain
  // value.
  expect(await inPage(`[open(), open('about:blank'), open(${made})].map(String)`)).toEqual([
    'null',
    'null',
    'null',
  ]);
  await vi.waitFor(() => expect(asked).toHaveLength(3));
  expect(asked[2]).toMatch(/^blob:/);
  expect(children).toEqual([]);
});

test('a middle click on a link to the app opens it like any other, with the bridge', async () => {
  await desk.press(window, { x: 20, y: 250 }, 'middle');
  // Repeated, because the child is added by an event and its page then needs time to load.
  await vi.waitFor(async () => expect(await inPage('bridgeAtStart', children[0])).toBe('object'));
  expect(children[0]?.webContents.getURL()).toBe(`${desk.site}/child`);
  children[0]?.close();
});
