/*
 * Drives the shell with a real browser against a small test site and checks what its windows
 * allow, store, show and report. The tests share one desk and one main window, which are opened
 * before the first test and closed after the last. Most behavior is provoked by a script inside a
 * page and then observed from outside, through window events, the site's list of requests or the
 * profile folders on disk. Browser events arrive at their own pace, so the tests wait for an
 * expected state. Windows that a test opens have to be gone at its end, because later tests count
 * windows and folders.
 */
import { mkdirSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';

import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import type { ShellWindow } from '../types.ts';
import { openTestShell, scriptsIn, type TestShell } from './testShell.ts';

let desk: TestShell;
let window: ShellWindow;
/**
 * Scripts run in the main window unless a call names another one. The window is passed as a
 * function because it is assigned only in beforeAll, after this line has run.
 */
const { inPage, outcome } = scriptsIn(() => window);

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // A browser of its own, because some tests end it or look into its profile.
  desk = await openTestShell(() => []);
  window = await desk.open('/');
});

afterAll(async () => {
  await desk.close();
  vi.restoreAllMocks();
});

/**
 * Records everything that the page's guards are asked, as "event address". `stop` cancels what it
 * names.
 */
function watchNavigation(shown: ShellWindow, stop: string): string[] {
  const seen: string[] = [];
  // Both events write to one list, so it also shows their order. A redirected navigation appears
  // twice, first with its own address and then with its target.
  for (const event of ['will-navigate', 'will-redirect'] as const) {
    shown.webContents.on(event, (navigation) => {
      // Addresses on the test site shrink to their path, such as /leaving, while those elsewhere
      // stay complete.
      seen.push(`${event} ${navigation.url.replace(desk.site, '')}`);
      if (navigation.url.includes(stop)) navigation.preventDefault();
    });
  }
  return seen;
}

test('stops a navigation and a redirect before anything is sent', async () => {
  const shown = await desk.open('/');
  const seen = watchNavigation(shown, 'elsewhere');
  // Drops the requests from opening the window, so that the comparison at the end sees only what
  // this test caused.
  desk.takeRequests();
  // A prefetched page would be shown without a request.
  await inPage(
    `{ const rules = document.createElement('script'); rules.type = 'speculationrules';
      rules.textContent = '{"prefetch":[{"urls":["${desk.otherSite}/elsewhere/ahead"]}]}';
      document.head.append(rules); }`,
    shown,
  );
  await inPage(`location.href = '${desk.otherSite}/elsewhere'; 0`, shown);
  // Each step waits for its events before the next one starts. Otherwise the exact order that is
  // compared below wouldn't be certain.
  await vi.waitFor(() => expect(seen).toHaveLength(1));
  await inPage(`location.href = '/leaving'; 0`, shown);
  // The address /leaving passes, because it doesn't contain the stop word, and the site's answer
  // redirects to one that does. That adds two entries to the first one.
  await vi.waitFor(() => expect(seen).toHaveLength(3));
  const made = String(await inPage(`URL.createObjectURL(new Blob(['<h1>x']))`, shown));
  const links = ['mailto:a@b.example', 'file:///etc/hosts', 'data:text/html,x', 'odd:thing'];
  // Six more addresses follow, none of which leads to an ordinary web page, and each must be
  // reported once: 3 + 6 = 9.
  for (const link of [...links, 'about:blank', made]) {
    await inPage(
      `{ const a = document.createElement('a'); a.href = '${link}'; a.click(); }`,
      shown,
    );
  }
  await vi.waitFor(() => expect(seen).toHaveLength(9));
  expect(seen).toEqual([
    `will-navigate ${desk.otherSite}/elsewhere`,
    'will-navigate /leaving',
    `will-redirect ${desk.otherSite}/elsewhere`,
    'will-navigate mailto:a@b.example',
    'will-navigate file:///etc/hosts',
    'will-navigate data:text/html,x',
    'will-navigate odd:thing',
    'will-navigate about:blank',
    `will-navigate ${made.replace(desk.site, '')}`,
  ]);
  // This is the address that the rules above asked the browser to prefetch. Going there must still
  // reach the guard.
  await inPage(`location.href = '${desk.otherSite}/elsewhere/ahead'; 0`, shown);
  await vi.waitFor(() =>
    expect(seen.at(-1)).toBe(`will-navigate ${desk.otherSite}/elsewhere/ahead`),
  );
  // A redirect is known only from an answer, so /leaving itself had to be requested. No request
  // for a stopped address may appear beside it.
  expect(desk.takeRequests()).toEqual(['/leaving']);
  expect(shown.webContents.getURL()).toBe(`${desk.site}/`);

  // After all the canceled navigations, the same window must still follow one that nobody stops.
  await inPage(`location.href = '/next'; 0`, shown);
  await vi.waitFor(() => expect(shown.webContents.getURL()).toBe(`${desk.site}/next`));
  shown.close();
  await vi.waitFor(() => expect(shown.isDestroyed()).toBe(true));
});

test('a page without a bridge or scripts reports its links and goes nowhere', async () => {
  const shown = desk.shell.createWindow({ webPreferences: { javascript: false } });
  const seen = watchNavigation(shown, '');
  const link =
    '<a href="kelvo-update://restart" id="link">Restart</a><script>document.title = 1</script>';
  await shown.loadURL(`data:text/html,${encodeURIComponent(link)}`);
  // The title stays empty because the page's own script didn't run. Scripts that the test sends in
  // work nevertheless, which is how the link is clicked below.
  expect(await inPage('document.title', shown)).toBe('');
  await inPage('link.click(); 0', shown);
  await vi.waitFor(() => expect(seen).toEqual(['will-navigate kelvo-update://restart']));
  shown.close();
});

test('what a window in a partition stores is separate, and disappears when it should', async () => {
  const partitions = () => readdirSync(join(desk.folder, 'partitions'));
  // The other windows load the same site, so only a separate profile can keep this mark from them.
  await inPage(`localStorage.mark = 'main'`);
  const [signIn, brief] = await Promise.all(
    ['persist:sign-in', 'brief'].map(async (partition) => {
      const shown = desk.shell.createWindow({ webPreferences: { partition } });
      await shown.loadURL(`${desk.site}/`);
      expect(await inPage('typeof localStorage.mark', shown)).toBe('undefined');
      return shown;
    }),
  );
  expect(partitions()).toHaveLength(2);
  // This was the last window of its partition, so the session stops its browser. Without the
  // persist: prefix, the profile is deleted once that browser has ended.
  brief!.close();
  // Folder names are encoded partition names, so the colon appears as %3A.
  await vi.waitFor(() => expect(partitions()).toEqual(['persist%3Asign-in']));
  // Clearing stops the browser before it deletes the profile, so the window that is still open
  // closes as well.
  await desk.shell.sessionOf('persist:sign-in').clearStorageData();
  expect(signIn!.isDestroyed()).toBe(true);
  expect(partitions()).toEqual([]);
});

test('a window whose profile can’t be written says why, and opens as soon as it can', async () => {
  const partition = 'persist:blocked';
  const profile = join(desk.folder, 'partitions', encodeURIComponent(partition));
  mkdirSync(dirname(profile), { recursive: true });
  // A plain file stands where the profile folder belongs, so nothing can be written below it and
  // the start fails with ENOTDIR. The persist: prefix matters here: a session that isn't kept
  // deletes its profile path before it starts, and the obstacle with it.
  writeFileSync(profile, 'in the way');
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const open = () => desk.shell.createWindow({ webPreferences: { partition } });
  const blocked = open();
  // Listens before the load is awaited, because the window may already be closed when the load
  // rejects.
  const reason = new Promise((resolve) => blocked.on('closed', resolve));
  await expect(blocked.loadURL(`${desk.site}/`)).rejects.toThrow('ENOTDIR');
  expect(String(await reason)).toContain('ENOTDIR');
  expect(logged).toHaveBeenCalledOnce();
  logged.mockRestore();

  // The session object is still the same one. It forgot its browser when the start failed, so the
  // next window makes it try again.
  rmSync(profile);
  await open().loadURL(`${desk.site}/`);
  await desk.shell.sessionOf(partition).clearStorageData();
});

test('images of its own windows fit the requested size, and leave out protected ones', async () => {
  const { getAllDisplays, getSources } = desk.shell.screen;
  const secret = await desk.open('/');
  secret.setContentProtection(true);
  expect(getAllDisplays()[0]!.size.width).toBeGreaterThan(0);
  const sources = await getSources({
    types: ['screen', 'window'],
    thumbnailSize: { width: 150, height: 150 },
  });
  // Exactly one window is listed, the main one. The protected window is filtered out before any
  // image is made.
  expect(sources.map(({ id }) => id.split(':')[0])).toEqual(['screen', 'window']);
  const { width, height } = sources[0]!.thumbnail.getSize();
  // The image keeps its proportions within 150 by 150, so its longer side is exactly 150 and the
  // other may be shorter.
  expect(Math.max(width, height)).toBe(150);
  expect((await sharp(sources[0]!.thumbnail.toJPEG(92)).metadata()).width).toBe(width);
  secret.close();
});

test('an image that is requested while a window opens or closes shows the others', async () => {
  const windowIds = async () => {
    const thumbnailSize = { width: 150, height: 150 };
    const sources = await desk.shell.screen.getSources({ types: ['window'], thumbnailSize });
    return sources.map(({ id }) => id);
  };
  const before = await windowIds();
  let answer!: (page: string) => void;
  // The site answers this address only when the promise resolves, which holds the window in the
  // middle of opening for as long as the test needs.
  desk.pages.set('/slow', new Promise((resolve) => (answer = resolve)));
  const opened = desk.open('/slow');
  await vi.waitFor(() => expect(desk.takeRequests()).toContain('/slow'));
  // Not awaited yet, so the images are requested while the page still has no answer.
  const seen = windowIds();
  answer('<h1>Here');
  expect(await seen).toEqual(before);
  const shown = await opened;
  expect(await windowIds()).toHaveLength(before.length + 1);
  shown.close();
  // Nothing waits for the window to finish closing, so this request falls into that moment on
  // purpose.
  expect(await windowIds()).toEqual(before);
});

test('everything that a page logs or leaves uncaught is reported, with its position', async () => {
  desk.pages.set(
    '/faulty',
    `<script>
      console.warn('odd', 1);
      setTimeout(() => { throw new Error('lost'); });
      Promise.reject(new Error('unheard'));
    </script>`,
  );
  // Opens a harmless page first, so that the listener is in place before the faulty one runs.
  const shown = await desk.open('/');
  const logged: string[] = [];
  shown.webContents.on('console-message', ({ level, message, sourceId, lineNumber }) => {
    const file = sourceId.replace(desk.site, '');
    // Keeps only the first line of a message, because the text of an error goes on with its stack.
    logged.push(`${level} ${message.split('\n')[0]} (${file}:${lineNumber})`);
  });
  await shown.loadURL(`${desk.site}/faulty`);
  await vi.waitFor(() => expect(logged).toHaveLength(3));
  expect(logged.toSorted()).toEqual([
    'error Uncaught (in promise) Error: unheard (/faulty:4)',
    'error Uncaught Error: lost (/faulty:3)',
    'warning odd 1 (/faulty:2)',
  ]);
  shown.close();
});

test('going back ends at the first page, not at a blank one', async () => {
  const shown = await desk.open('/');
  await shown.loadURL(`${desk.site}/next`);
  // The two entries are the first page and /next. A blank page from the window's creation would
  // make it three.
  expect(await inPage('history.length', shown)).toBe(2);
  // Leaving the page would end a command that is still running there.
  await inPage('void setTimeout(() => history.back())', shown);
  await vi.waitFor(() => expect(shown.webContents.getURL()).toBe(`${desk.site}/`));
  shown.close();
});

test('a page that crashes says so, and can be loaded again', async () => {
  const shown = await desk.open('/');
  const gone = vi.fn();
  shown.webContents.on('render-process-gone', gone);
  // The load can fail along with the page, and that rejection isn't what is tested here.
  shown.loadURL('chrome://crash').catch(() => undefined);
  await vi.waitFor(() => expect(gone).toHaveBeenCalledOnce());
  await shown.loadURL(`${desk.site}/`);
  expect(await outcome('bridge.invoke("echo")', shown)).toBe('done');
  shown.close();
});

test("the program's own load passes no guard, and says why it fails", async () => {
  const shown = await desk.open('/');
  // Each address loaded below contains a slash, so a load that did pass a guard would be canceled
  // as well as recorded.
  const seen = watchNavigation(shown, '/');
  await shown.loadURL(`${desk.site}/next`);
  // Chromium's network errors have names that begin with ERR_, so the check holds whichever of
  // them occurs.
  await expect(shown.loadURL('http://127.0.0.1:9/')).rejects.toThrow('ERR_');
  await shown.loadURL('data:text/html,<h1>Offline</h1>');
  expect(seen).toEqual([]);
  expect(await inPage('document.body.textContent', shown)).toBe('Offline');
  shown.close();
});

test('a page can open only permitted windows, and they get the bridge', async () => {
  const asked: string[] = [];
  const children: ShellWindow[] = [];
  const seenByChildren: string[][] = [];
  window.webContents.setWindowOpenHandler(({ url }) => {
    asked.push(url);
    return { action: url.startsWith(desk.site) && !url.includes('denied') ? 'allow' : 'deny' };
  });
  window.webContents.on('did-create-window', (child) => {
    children.push(child);
    // The event is emitted while the child's first address is still being judged, so these guards
    // are in place before it may continue.
    seenByChildren.push(watchNavigation(child, 'elsewhere'));
  });
  desk.takeRequests();

  // The closing 0 is the script's result. Without it, the result would be the window that open
  // returns.
  await inPage(`open('/child'); 0`);
  await vi.waitFor(() => expect(children[0]?.webContents.getURL()).toBe(`${desk.site}/child`));
  expect(await inPage('bridgeAtStart', children[0])).toBe('object');
  // A child is made with the web preferences of its opener, so the opener's additional arguments
  // reach its bridge too.
  expect(await inPage('bridge.argv.includes("--test-argument")', children[0])).toBe(true);

  // The browser itself would open these two. It must neither ask for them nor freeze the page.
  await inPage(`open('/denied'); 0`);
  await inPage(`open('${desk.otherSite}/outside'); 0`);
  await inPage(`{ const a = document.createElement('a'); a.target = '_blank';
    a.href = 'mailto:a@b.example'; document.body.append(a); a.click(); }`);
  // The four are /child, /denied, /outside and the mail link. Only the first meets both of the
  // handler's conditions.
  await vi.waitFor(() => expect(asked).toHaveLength(4));
  expect(await inPage('1 + 1')).toBe(2);
  // Each window is judged separately, and one may overtake another.
  expect(new Set(asked.slice(1))).toEqual(
    new Set([`${desk.site}/denied`, `${desk.otherSite}/outside`, 'mailto:a@b.example']),
  );
  expect(children).toHaveLength(1);

  // What a page may open doesn't let it through to somewhere else.
  await inPage(`open('/child').location = '${desk.otherSite}/elsewhere'; 0`);
  // The window may or may not have started on its first address. Either way, somebody is asked.
  const judged = () => [...asked, ...seenByChildren.flat()].join();
  await vi.waitFor(() => expect(judged()).toContain(`${desk.otherSite}/elsewhere`));
  await inPage(`location = '${desk.otherSite}/elsewhere'; 0`, children[0]);
  await vi.waitFor(() =>
    expect(seenByChildren[0]).toContain(`will-navigate ${desk.otherSite}/elsewhere`),
  );
  expect(desk.takeRequests()).not.toContain('/elsewhere');
  children.forEach((child) => child.close());
});
