/** What a model can be shown. */
export interface ShownImage {
  readonly imageBase64: string;
  readonly mimeType: 'image/png' | 'image/jpeg';
}

// A vendor that finds a picture too large refuses the whole request: these are the strictest one's limits.
const MAX_BYTES = 3_700_000;
const MAX_SIDE = 8_000;

const SMALLER_SIDE = 3_000;

/** The downloaded picture, made smaller where it has to be; none when it is no picture at all. */
export async function toShownImage(png: Buffer): Promise<ShownImage | undefined> {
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
