import { setTimeout as wait } from 'node:timers/promises';

import { createQueue } from '../../shared/queue.ts';
import type { ShellCaptureSource, ShellDisplay, ShellImage, ShellScreen } from '../types.ts';
import type { Page } from './page.ts';
import type { ProtocolSession } from './protocol.ts';

/** Anybody who requested larger images would only scale them down again. */
const LONGEST_EDGE = 2048;
const JPEG_QUALITY = 92;
/** A page that hangs is never drawn, and the browser doesn't say so. */
const DRAW_TIMEOUT_MS = 5000;
/** A window that is shown takes less, unless the machine is busy. */
const ASK_AGAIN_MS = 700;

/** A common display, until the browser has reported any. */
const UNKNOWN_DISPLAY: ShellDisplay = {
  size: { width: 1920, height: 1080 },
  scaleFactor: 1,
  workArea: { x: 0, y: 0, width: 1920, height: 1080 },
};

type Box = Parameters<ShellScreen['getSources']>[0]['thumbnailSize'];

export interface Screen extends ShellScreen {
  /** Asks the browser which displays there are. */
  readDisplays(session: ProtocolSession): Promise<void>;
}

/**
 * Can see only the program's own windows, not the rest of the screen. The first of them represents the
 * screen, and says so.
 */
export function createScreen(pages: () => readonly Page[]): Screen {
  let displays: readonly [ShellDisplay, ...ShellDisplay[]] = [UNKNOWN_DISPLAY];
  /** With two captures at once, the window itself could be left at the size of a capture. */
  const inOrder = createQueue();

  return {
    getAllDisplays: () => [...displays],
    getPrimaryDisplay: () => displays[0],
    async readDisplays(session) {
      const { screenInfos } = await session.send('Emulation.getScreenInfos');
      const [first, ...others] = screenInfos
        .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
        .map((info): ShellDisplay => ({
          size: { width: info.width, height: info.height },
          scaleFactor: info.devicePixelRatio,
          workArea: {
            x: info.availLeft,
            y: info.availTop,
            width: info.availWidth,
            height: info.availHeight,
          },
        }));
      if (first) displays = [first, ...others];
    },
    async getSources({ types, thumbnailSize }) {
      // The browser never answers if a page's first document arrives while it is being drawn.
      const shown = pages().filter((page) => page.getURL() !== '');
      const selected = types.includes('window') ? shown : shown.slice(0, 1);
      const drawn = await inOrder(() =>
        Promise.all(selected.map((page) => drawIfPossible(page, thumbnailSize))),
      );
      const screens = drawn.slice(0, 1).map(
        (window) =>
          window && {
            ...window,
            id: 'screen:0:0',
            name: 'Screen (only Kelvo itself can be seen)',
          },
      );
      return [
        ...(types.includes('screen') ? screens : []),
        ...(types.includes('window') ? drawn : []),
      ].filter((source) => source !== undefined);
    },
  };
}

/** Returns undefined for a window that closes or hangs, because the others can still be seen. */
function drawIfPossible(page: Page, box: Box): Promise<ShellCaptureSource | undefined> {
  return Promise.race([
    drawWindow(page, box).catch(() => undefined),
    wait(DRAW_TIMEOUT_MS, undefined, { ref: false }),
  ]);
}

async function drawWindow(page: Page, box: Box): Promise<ShellCaptureSource> {
  const session = await page.ready;
  const [{ targetInfo }, { cssVisualViewport: view, visualViewport: pixels }] = await Promise.all([
    session.send('Target.getTargetInfo'),
    session.send('Page.getLayoutMetrics'),
  ]);
  const { clientWidth: width, clientHeight: height } = pixels;
  const scale = Math.min(
    1,
    box.width / width,
    box.height / height,
    LONGEST_EDGE / Math.max(width, height),
  );
  // The browser doesn't draw a minimised window until somebody requests it again.
  const again = setTimeout(
    () => session.post('Page.captureScreenshot', { format: 'jpeg' }),
    ASK_AGAIN_MS,
  );
  const capture = session.send('Page.captureScreenshot', {
    format: 'jpeg',
    quality: JPEG_QUALITY,
    clip: {
      x: view.pageX,
      y: view.pageY,
      width: view.clientWidth,
      height: view.clientHeight,
      scale,
    },
  });
  const { data } = await capture.finally(() => clearTimeout(again));
  const size = { width: Math.round(width * scale), height: Math.round(height * scale) };
  return {
    id: `window:${page.id}:0`,
    name: targetInfo.title,
    thumbnail: createImage(Buffer.from(data, 'base64'), size),
  };
}

/** Creates an image that is drawn directly in the size and quality in which it is used. */
function createImage(jpeg: Buffer, size: { width: number; height: number }): ShellImage {
  return {
    isEmpty: () => jpeg.length === 0,
    getSize: () => size,
    toJPEG: () => jpeg,
    toDataURL: () => `data:image/jpeg;base64,${jpeg.toString('base64')}`,
    resize() {
      throw new Error('Request the image in its final size');
    },
  };
}
