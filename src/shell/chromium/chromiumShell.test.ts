import { readdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { installPermissionPolicy } from '../../trust/permissionPolicy.ts';
import { guardMessageRouter } from '../../trust/senderGuard.ts';
import type { ShellWindow } from '../types.ts';
import { openTestShell, type TestShell } from './testShell.ts';

let desk: TestShell;
let window: ShellWindow;

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  desk = await openTestShell(({ folder }) => [
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-audio-capture=${writeStereoSound(folder)}`,
  ]);
  guardMessageRouter(desk.shell.ipcMain, () => ({ appOrigin: desk.site }));
  installPermissionPolicy(desk.shell.defaultSession(), () => desk.site);
  desk.shell.ipcMain.handle('echo', (_event, ...args: unknown[]) => args);
  window = await desk.open('/');
});

afterAll(async () => {
  await desk.close();
  vi.restoreAllMocks();
});

/** Runs in the page as if the user had clicked there. */
const inPage = (code: string, shown = window) => shown.webContents.executeJavaScript(code, true);
/** What a promise in the page comes to, as text. */
const outcome = (code: string, shown = window) =>
  inPage(`(${code}).then(() => 'done', (error) => error.message)`, shown);

/** Waits until the check passes, for as long as a busy machine may need. */
const soon = (check: () => void) => vi.waitFor(check, 10_000);

test('lends the bridge before the page starts, and nothing behind it', async () => {
  expect(await inPage('bridgeAtStart')).toBe('object');
  expect(await inPage('bridge.argv.includes("--test-argument")')).toBe(true);
  expect(await inPage('bridge.nested.twice(21)()')).toBe(42);
  await inPage('bridge.send = null; bridge.nested.twice = null; delete window.bridge; 0');
  expect(await inPage('typeof bridge.send + typeof bridge.nested.twice')).toBe('functionfunction');
  expect(await inPage('typeof kelvoBridgeHost + typeof kelvoToProgram')).toBe('undefinedundefined');
});

test('carries binary data, dates and long texts there and back', async () => {
  const result = await inPage(`(async () => {
    const sound = new Float32Array(100_000).map((_, index) => Math.sin(index));
    const text = 'Grüße 🎧 '.repeat(30_000);
    const sent = { sound, text, at: new Date(5), none: undefined, bytes: new Uint8Array([7]).buffer };
    const [got, last] = await bridge.invoke('echo', sent, undefined);
    return {
      sound: got.sound instanceof Float32Array && got.sound.every((value, at) => value === sound[at]),
      text: got.text === text,
      at: got.at.getTime(),
      bytes: new Uint8Array(got.bytes)[0],
      hasNone: 'none' in got,
      last: last === undefined,
    };
  })()`);
  expect(result).toEqual({ sound: true, text: true, at: 5, bytes: 7, hasNone: true, last: true });
});

test('keeps messages in order, however long each is', async () => {
  const lengths: number[] = [];
  const all = new Promise<void>((resolve) => {
    desk.shell.ipcMain.on('part', (_event, part: string) => {
      if (lengths.push(part.length) === 4) resolve();
    });
  });
  await inPage('[900_000, 1, 300_000, 2].map((n) => bridge.send("part", "x".repeat(n))).length');
  await all;
  expect(lengths).toEqual([900_000, 1, 300_000, 2]);
});

test('pushes to the page until it has unsubscribed', async () => {
  await inPage(`window.got = [];
    window.stop = bridge.on('news', (...news) => got.push(news));
    bridge.on('news', (...news) => got.push(news.length)); 0`);
  window.webContents.send('news', { id: 1 }, 'more');
  await inPage('stop()');
  window.webContents.send('news', { id: 2 });
  expect(await inPage('got')).toEqual([[{ id: 1 }, 'more'], 2, 1]);
});

test('fails a request without a handler, or whose handler fails, in the manner of Electron', async () => {
  desk.shell.ipcMain.handle('broken', () => Promise.reject(new Error('no disk')));
  expect(await outcome('bridge.invoke("nobody")')).toBe(
    "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
  );
  expect(await outcome('bridge.invoke("broken")')).toBe(
    "Error invoking remote method 'broken': Error: no disk",
  );
});

test('the sender guard knows a page by its true origin', async () => {
  const refused =
    "Error invoking remote method 'echo': Error: IPC 'echo' refused: untrusted sender";
  const sandboxed = await desk.open('/sandboxed');
  expect(await outcome('bridge.invoke("echo")', sandboxed)).toBe(refused);
  await sandboxed.loadURL(`${desk.otherSite}/`);
  expect(await outcome('bridge.invoke("echo")', sandboxed)).toBe(refused);
  await sandboxed.loadURL(`${desk.site}/`);
  expect(await outcome('bridge.invoke("echo")', sandboxed)).toBe('done');
  sandboxed.close();

  // Frames inside the page get no bridge, whatever they show.
  const frames = await inPage(`Promise.all(['srcdoc="<p>"', 'src="/"'].map((shows) =>
    new Promise((resolve) => {
      const holder = document.createElement('div');
      holder.innerHTML = '<iframe ' + shows + '></iframe>';
      holder.firstChild.onload = () => resolve(typeof holder.firstChild.contentWindow.bridge);
      document.body.append(holder);
    })))`);
  expect(frames).toEqual(['undefined', 'undefined']);
});

/** Everything that the page's guards were asked, as "event address"; `stop` cancels what it names. */
function watchNavigation(shown: ShellWindow, stop: string): string[] {
  const seen: string[] = [];
  for (const event of ['will-navigate', 'will-redirect'] as const) {
    shown.webContents.on(event, (navigation) => {
      seen.push(`${event} ${navigation.url.replace(desk.site, '')}`);
      if (navigation.url.includes(stop)) navigation.preventDefault();
    });
  }
  return seen;
}

test('stops a navigation and a redirect before anything leaves', async () => {
  const shown = await desk.open('/');
  const seen = watchNavigation(shown, 'elsewhere');
  desk.takeRequests();
  await inPage(`location.href = '${desk.otherSite}/elsewhere'; 0`, shown);
  await soon(() => expect(seen).toHaveLength(1));
  await inPage(`location.href = '/leaving'; 0`, shown);
  await soon(() => expect(seen).toHaveLength(3));
  for (const link of ['mailto:a@b.example', 'file:///etc/hosts', 'data:text/html,x', 'odd:thing']) {
    await inPage(
      `{ const a = document.createElement('a'); a.href = '${link}'; a.click(); }`,
      shown,
    );
  }
  await soon(() => expect(seen).toHaveLength(7));
  expect(seen).toEqual([
    `will-navigate ${desk.otherSite}/elsewhere`,
    'will-navigate /leaving',
    `will-redirect ${desk.otherSite}/elsewhere`,
    'will-navigate mailto:a@b.example',
    'will-navigate file:///etc/hosts',
    'will-navigate data:text/html,x',
    'will-navigate odd:thing',
  ]);
  expect(desk.takeRequests()).toEqual(['/leaving']);
  expect(shown.webContents.getURL()).toBe(`${desk.site}/`);

  await inPage(`location.href = '/next'; 0`, shown);
  await soon(() => expect(shown.webContents.getURL()).toBe(`${desk.site}/next`));
  shown.close();
});

test('a page without a bridge or scripts reports its links and goes nowhere', async () => {
  const shown = desk.shell.createWindow({ webPreferences: { javascript: false } });
  const seen = watchNavigation(shown, '');
  const link =
    '<a href="kelvo-update://restart" id="link">Restart</a><script>document.title = 1</script>';
  await shown.loadURL(`data:text/html,${encodeURIComponent(link)}`);
  expect(await inPage('document.title', shown)).toBe('');
  await inPage('link.click(); 0', shown);
  await soon(() => expect(seen).toEqual(['will-navigate kelvo-update://restart']));
  shown.close();
});

test('what a window in a partition stores is its own, and goes when it should', async () => {
  const partitions = () => readdirSync(join(desk.folder, 'partitions'));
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
  brief!.close();
  await soon(() => expect(partitions()).toEqual(['persist%3Asign-in']));
  await desk.shell.sessionOf('persist:sign-in').clearStorageData();
  expect(signIn!.isDestroyed()).toBe(true);
  expect(partitions()).toEqual([]);
});

test('pictures of its own windows fit the size that is asked for', async () => {
  const { getAllDisplays, getSources } = desk.shell.screen;
  expect(getAllDisplays()[0]!.size.width).toBeGreaterThan(0);
  const sources = await getSources({
    types: ['screen', 'window'],
    thumbnailSize: { width: 150, height: 150 },
  });
  expect(sources.map(({ id }) => id.split(':')[0])).toEqual(['screen', 'window']);
  const { width, height } = sources[0]!.thumbnail.getSize();
  expect(Math.max(width, height)).toBe(150);
  expect((await sharp(sources[0]!.thumbnail.toJPEG(92)).metadata()).width).toBe(width);
});

test('a page that crashes says so, and can be loaded again', async () => {
  const shown = await desk.open('/');
  const gone = vi.fn();
  shown.webContents.on('render-process-gone', gone);
  shown.loadURL('chrome://crash').catch(() => undefined);
  await soon(() => expect(gone).toHaveBeenCalledOnce());
  await shown.loadURL(`${desk.site}/`);
  expect(await outcome('bridge.invoke("echo")', shown)).toBe('done');
  shown.close();
});

test("the program's own load passes no guard, and says why it fails", async () => {
  const shown = await desk.open('/');
  const seen = watchNavigation(shown, '/');
  await shown.loadURL(`${desk.site}/next`);
  await expect(shown.loadURL('http://127.0.0.1:9/')).rejects.toThrow('ERR_');
  await shown.loadURL('data:text/html,<h1>Offline</h1>');
  expect(seen).toEqual([]);
  expect(await inPage('document.body.textContent', shown)).toBe('Offline');
  shown.close();
});

test('a page opens the windows that it may, with the bridge, and no others', async () => {
  const asked: string[] = [];
  const children: ShellWindow[] = [];
  const seenByChildren: string[][] = [];
  window.webContents.setWindowOpenHandler(({ url }) => {
    asked.push(url);
    return { action: url.startsWith(desk.site) && !url.includes('denied') ? 'allow' : 'deny' };
  });
  window.webContents.on('did-create-window', (child) => {
    children.push(child);
    seenByChildren.push(watchNavigation(child, 'elsewhere'));
  });
  desk.takeRequests();

  await inPage(`open('/child'); 0`);
  await soon(() => expect(children[0]?.webContents.getURL()).toBe(`${desk.site}/child`));
  expect(await inPage('bridgeAtStart', children[0])).toBe('object');
  expect(await inPage('bridge.argv.includes("--test-argument")', children[0])).toBe(true);

  // The browser itself would open these two; it must neither ask for them nor freeze the page.
  await inPage(`open('/denied'); 0`);
  await inPage(`open('${desk.otherSite}/outside'); 0`);
  await inPage(`{ const a = document.createElement('a'); a.target = '_blank';
    a.href = 'mailto:a@b.example'; document.body.append(a); a.click(); }`);
  await soon(() => expect(asked).toHaveLength(4));
  expect(await inPage('1 + 1')).toBe(2);
  expect(asked.slice(1)).toEqual([
    `${desk.site}/denied`,
    `${desk.otherSite}/outside`,
    'mailto:a@b.example',
  ]);
  expect(children).toHaveLength(1);

  // What a page may open doesn't let it through to somewhere else.
  await inPage(`open('/child').location = '${desk.otherSite}/elsewhere'; 0`);
  await soon(() =>
    expect(seenByChildren[1]).toEqual([`will-navigate ${desk.otherSite}/elsewhere`]),
  );
  expect(desk.takeRequests()).not.toContain('/elsewhere');
  children.forEach((child) => child.close());
});

/** A second of sound that is loud on the left and soft on the right. */
function writeStereoSound(folder: string): string {
  const RATE = 48_000;
  const data = Buffer.alloc(RATE * 4);
  for (let at = 0; at < RATE; at += 1) {
    const wave = Math.sin((at * 2 * Math.PI * 440) / RATE);
    data.writeInt16LE(Math.round(wave * 16_000), at * 4);
    data.writeInt16LE(Math.round(wave * 1_600), at * 4 + 2);
  }
  const header = Buffer.alloc(44);
  header.write('RIFF');
  header.writeUInt32LE(36 + data.length, 4);
  header.write('WAVEfmt ', 8);
  [16, RATE, RATE * 4].forEach((value, index) => header.writeUInt32LE(value, [16, 24, 28][index]!));
  [1, 2, 4, 16].forEach((value, index) => header.writeUInt16LE(value, [20, 22, 32, 34][index]!));
  header.write('data', 36);
  header.writeUInt32LE(data.length, 40);
  const path = join(folder, 'stereo.wav');
  writeFileSync(path, Buffer.concat([header, data]));
  return path;
}

test('records two channels', async () => {
  const levels = await inPage(`(async () => {
    const plain = { echoCancellation: false, noiseSuppression: false, autoGainControl: false };
    const stream = await navigator.mediaDevices.getUserMedia({ audio: { channelCount: 2, ...plain } });
    const context = new AudioContext();
    const splitter = context.createChannelSplitter(2);
    context.createMediaStreamSource(stream).connect(splitter);
    const meters = [0, 1].map((channel) => {
      const meter = context.createAnalyser();
      splitter.connect(meter, channel);
      return meter;
    });
    const levels = [0, 0];
    while (levels[0] < 0.2 || levels[1] < 0.02) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      meters.forEach((meter, channel) => {
        const wave = new Float32Array(meter.fftSize);
        meter.getFloatTimeDomainData(wave);
        levels[channel] = Math.max(levels[channel], ...wave);
      });
    }
    stream.getTracks().forEach((track) => track.stop());
    return levels;
  })()`);
  const [left, right] = levels as [number, number];
  expect(left / right).toBeGreaterThan(5);
});

test('a capture of the screen carries its sound once that is switched on', async () => {
  desk.shell.initAudioLoopback();
  const tracks = `navigator.mediaDevices.getDisplayMedia({ video: true })
    .then((stream) => stream.getTracks().map((track) => (track.stop(), track.kind)).sort())`;
  expect(await inPage(tracks)).toEqual(['video']);
  await inPage('bridge.invoke("enable-loopback-audio")');
  expect(await inPage(tracks)).toEqual(['audio', 'video']);
  await inPage('bridge.invoke("disable-loopback-audio")');
  // Pages written for Electron name the source in this way.
  const desktop = `{ mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId: 'screen:0:0' } }`;
  expect(
    await outcome(`navigator.mediaDevices.getUserMedia({ audio: false, video: ${desktop} })`),
  ).toBe('done');
});

test('captures are granted to the app alone', async () => {
  const record = `navigator.mediaDevices.getUserMedia({ audio: true })`;
  expect(await outcome(record)).toBe('done');
  expect(
    await inPage(`navigator.permissions.query({ name: 'notifications' }).then((p) => p.state)`),
  ).toBe('denied');
  const stranger = await desk.open('/');
  await stranger.loadURL(`${desk.otherSite}/`);
  expect(await outcome(record, stranger)).toBe('Permission denied');
  expect(await outcome('navigator.mediaDevices.getDisplayMedia()', stranger)).toBe(
    'Permission denied',
  );
  stranger.close();
});
