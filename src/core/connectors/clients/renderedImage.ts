/** An image that can be shown to a model. */
export interface ShownImage {
  readonly imageBase64: string;
  readonly mimeType: 'image/png' | 'image/jpeg';
}

// A vendor rejects the whole request if an image is too large. These are the strictest vendor's limits.
const MAX_BYTES = 3_700_000;
const MAX_SIDE = 8_000;

const SMALLER_SIDE = 3_000;

/** Returns the downloaded image, made smaller if necessary, or undefined if it is incomplete. */
export async function toShownImage(png: Buffer): Promise<ShownImage | undefined> {
  // Vendors reject the whole conversation if an image in it is cut off.
  if (!png.subarray(-12).includes('IEND')) return undefined;
  const { default: sharp } = await import('sharp');
  const image = sharp(png);
  const size = await image.metadata().catch(() => undefined);
  if (size?.format !== 'png') return undefined;
  if (png.length <= MAX_BYTES && Math.max(size.width, size.height) <= MAX_SIDE) {
    return { imageBase64: png.toString('base64'), mimeType: 'image/png' };
  }
  const smaller = await image
    .resize({ width: SMALLER_SIDE, height: SMALLER_SIDE, fit: 'inside', withoutEnlargement: true })
    .flatten({ background: 'white' })
    .jpeg()
    .toBuffer();
  return { imageBase64: smaller.toString('base64'), mimeType: 'image/jpeg' };
}
