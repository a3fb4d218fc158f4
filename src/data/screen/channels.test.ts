/*
 * Checks screen capture together with its bridge channels, against a scripted screen and without a
 * real one. `setUp` wires a capture to a fake reader and logs the listeners' calls and opened
 * addresses in one list, so their order can be compared. Tests queue entries in `screens`, start a
 * capture through the channel or directly, and look at which grabs reach the screen. They also
 * cover the limit on frames, the screen-change experiment and the macOS permission.
 */
import { expect, test } from 'vitest';

import { createTestRouter } from '../../bridge/testRouter.ts';
import type { Env } from '../../shared/env.ts';
import { registerCaptureChannels } from './channels.ts';
import { createDetectFrameCache } from './detectFrameCache.ts';
import { SAMPLE_SCREEN } from './sampleScreen.ts';
import { createScreenCapture } from './screenCapture.ts';

function setUp({ env = {}, platform = 'linux' }: { env?: Env; platform?: string } = {}) {
  const events: string[] = [];
  const frames: (string | undefined)[] = [];
  const setting = { isOn: true };
  const detectFrameCache = createDetectFrameCache();
  /** What the screen shows, one entry per read. A read without an entry fails. */
  const screens: string[] = [];
  // Logs the requested window before it looks for an entry, so `frames` counts failed reads too.
  const reader = {
    ...SAMPLE_SCREEN,
    async captureFrame(windowSourceId: string | undefined) {
      frames.push(windowSourceId);
      const base64 = screens.shift();
      if (base64 === undefined) throw new Error('no screen');
      return { base64, mediaType: 'image/jpeg' as const };
    },
  };
  // The frame store rejects each time, so a grab that succeeds here also shows that a failed save
  // doesn't affect it.
  const capture = createScreenCapture({
    reader,
    frameStore: { persist: () => Promise.reject(new Error('disk full')) },
    detectFrameCache,
    isAllowed: () => setting.isOn,
    env,
    listeners: {
      pinConfig: () => void events.push('pin'),
      unpinConfig: () => void events.push('unpin'),
      onUserCaptures: (userId) => void events.push(`user ${userId}`),
      onCaptureStarted: () => void events.push('started'),
      onCaptureEnded: () => void events.push('ended'),
    },
  });
  const router = createTestRouter();
  registerCaptureChannels(router, {
    capture,
    reader,
    mediaAccess: {
      // Throws when asked, which shows that registering the channels doesn't ask, and lets the
      // macOS test see how a failure is answered.
      getStatus: () => {
        throw new Error('not asked yet');
      },
    },
    openExternal: async (url) => void events.push(url),
    isTestMode: false,
    platform,
  });
  const active = (request: unknown) => router.request('screen-capture:active', request);
  return { router, capture, events, frames, screens, active, setting, detectFrameCache };
}

test('a capture pins the configuration, and its end releases what was held back', async () => {
  const { capture, events, frames, screens, active } = setUp();
  // One entry for each read expected below: two during the first capture and one after the
  // restart. The inactive grab in between must not use one up.
  screens.push('A', 'A', 'A');
  await active({ active: true, userId: 'u1', sourceId: 'window:1' });
  await capture.grabFrame(undefined);
  // A second start during a capture switches the window but doesn't pin or announce again, so the
  // events stay at three.
  expect(await active({ active: true, userId: 'u1', sourceId: 'window:2' })).toEqual({ ok: true });
  expect(await capture.grabFrame(undefined)).toMatchObject({ skipReason: 'unchanged' });
  expect(events).toEqual(['pin', 'started', 'user u1']);

  // The text "true" isn't the boolean, so this request ends the capture. The next one finds
  // nothing to end and must add no events.
  await active({ active: 'true' });
  await active(undefined);
  expect(events).toEqual(['pin', 'started', 'user u1', 'unpin', 'ended']);
  expect(await capture.grabFrame(undefined)).toMatchObject({ skipReason: 'inactive' });

  await active({ active: true, userId: '' });
  // The same picture is sent again, since ending the capture also forgot what was sent last. The
  // empty user id causes no user event.
  expect(await capture.grabFrame(undefined)).toMatchObject({ frame: { base64: 'A' } });
  expect(frames).toEqual(['window:1', 'window:2', undefined]);
  expect(events.slice(5)).toEqual(['pin', 'started']);
});

test('the setting counts immediately, and a stopped meeting leaves no frame to the next one', async () => {
  const { capture, frames, screens, setting, detectFrameCache } = setUp();
  expect(capture.mayUseScreen()).toBe(false);
  capture.setActive({ active: true });
  // Frame of the window that starts at 1. The screen has no entries yet, so a later grab for that
  // window can only succeed from this cache.
  detectFrameCache.record(1, 'detected');
  setting.isOn = false;
  expect(capture.mayUseScreen()).toBe(false);
  // With the setting off, even the cached frame is held back. The exact match also shows that no
  // skip reason is given.
  expect(await capture.grabFrame(1)).toEqual({ frame: null });
  expect(frames).toEqual([]);
  setting.isOn = true;
  expect(capture.mayUseScreen()).toBe(true);
  expect(await capture.grabFrame(1)).toMatchObject({ frame: { base64: 'detected' } });

  // Stopping clears the cache, so the same window number now leads to a read of the screen and not
  // to the old meeting's frame.
  capture.setActive({ active: false });
  capture.setActive({ active: true });
  screens.push('now');
  expect(await capture.grabFrame(1)).toMatchObject({ frame: { base64: 'now' } });
});

test('a page that reloads or crashes ends its capture', async () => {
  const { capture, events, active } = setUp();
  // Without a capture there is nothing to end, so no events may appear.
  capture.onPageGone();
  expect(events).toEqual([]);
  await active({ active: true });
  capture.onPageGone();
  expect(capture.isActive()).toBe(false);
  expect(events).toEqual(['pin', 'started', 'unpin', 'ended']);
});

// Unset means 40, and a fraction is cut off. Zero, an empty value and a word that is no number
// don't limit these 41 grabs.
test.each<[string | undefined, number]>([
  [undefined, 40],
  ['2.9', 2],
  ['0', 41],
  ['', 41],
  ['abc', 41],
])('with a limit of %j, %i of 41 frames are sent', async (value, sent) => {
  const env = value === undefined ? {} : { KELVO_VISION_MAX_CALLS: value };
  const { capture, screens } = setUp({ env });
  // The pictures must differ, or grabs would be skipped as unchanged and the count would say
  // nothing about the limit.
  screens.push(...Array.from({ length: 41 }, (_, index) => `screen ${index}`));
  capture.setActive({ active: true });
  let count = 0;
  for (let grabs = 0; grabs < 41; grabs++)
    if ((await capture.grabFrame(undefined)).frame) count += 1;
  expect(count).toBe(sent);
});

test('the screen-change experiment reads the screen only if it is on', async () => {
  // The switch needs exactly "1", so "true" leaves the experiment off, and the request is answered
  // without a read.
  const off = setUp({ env: { KELVO_SCREEN_CHANGE_TRIGGER: 'true' } });
  off.capture.setActive({ active: true });
  expect(await off.router.request('screen-change:enabled')).toEqual({ enabled: false });
  expect(await off.router.request('screen-change:should-fire')).toEqual({
    fire: false,
    enabled: false,
  });
  expect(off.frames).toEqual([]);

  const on = setUp({ env: { KELVO_SCREEN_CHANGE_TRIGGER: '1' } });
  const reason = async () => {
    const answer = await on.router.request('screen-change:should-fire');
    return (answer as { reason: string }).reason;
  };
  expect(await reason()).toBe('inactive');
  on.capture.setActive({ active: true });
  on.screens.push('A', 'B', 'B');
  // The first A has nothing to compare with, and B differs from A, so neither is settled. The
  // second B matches the one before and fires. The fourth read has no entry and fails, which is
  // reported as `no_frame`.
  const reasons = [await reason(), await reason(), await reason(), await reason()];
  expect(reasons).toEqual(['not_settled', 'not_settled', 'fired', 'no_frame']);
});

test('macOS says whether the screen may be recorded, and opens the settings for it', async () => {
  const mac = setUp({ platform: 'darwin' });
  expect(await mac.router.request('get-screen-recording-access')).toBe('unknown');
  await mac.router.request('open-screen-recording-settings');
  expect(mac.events[0]).toMatch(/^x-apple\.systempreferences:/);

  const linux = setUp();
  // Were the system asked here, the throwing `getStatus` would prevent this answer.
  expect(await linux.router.request('get-screen-recording-access')).toBe('granted');
  await linux.router.request('open-screen-recording-settings');
  expect(linux.events).toEqual([]);
});
