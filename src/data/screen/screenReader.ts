import { setTimeout as wait } from 'node:timers/promises';

import { createQueue } from '../../shared/queue.ts';
import type { ShellCaptureSource, ShellImage, ShellScreen } from '../../shell/types.ts';
import { encodeFrameForSend, physicalCaptureSize, type ScreenFrame } from './screenFrame.ts';

/** A screen or window that can be captured, as listed by the page. */
export interface CaptureSource {
  readonly id: string;
  readonly name: string;
  /** A small preview as a data URL. */
  readonly thumbnail: string;
}

export interface ScreenReader {
  listSources(): Promise<CaptureSource[]>;
  /** Returns the source as a JPEG data URL, or null if it doesn't exist. */
  captureScreenshot(sourceId: string): Promise<string | null>;
  /** Returns the first screen as a JPEG data URL, or null if there is none. */
  captureCurrentScreen(): Promise<string | null>;
  /**
   * Returns the source as a frame for a model, by default the first screen. Returns null if it can't be
   * seen, and never anything else in its place.
   */
  captureFrame(sourceId: string | undefined): Promise<ScreenFrame | null>;
}

type SourceKind = 'screen' | 'window';

const THUMBNAIL_SIZE = { width: 150, height: 150 };
/** Anything smaller is a minimised window. */
const MIN_USABLE_FRAME_PX = 64;
/** A read that hangs must hold up neither a gather nor the reads after it. */
const READ_TIMEOUT_MS = 10_000;

export function createScreenReader(screen: ShellScreen): ScreenReader {
  const inOrder = createQueue();

  /**
   * To return one source, the system draws all sources of the requested kinds, about 24 MB each. So
   * callers request only the kind that they need, and reads run one after the other.
   */
  const inTurn = <Result>(read: () => Promise<Result>): Promise<Result> =>
    inOrder(() => Promise.race([read(), readTimeout()]));
  const drawSources = (kind: SourceKind): Promise<ShellCaptureSource[]> =>
    screen.getSources({
      types: [kind],
      thumbnailSize: physicalCaptureSize(screen.getAllDisplays()),
    });
  const drawSource = async (id: string): Promise<ShellImage | undefined> => {
    const kind = kindOf(id);
    const sources = kind ? await drawSources(kind) : [];
    return sources.find((source) => source.id === id)?.thumbnail;
  };
  const drawPrimary = async (): Promise<ShellImage | undefined> => {
    const [first] = await drawSources('screen');
    return (first ?? (await drawSources('window'))[0])?.thumbnail;
  };

  return {
    async listSources() {
      const sources = await screen.getSources({
        types: ['screen', 'window'],
        thumbnailSize: THUMBNAIL_SIZE,
      });
      return sources.map(({ id, name, thumbnail }) => ({
        id,
        name,
        thumbnail: thumbnail.toDataURL(),
      }));
    },
    captureScreenshot: (sourceId) =>
      inTurn(async () => {
        const image = await drawSource(sourceId);
        return image ? jpegDataUrl(image) : null;
      }),
    captureCurrentScreen: () =>
      inTurn(async () => {
        const [first] = await drawSources('screen');
        return first ? jpegDataUrl(first.thumbnail) : null;
      }),
    captureFrame: (sourceId) =>
      inTurn(async () => {
        const image = await (sourceId ? drawSource(sourceId) : drawPrimary());
        if (!isUsableThumbnail(image)) return null;
        return { base64: encodeFrameForSend(image).toString('base64'), mediaType: 'image/jpeg' };
      }),
  };
}

function kindOf(sourceId: string): SourceKind | undefined {
  return (['screen', 'window'] as const).find((kind) => sourceId.startsWith(`${kind}:`));
}

function isUsableThumbnail(image: ShellImage | undefined): image is ShellImage {
  if (!image || image.isEmpty()) return false;
  const { width, height } = image.getSize();
  return width >= MIN_USABLE_FRAME_PX && height >= MIN_USABLE_FRAME_PX;
}

function jpegDataUrl(image: ShellImage): string {
  return `data:image/jpeg;base64,${encodeFrameForSend(image).toString('base64')}`;
}

async function readTimeout(): Promise<never> {
  await wait(READ_TIMEOUT_MS, undefined, { ref: false });
  throw new Error('Capturing the screen took too long.');
}
