import { createHash } from 'node:crypto';

import type { ShellDisplay, ShellImage } from '../../shell/types.ts';

/** An image of the screen in the form that is sent to a model. */
export interface ScreenFrame {
  /** JPEG bytes, without the prefix of a data URL. */
  readonly base64: string;
  readonly mediaType: 'image/jpeg';
}

export interface Size {
  readonly width: number;
  readonly height: number;
}

/** The longest side of a frame for a model. Larger frames cost more without showing more. */
export const MAX_SEND_LONG_EDGE = 2048;
/** Any lower, and small letters get halos that models misread. */
export const FRAME_JPEG_QUALITY = 92;

const FALLBACK_CAPTURE_SIZE: Size = { width: 1920, height: 1080 };

/**
 * Returns the size in which to request captures. The system shrinks every source to fit, so anything
 * smaller than the displays' physical pixels would blur a window before a model sees it.
 */
export function physicalCaptureSize(
  displays: readonly Pick<ShellDisplay, 'size' | 'scaleFactor'>[],
): Size {
  if (displays.length === 0) return { ...FALLBACK_CAPTURE_SIZE };
  const longest = (side: 'width' | 'height') =>
    Math.max(...displays.map(({ size, scaleFactor }) => Math.round(size[side] * scaleFactor)));
  return { width: longest('width'), height: longest('height') };
}

/**
 * Returns the size to which a frame must be reduced, or undefined if it can be sent unchanged. Frames
 * are never enlarged.
 */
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

/** Returns the JPEG bytes to send. The same pixels always produce the same bytes. */
export function encodeFrameForSend(
  image: Pick<ShellImage, 'getSize' | 'resize' | 'toJPEG'>,
): Buffer {
  const { width, height } = image.getSize();
  const target = sendResizeTarget(width, height);
  const frame = target ? image.resize({ ...target, quality: 'best' }) : image;
  return frame.toJPEG(FRAME_JPEG_QUALITY);
}

/** Identifies frames without storing them. */
export function hashFrame(frame: ScreenFrame): string {
  return createHash('sha256').update(frame.base64).digest('hex');
}
