/*
 * Drives pages in a real browser to check what the bridge carries between page and program, which
 * pages may use it, and what they may capture. Most steps are scripts that run in a page through
 * inPage or outcome, while the test plays the program's part through ipcMain and webContents. One
 * shell and one main window serve all tests, so ipcMain handlers and page globals set by one test
 * are still there in the next. Tests that reload or leave a page open a window of their own.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { encodeWav } from '../../shared/encodeWav.ts';
import type { ShellWindow } from '../types.ts';
import type { Page } from './page.ts';
import { openTestShell, scriptsIn, type TestShell } from './testShell.ts';

let desk: TestShell;
let window: ShellWindow;
/**
 * Takes a function because the window doesn't exist until beforeAll has run.
 */
const { inPage, outcome } = scriptsIn(() => window);

beforeAll(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => undefined);
  // The browser's fake microphone plays this file, so the test of two channels knows how loud each
  // should be.
  desk = await openTestShell(({ folder }) => [
    '--use-fake-device-for-media-stream',
    `--use-file-for-fake-audio-capture=${writeStereoAudio(folder)}`,
  ]);
  window = await desk.open('/');
});

afterAll(async () => {
  await desk.close();
  vi.restoreAllMocks();
});

test('exposes the bridge before the page starts, and nothing behind it', async () => {
  expect(await inPage('bridgeAtStart')).toBe('object');
  expect(await inPage('bridge.argv.includes("--test-argument")')).toBe(true);
  // The call twice(21) returns a function, which must still be callable on the page's side of the
  // bridge.
  expect(await inPage('bridge.nested.twice(21)()')).toBe(42);
  // Scripts evaluated like this aren't in strict mode, so a refused write or delete does nothing
  // instead of throwing. The next check tells whether the bridge has survived. The final 0 gives
  // the script a plain result.
  await inPage('bridge.send = null; bridge.nested.twice = null; delete window.bridge; 0');
  expect(await inPage('typeof bridge.send + typeof bridge.nested.twice')).toBe('functionfunction');
  expect(await inPage('typeof kelvoBridgeHost + typeof kelvoToProgram')).toBe('undefinedundefined');
});

test('carries binary data, dates and long strings in both directions', async () => {
  // The page compares the values itself, because typed arrays and dates wouldn't survive being
  // returned by value. The text has 270,000 UTF-16 units, with a surrogate pair in each repeat
  // that a cut in the wrong place would break. JSON would drop the undefined property and turn the
  // undefined argument into null, hence the last two checks.
  const result = await inPage(`(async () => {
    const audio = new Float32Array(100_000).map((_, index) => Math.sin(index));
    const text = 'Grüße 🎧 '.repeat(30_000);
    const sent = { audio, text, at: new Date(5), none: undefined, bytes: new Uint8Array([7]).buffer };
    const [got, last] = await bridge.invoke('echo', sent, undefined);
    return {
      audio: got.audio instanceof Float32Array && got.audio.every((value, at) => value === audio[at]),
      text: got.text === text,
      at: got.at.getTime(),
      bytes: new Uint8Array(got.bytes)[0],
      hasNone: 'none' in got,
      last: last === undefined,
    };
  })()`);
  expect(result).toEqual({ audio: true, text: true, at: 5, bytes: 7, hasNone: true, last: true });
});

test('keeps messages in order, however long each is', async () => {
  const lengths: number[] = [];
  const all = new Promise<void>((resolve) => {
    desk.shell.ipcMain.on('part', (_event, part: string) => {
      // The push returns the new count, so the promise resolves with the fourth part, and the list
      // shows the order of arrival.
      if (lengths.push(part.length) === 4) resolve();
    });
  });
  // Each short message follows a long one, and would overtake it if messages were delivered as
  // soon as each is ready.
  await inPage('[900_000, 1, 300_000, 2].map((n) => bridge.send("part", "x".repeat(n))).length');
  await all;
  expect(lengths).toEqual([900_000, 1, 300_000, 2]);
});

test('the browser doesn’t keep what a page has sent', async () => {
  desk.shell.ipcMain.handle('window', () => undefined);
  await inPage(`(async () => {
    window.kept = new Blob(['12345']);
    const sound = 'x'.repeat(2_500_000);
    for (let sent = 0; sent < 3; sent += 1) await bridge.invoke('window', sound);
  })()`);
  // This is the page's protocol session, which lets the test force a garbage collection there.
  const page = await (window.webContents as Page).ready;
  const list = desk.shell.createWindow({});
  // Blobs are released some time after the collection, so both steps are repeated until the list
  // is right.
  await vi.waitFor(async () => {
    await page.send('HeapProfiler.collectGarbage');
    await list.loadURL('chrome://blob-internals');
    const blobs = String(await inPage('document.body.innerText', list));
    // The one entry is the page's own blob of 5 bytes. It proves that the list works, and that
    // none of the three long strings is left.
    expect(blobs.match(/Length: .*/g)).toEqual(['Length: 5']);
  });
});

test('pushes to the page until it has unsubscribed', async () => {
  await inPage(`window.got = [];
    window.stop = bridge.on('news', (...news) => got.push(news));
    bridge.on('news', (...news) => got.push(news.length)); 0`);
  window.webContents.send('news', { id: 1 }, 'more');
  await inPage('stop()');
  window.webContents.send('news', { id: 2 });
  // The first push adds its arguments and then their count, 2. After stop, only the second
  // listener remains and adds 1.
  expect(await inPage('got')).toEqual([[{ id: 1 }, 'more'], 2, 1]);
});

test('a request without a handler, or whose handler fails, is rejected like in Electron', async () => {
  desk.shell.ipcMain.handle('broken', () => Promise.reject(new Error('no disk')));
  expect(await outcome('bridge.invoke("nobody")')).toBe(
    "Error invoking remote method 'nobody': Error: No handler registered for 'nobody'",
  );
  expect(await outcome('bridge.invoke("broken")')).toBe(
    "Error invoking remote method 'broken': Error: no disk",
  );
});

test('a page that reloads loses its unsent messages, and gets no reply to the old ones', async () => {
  const report = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  // Stays a function that does nothing if the reload discards the request before it reaches the
  // handler. Otherwise it settles that request.
  let answer = (_reply: string): void => undefined;
  desk.shell.ipcMain.handle('slow', () => new Promise((resolve) => (answer = resolve)));
  const shown = await desk.open('/');
  // Long ones are fetched from the page, which is gone before the program gets to them.
  await inPage(
    `document.title = 'old';
    for (let i = 0; i < 4; i += 1) bridge.invoke('echo', 'x'.repeat(300_000));
    bridge.invoke('slow').then((reply) => (document.title = reply));
    location.reload(); 0`,
    shown,
  );
  // The old document has changed its title, so this can't succeed before the reloaded one is
  // there.
  await vi.waitFor(async () => expect(await inPage('document.title', shown)).toBe('Test'));
  answer('for the old page');
  // A long message from the new document must still get through, and the title is checked only
  // after this round trip.
  expect(await outcome('bridge.invoke("echo", "x".repeat(300_000))', shown)).toBe('done');
  expect(await inPage('document.title', shown)).toBe('Test');
  expect(report).not.toHaveBeenCalled();
  report.mockRestore();
  shown.close();
});

test('the sender guard knows a page by its true origin', async () => {
  const refused =
    "Error invoking remote method 'echo': Error: IPC 'echo' refused: untrusted sender";
  // The same window shows three pages in turn. Two are refused and the last is accepted, so the
  // verdict has to follow the current document and not the window.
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
  // Both frames share the page's origin, so reading their globals is allowed, and undefined really
  // means that there is no bridge.
  expect(frames).toEqual(['undefined', 'undefined']);
});

/** Writes a second of audio that is loud on the left and soft on the right. */
function writeStereoAudio(folder: string): string {
  const sampleRate = 48_000;
  // Samples alternate between left and right: indexes 0 and 1 are both frame 0, and 2 and 3 are
  // frame 1. Halving the index therefore gives both channels the same 440 Hz wave, and only the
  // loudness differs.
  const samples = Int16Array.from({ length: 2 * sampleRate }, (_, index) => {
    const wave = Math.sin((Math.floor(index / 2) * 2 * Math.PI * 440) / sampleRate);
    return Math.round(wave * (index % 2 === 0 ? 16_000 : 1_600));
  });
  const path = join(folder, 'stereo.wav');
  writeFileSync(path, encodeWav({ samples, sampleRate, channels: 2 }));
  return path;
}

test('records two channels', async () => {
  // Voice processing is off because it could change the levels or merge the channels. The loop
  // keeps the highest value of each channel until both have been heard. Its limits, 0.2 and 0.02,
  // lie below the file's peaks of about 0.49 (16,000 of 32,768) and 0.049.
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
  // The file's ratio is 10, so 5 leaves room for peaks that were missed. The same mix in both
  // channels would give about 1.
  expect(left / right).toBeGreaterThan(5);
});

test('a capture of the screen includes its audio once that is switched on', async () => {
  desk.shell.initAudioLoopback();
  // The comma expression stops each track before returning its kind. Sorting makes the result
  // independent of the order of the tracks.
  const tracks = `navigator.mediaDevices.getDisplayMedia({ video: true })
    .then((stream) => stream.getTracks().map((track) => (track.stop(), track.kind)).sort())`;
  // After initAudioLoopback alone, a capture still has no audio. The page has to ask for it first.
  expect(await inPage(tracks)).toEqual(['video']);
  await inPage('bridge.invoke("enable-loopback-audio")');
  expect(await inPage(tracks)).toEqual(['audio', 'video']);
  await inPage('bridge.invoke("disable-loopback-audio")');
  // Pages written for Electron name the source like this.
  const desktop = `{ mandatory: { chromeMediaSource: 'desktop', chromeMediaSourceId: 'screen:0:0' } }`;
  expect(
    await outcome(`navigator.mediaDevices.getUserMedia({ audio: false, video: ${desktop} })`),
  ).toBe('done');
});

test('only the app may capture', async () => {
  const record = `navigator.mediaDevices.getUserMedia({ audio: true })`;
  expect(await outcome(record)).toBe('done');
  expect(
    await inPage(`navigator.permissions.query({ name: 'notifications' }).then((p) => p.state)`),
  ).toBe('denied');
  // The window begins on the app's own page, so permissions that stuck to the window would wrongly
  // let the other site capture.
  const stranger = await desk.open('/');
  await stranger.loadURL(`${desk.otherSite}/`);
  expect(await outcome(record, stranger)).toBe('Permission denied');
  expect(await outcome('navigator.mediaDevices.getDisplayMedia()', stranger)).toBe(
    'Permission denied',
  );
  stranger.close();
});
