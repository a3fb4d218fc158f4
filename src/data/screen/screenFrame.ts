import { createHash } from 'node:crypto';

import type { ShellDisplay, ShellImage } from '../../shell/types.ts';

/** One picture of the screen in the form in which it goes to a model. */
export interface ScreenFrame {
  /** JPEG bytes, without a data URL's prefix. */
  readonly base64: string;
  readonly mediaType: 'image/jpeg';
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** The longest side of a frame that a model gets: larger ones cost more and show no more. */
export const MAX_SEND_LONG_EDGE = 2048;
/** Lower, and small letters get a halo that models misread. */
export const FRAME_JPEG_QUALITY = 92;

const FALLBACK_CAPTURE_SIZE: Size = { width: 1920, height: 1080 };

/**
 * The box in which to ask for captures. The system fits every source into it, so anything smaller
 * than the displays' physical pixels would blur a window before a model sees it.
 */
export function physicalCaptureSize(
  displays: readonly Pick<ShellDisplay, 'size' | 'scaleFactor'>[],
): Size {
  if (displays.length === 0) return { ...FALLBACK_CAPTURE_SIZE };
  const longest = (side: 'width' | 'height') =>
    Math.max(...displays.map(({ size, scaleFactor }) => Math.round(size[side] * scaleFactor)));
  return { width: longest('width'), height: longest('height') };
}

/** The size to shrink a frame to, or none when it goes as it is: frames are never enlarged. */
export function sendResizeTarget(
  width: number,
  height: number,
  maxLongEdge = MAX_SEND_LONG_EDGE,
): Size | undefined {
  const longEdge = Math.max(width, height);
  if (longEdge <= maxLongEdge || width <= 0 || height <= 0) return undefined;
  const scale = maxLongEdge / longEdge;
  return { width: Math.round(width * scale), height: Math.round(height * scale) };
}

/** The JPEG bytes to send. The same pixels always give the same bytes. */
export function encodeFrameForSend(
  image: Pick<ShellImage, 'getSize' | 'resize' | 'toJPEG'>,
): Buffer {
  const { width, height } = image.getSize();
  const target = sendResizeTarget(width, height);
  const frame = target ? image.resize({ ...target, quality: 'best' }) : image;
  return frame.toJPEG(FRAME_JPEG_QUALITY);
}

/** Tells frames apart without keeping them. */
export function hashFrame(frame: ScreenFrame): string {
  return createHash('sha256').update(frame.base64).digest('hex');
}
