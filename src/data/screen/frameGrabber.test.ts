/*
 * Checks when a grab yields a frame and when it yields a reason to skip, with a fake screen that
 * counts its reads. The grabber remembers the last frame sent and how many were sent, and `reset`
 * forgets both.
 */
import { expect, test } from 'vitest';

import { createFrameGrabber, type FrameGrabberDeps } from './frameGrabber.ts';
import type { ScreenFrame } from './screenFrame.ts';

const frame = (base64: string): ScreenFrame => ({ base64, mediaType: 'image/jpeg' });

/** Creates a grabber whose screen shows what `screen.shows` says. */
function setUp(deps: Partial<FrameGrabberDeps> = {}) {
  const screen = { shows: 'A', reads: 0 };
  const grabber = createFrameGrabber({
    isCaptureActive: () => true,
    captureFrame: async () => {
      screen.reads += 1;
      return frame(screen.shows);
    },
    ...deps,
  });
  // Reduces a grab to one text, the skip reason or the picture sent, so that sequences compare
  // easily.
  const grab = async (shows: string) => {
    screen.shows = shows;
    const { frame: sent, skipReason } = await grabber.grab();
    return skipReason ?? sent?.base64;
  };
  return { grabber, screen, grab };
}

test('sends each new screen up to the limit, and an unchanged one only once', async () => {
  const { grabber, grab } = setUp({ maxFramesPerSession: 2 });
  const seen = [];
  for (const shows of ['A', 'A', 'B', 'C', 'C', 'B', 'A']) seen.push(await grab(shows));
  // With a limit of two, A and B use it up. C is refused and not remembered, so its repeat is
  // again `ceiling`, while B still equals the last frame sent and is `unchanged`.
  expect(seen).toEqual(['A', 'unchanged', 'B', 'ceiling', 'ceiling', 'unchanged', 'ceiling']);
  grabber.reset();
  expect(await grab('B')).toBe('B');
});

test('a pinned frame replaces the read, and passes the same checks', async () => {
  const { grabber, screen } = setUp();
  expect(await grabber.grab({ pinned: frame('P') })).toEqual({ frame: frame('P') });
  expect(await grabber.grab({ pinned: frame('P') })).toMatchObject({ skipReason: 'unchanged' });
  // The repeated pinned frame was compared without reading the screen.
  expect(screen.reads).toBe(0);
});

test('without a capture the screen isn’t read, and a pinned frame stays here', async () => {
  const { grabber, screen, grab } = setUp({ isCaptureActive: () => false });
  expect(await grab('A')).toBe('inactive');
  expect(await grabber.grab({ pinned: frame('P') })).toMatchObject({ skipReason: 'inactive' });
  expect(screen.reads).toBe(0);
});

test('a stop during the read withdraws the frame, even if the next capture has started', async () => {
  let active = true;
  // Runs in the middle of a read, first to end the capture.
  let duringRead = (): void => {
    active = false;
  };
  const { grabber, grab } = setUp({
    isCaptureActive: () => active,
    captureFrame: async () => {
      duringRead();
      return frame('secret');
    },
  });
  expect(await grab('A')).toBe('inactive');
  active = true;
  // The capture is active again when the read returns, so checking that alone would let the old
  // frame through. The reset must invalidate reads that are under way.
  duringRead = () => grabber.reset();
  expect(await grab('A')).toBe('inactive');
});

test('a failed or empty read is a reason, not an error', async () => {
  const failing = setUp({ captureFrame: () => Promise.reject(new Error('denied')) });
  expect(await failing.grab('A')).toBe('error');
  const empty = setUp({ captureFrame: async () => null });
  expect(await empty.grab('A')).toBe('no_source');
});
