/*
 * Checks from inside loaded pages which browser features they end up with, first at the top of a
 * window and then in a frame embedded there. Both tests share one shell, which is opened before
 * them and closed after them, while each opens and closes a window of its own. The scripts go in
 * as text, and the tests compare the plain values that they resolve to.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest';

import { openTestShell, scriptsIn, type TestShell } from './testShell.ts';

let desk: TestShell;
beforeAll(async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  // Chromium then supplies a made-up microphone and camera, so capturing can succeed on a machine
  // that has neither.
  desk = await openTestShell(() => ['--use-fake-device-for-media-stream']);
});
afterAll(async () => {
  await desk.close();
  vi.restoreAllMocks();
});
const { inPage } = scriptsIn(() => {
  throw new Error('Name the window');
});

const NAMES = `accelerometer background-fetch background-sync camera clipboard-read clipboard-write
  display-capture geolocation gyroscope idle-detection keyboard-lock local-fonts magnetometer
  microphone midi notifications payment-handler persistent-storage pointer-lock screen-wake-lock
  window-management`.split(/\s+/);
/**
 * Keeps each name whose state isn't "denied", so one that would still prompt counts as granted
 * too. The result has the order of `NAMES`, which the expected lists must follow.
 */
const GRANTED = `Promise.all(${JSON.stringify(NAMES)}.map(async (name) => {
    const { state } = await navigator.permissions.query({ name });
    return state === 'denied' ? [] : [name];
  })).then((granted) => granted.flat())`;

test('the app gets what the policy names, and another site nothing', async () => {
  const window = await desk.open('/');
  expect(await inPage(GRANTED, window)).toEqual([
    'camera',
    'clipboard-write',
    'display-capture',
    'microphone',
  ]);
  const fullScreen = `document.documentElement.requestFullscreen().then(() => 'full', () => 'refused')`;
  expect(await inPage(fullScreen, window)).toBe('refused');
  await window.loadURL(`${desk.otherSite}/`);
  expect(await inPage(GRANTED, window)).toEqual([]);
  window.close();
});

test("the app can't pass its permissions on to another site's frame", async () => {
  desk.pages.set(
    '/asks',
    `<script>
      const { mediaDevices } = navigator;
      Promise.all([
        mediaDevices.getUserMedia({ audio: true }),
        mediaDevices.getUserMedia({ video: true }),
        mediaDevices.getDisplayMedia(),
      ].map((stream) => stream.then(() => 'gets it', (error) => error.name)))
        .then((outcome) => parent.postMessage(outcome, '*'));
    </script>`,
  );
  const window = await desk.open('/');
  // The `allow` attribute offers the devices to every origin, so only the `(self)` in the
  // embedding page's own policy can hold them back from the other site.
  const embed = (site: string) =>
    inPage(
      `new Promise((resolve) => {
        onmessage = (event) => resolve(event.data);
        const frame = document.createElement('iframe');
        frame.allow = 'microphone *; camera *; display-capture *';
        frame.src = '${site}/asks';
        document.body.append(frame);
      })`,
      window,
    );
  expect(await embed(desk.otherSite)).toEqual(Array(3).fill('NotAllowedError'));
  // A frame from the same origin is the app.
  expect(await embed(desk.site)).toEqual(['gets it', 'gets it', expect.any(String)]);
  window.close();
});
