/*
 * Runs the update controller on fake timers with a fake updater. setUp starts the controller at
 * once with its default delays, and everything it logs, asks or installs lands in one ordered
 * list, while forced-update windows go to a second. Tests steer it by changing the shared state
 * object, which the fakes read at each call.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { ShellUpdater } from '../shell/types.ts';
import type { AppPolicy } from './appPolicy.ts';
import { type BlockState, createUpdateController } from './updateController.ts';

// Must come before setUp, whose start call creates the timers that the tests advance.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const HELD_BACK = 'update 2.0.0 downloaded — held back, capture in progress';

function setUp({ enabled = true } = {}) {
  const events: string[] = [];
  const blocks: BlockState[] = [];
  const state = {
    isCapturing: false,
    policy: undefined as AppPolicy | undefined,
    /** The answer to the restart prompt, when it arrives. */
    answer: async () => false,
    // By default a check fails, so tests that run past a check see it logged as offline.
    found: async (): ReturnType<ShellUpdater['checkForUpdates']> => {
      throw new Error('offline');
    },
  };
  let onDownloaded: (update: { version: string }) => void = () => undefined;
  const updater = {
    autoDownload: false,
    autoInstallOnAppQuit: false,
    checkForUpdates: async () => {
      events.push('check');
      return await state.found();
    },
    quitAndInstall: () => void events.push('install'),
    // Keeps the controller's listener, so that download can report a version whenever a test
    // wants.
    onDownloaded: (listener: typeof onDownloaded) => void (onDownloaded = listener),
    onError: () => undefined,
  };
  const controller = createUpdateController({
    updater,
    enabled,
    isCaptureActive: () => state.isCapturing,
    promptRestart: (version) => {
      events.push(`prompt ${version}`);
      return state.answer();
    },
    log: (message) => void events.push(message),
    forced: {
      currentVersion: '1.0.0',
      fetchPolicy: async () => state.policy,
      showBlock: (block) => void blocks.push(block),
    },
  });
  const stop = controller.start();
  // Advancing by zero lets pending promises finish without reaching the first policy check at 5
  // seconds.
  const settled = () => vi.advanceTimersByTimeAsync(0);
  const download = async (version: string) => {
    onDownloaded({ version });
    await settled();
  };
  return { controller, updater, state, events, blocks, stop, download, settled };
}

test('a download waits for the end of the capture, and "Later" applies to its version', async () => {
  const { controller, state, events, download, settled } = setUp();
  state.isCapturing = true;
  await download('2.0.0');
  expect(events).toEqual([HELD_BACK]);
  state.isCapturing = false;
  controller.onCaptureEnded();
  await settled();
  // 2.0.0 was declined just before, so this call adds nothing to the log. 2.0.1 is a different
  // version and is asked about.
  controller.onCaptureEnded();
  await download('2.0.1');
  expect(events.slice(1)).toEqual([
    'prompt 2.0.0',
    'update 2.0.0 deferred to next quit',
    'prompt 2.0.1',
    'update 2.0.1 deferred to next quit',
  ]);
});

test('never restarts during a capture that started while the prompt was open', async () => {
  const { controller, state, events, download, settled } = setUp();
  // The capture starts while the answer is given, so the check before the prompt passes and the
  // one after it holds the update back. The version isn't marked as declined, which is why it is
  // offered again later.
  state.answer = async () => {
    state.isCapturing = true;
    return true;
  };
  await download('2.0.0');
  expect(events).toEqual(['prompt 2.0.0', HELD_BACK]);

  state.isCapturing = false;
  state.answer = async () => true;
  controller.onCaptureEnded();
  await settled();
  expect(events.slice(2)).toEqual(['prompt 2.0.0', 'installing update 2.0.0 now', 'install']);
});

test('a failed prompt can be shown again, and there is never more than one', async () => {
  const { controller, state, events, download, settled } = setUp();
  let close: (answer: boolean) => void = () => undefined;
  state.answer = () => new Promise((resolve) => (close = resolve));
  await download('2.0.0');
  // The first prompt is still waiting for its answer, so this offer returns without asking.
  controller.onCaptureEnded();
  expect(events).toEqual(['prompt 2.0.0']);
  close(false);
  await settled();

  state.answer = () => Promise.reject(new Error('no display'));
  await download('2.0.1');
  // A failed prompt reopens the way for another and doesn't decline the version. The new prompt is
  // logged before the first await, so nothing has to settle here.
  controller.onCaptureEnded();
  expect(events.filter((event) => event === 'prompt 2.0.1')).toHaveLength(2);
});

const POLICY = { minSupportedVersion: '2.0.0', downloadUrl: 'https://kelvo.example/download' };

test('a version that is no longer supported is blocked, but not during a capture', async () => {
  const { controller, state, events, blocks, download } = setUp();
  state.policy = POLICY;
  state.isCapturing = true;
  await vi.advanceTimersByTimeAsync(5000);
  // The new requirement starts an update check at once, before the first regular one at 60
  // seconds. Its failure arrives only after the block has been held back, hence the last place.
  expect(events).toEqual([
    'update required: 1.0.0 < 2.0.0',
    'check',
    'update required — block held back, capture in progress',
    'update check failed: offline',
  ]);
  expect(blocks).toEqual([]);

  state.isCapturing = false;
  controller.onCaptureEnded();
  await download('2.0.0');
  const { downloadUrl } = POLICY;
  expect(blocks).toEqual([
    { downloadUrl, readyVersion: undefined },
    { downloadUrl, readyVersion: '2.0.0' },
  ]);
  expect(events.some((event) => event.startsWith('prompt'))).toBe(false);

  // 1.0.0 isn't below 1.0.0, so this policy demands nothing, but the earlier requirement stays in
  // force. The six hours add no block, and the end of a capture shows the third.
  state.policy = { ...POLICY, minSupportedVersion: '1.0.0' };
  await vi.advanceTimersByTimeAsync(6 * 60 * 60_000);
  controller.onCaptureEnded();
  expect(blocks).toHaveLength(3);
});

test('checks after a minute and then every six hours, until it is stopped', async () => {
  const { updater, events, stop } = setUp();
  const checks = () => events.filter((event) => event === 'check').length;
  await vi.advanceTimersByTimeAsync(59_999);
  expect(checks()).toBe(0);
  await vi.advanceTimersByTimeAsync(1);
  expect(checks()).toBe(1);
  expect(updater).toMatchObject({ autoDownload: true, autoInstallOnAppQuit: true });
  // The clock goes from 1 minute to 12 hours and 1 minute, passing the interval at 6 and 12 hours:
  // 1 + 2 = 3 checks.
  await vi.advanceTimersByTimeAsync(12 * 60 * 60_000);
  expect(checks()).toBe(3);
  stop();
  expect(vi.getTimerCount()).toBe(0);
});

test('a failed download leaves the program as it is', async () => {
  const { state, events } = setUp();
  const onUnhandled = vi.fn();
  process.on('unhandledRejection', onUnhandled);
  // The check itself succeeds and only the download it started fails, so the error doesn't reach
  // the catch around the check.
  state.found = async () => ({ downloadPromise: Promise.reject(new Error('disk full')) });
  await vi.advanceTimersByTimeAsync(60_000);
  vi.useRealTimers();
  // Node reports an unhandled rejection after the pending promise steps, so a real timer has to
  // pass before the listener is removed.
  await new Promise((resolve) => setTimeout(resolve));
  process.off('unhandledRejection', onUnhandled);
  expect(onUnhandled).not.toHaveBeenCalled();
  expect(events).toEqual(['check']);
});

test('a run without updates changes and checks nothing', () => {
  // start returns before it touches the updater or sets a timer.
  const { updater } = setUp({ enabled: false });
  expect(updater.autoDownload).toBe(false);
  expect(vi.getTimerCount()).toBe(0);
});
