/*
 * Lets createScreen draw three fake windows: one never answers, one answers at once and one waits
 * for a second request. Both looks start together, but the queue draws them in turn. The clock is
 * moved by hand, so no timeout takes real time.
 */
import { expect, test, vi } from 'vitest';

import { holdTimers } from '../../shared/testTimers.ts';
import type { Page } from './page.ts';
import { createScreen } from './screen.ts';

const REPLIES: Record<string, unknown> = {
  'Target.getTargetInfo': { targetInfo: { title: 'Kelvo' } },
  'Page.getLayoutMetrics': {
    cssVisualViewport: {},
    visualViewport: { clientWidth: 100, clientHeight: 50 },
  },
  'Page.captureScreenshot': { data: 'QUFB' },
};

test('a window that hangs holds up neither the others nor the next image', async () => {
  holdTimers();
  const page = (id: number, send: (command: string) => Promise<unknown>, post = () => {}) =>
    ({
      id,
      getURL: () => 'http://site/',
      ready: Promise.resolve({ send, post }),
    }) as unknown as Page;
  const hanging = page(1, () => new Promise(() => undefined));
  const shown = page(2, async (command) => REPLIES[command]);
  // The browser answers both requests for a minimised window, but only once there are two.
  let onSecond!: () => void;
  // The promise runs this function at once, so `onSecond` is set before the page below receives
  // it.
  const second = new Promise<void>((resolve) => (onSecond = resolve));
  const minimised = page(
    3,
    async (command) => {
      if (command === 'Page.captureScreenshot') await second;
      return REPLIES[command];
    },
    onSecond,
  );
  const { getSources } = createScreen(() => [hanging, shown, minimised]);
  const look = () =>
    getSources({ types: ['screen', 'window'], thumbnailSize: { width: 50, height: 50 } });
  const looks = Promise.all([look(), look()]);
  // The hanging window costs each look its full 5000 ms, so two looks in turn need 10,000.
  await vi.advanceTimersByTimeAsync(10_000);
  const seen = (await looks).map((sources) => sources.map(({ id }) => id));
  // The screen is made from the first window, which hangs here, so it is missing too.
  expect(seen).toEqual([
    ['window:2:0', 'window:3:0'],
    ['window:2:0', 'window:3:0'],
  ]);
});
