import { expect, test } from 'vitest';

import { encodeFrameForSend, physicalCaptureSize, sendResizeTarget } from './screenFrame.ts';

const display = (width: number, height: number, scaleFactor = 1) => ({
  size: { width, height },
  scaleFactor,
});

test.each([
  [[], [1920, 1080]],
  [
    [display(1512, 982, 2), display(1920, 1080)],
    [3024, 1964],
  ],
  [
    [display(1920, 1080), display(1080, 1920)],
    [1920, 1920],
  ],
  [[display(1366, 768, 1.25)], [1708, 960]],
])('requests captures in a size that covers every display: %j', (displays, [width, height]) => {
  expect(physicalCaptureSize(displays)).toEqual({ width, height });
});

test.each([
  [3024, 1890, [2048, 1280]],
  [1080, 2400, [922, 2048]],
  [4000, 100, [2048, 51]],
  [2048, 1152, undefined],
  [0, 4000, undefined],
])('sends a frame of %i × %i pixels in the size %j', (width, height, target) => {
  const size = target && { width: target[0], height: target[1] };
  expect(sendResizeTarget(width, height)).toEqual(size);

  const calls: unknown[] = [];
  const image = {
    getSize: () => ({ width, height }),
    resize: (options: object) => (calls.push(options), image),
    toJPEG: (quality: number) => Buffer.from(String(quality)),
  };
  expect(encodeFrameForSend(image as never).toString()).toBe('92');
  expect(calls).toEqual(size ? [{ ...size, quality: 'best' }] : []);
});
