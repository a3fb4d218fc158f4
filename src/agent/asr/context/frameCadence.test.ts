/*
 * Checks which frames get sent, and how the settings behind that are read from the environment.
 * The first table feeds a string of frames through one real capture session, so the counters under
 * test are the session's own. The second compares parsed settings directly.
 */
import { expect, test } from 'vitest';

import { DEFAULT_FRAME_CADENCE, resolveFrameCadenceConfig } from './frameCadence.ts';
import { createFusedCaptureSession } from './fusedCaptureSession.ts';

/** One letter for each window's frame; "-" is a window without one. */
function reasonsFor(frames: string, env: Record<string, string>): string {
  // One session serves the whole string, because each reason depends on the windows before it.
  const session = createFusedCaptureSession({ frameCadence: resolveFrameCadenceConfig(env) });
  return frames
    .split('')
    .map((frame) => session.frameDecision('m', frame === '-' ? undefined : frame).reason)
    .join(' ');
}

const ON = { KELVO_ASR_FRAME_CADENCE: 'on' };

// In the second row, the five front-loaded windows include the one without a frame and the
// repeated A. The last B is then a duplicate, C and D bring the count without a frame to three,
// and E is sent as a refresh. In the last row, -2 is raised to 0 and a refresh of 0 to 1, so every
// second frame goes out.
test.each([
  { frames: 'AA-A', env: {}, reasons: 'disabled disabled no-frame disabled' },
  {
    frames: 'AA-BBBCDEFFFFG',
    env: ON,
    reasons:
      'front-load front-load no-frame front-load front-load dedup cadence cadence refresh cadence cadence cadence refresh cadence',
  },
  {
    frames: 'ABCD',
    env: { ...ON, KELVO_ASR_FRAME_FRONTLOAD: '0' },
    reasons: 'cadence cadence cadence refresh',
  },
  {
    frames: 'ABCD',
    env: { ...ON, KELVO_ASR_FRAME_FRONTLOAD: '-2', KELVO_ASR_FRAME_REFRESH: '0' },
    reasons: 'cadence refresh cadence refresh',
  },
])('decides which of the frames $frames to send with $env', ({ frames, env, reasons }) => {
  expect(reasonsFor(frames, env)).toBe(reasons);
});

// Upper-case TRUE does not switch the cadence on. Numbers are read from their leading digits, so
// "2.9" gives 2, while "abc" falls back to the default.
test.each([
  [{ KELVO_ASR_FRAME_CADENCE: 'TRUE' }, DEFAULT_FRAME_CADENCE],
  [
    { KELVO_ASR_FRAME_FRONTLOAD: ' 7 windows', KELVO_ASR_FRAME_REFRESH: '2.9' },
    { enabled: false, frontLoadWindows: 7, refreshEveryWindows: 2 },
  ],
  [{ KELVO_ASR_FRAME_FRONTLOAD: '', KELVO_ASR_FRAME_REFRESH: 'abc' }, DEFAULT_FRAME_CADENCE],
])('reads the settings from %o', (env, config) => {
  expect(resolveFrameCadenceConfig(env)).toEqual(config);
});
