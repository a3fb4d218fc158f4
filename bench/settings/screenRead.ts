import { createScreenReader } from '../../src/data/screen/screenReader.ts';
import { percentile } from '../../src/shared/figures.ts';
import type { ShellCaptureSource, ShellImage, ShellScreen } from '../../src/shell/types.ts';
import type { Report } from '../report.ts';

const WINDOWS = 20;
const READS = 10;
const BYTES_PER_PIXEL = 4;
/** The size of a screen full of text as a JPEG. */
const JPEG_BYTES = 600_000;
const MB = 1024 * 1024;

/**
 * One frame of a meeting's window while 20 windows are open, which the system can only draw all at
 * once. Two reads are requested at the same time, as by two gathers. Excludes scaling and JPEG
 * encoding, which are the shell's work.
 */
export async function benchScreenRead(report: Report): Promise<void> {
  let peak = 0;
  const screen = drawnScreen(() => {
    peak = Math.max(peak, process.memoryUsage().arrayBuffers);
  });
  const reader = createScreenReader(screen);
  const before = process.memoryUsage().arrayBuffers;
  const times: number[] = [];
  for (let reads = 0; reads < READS; reads += 2) {
    const start = performance.now();
    await Promise.all([reader.captureFrame('window:7'), reader.captureFrame('window:7')]);
    times.push((performance.now() - start) / 2);
  }
  report('screen.time', percentile(times, 0.5), 'ms');
  report('screen.memory', (peak - before) / MB, 'MB');
}

/** The screen of a laptop with its windows, as pixels in the requested size. */
function drawnScreen(onDrawn: () => void): ShellScreen {
  const display = {
    size: { width: 1512, height: 982 },
    scaleFactor: 2,
    workArea: { x: 0, y: 0, width: 1512, height: 982 },
  };
  const ids = ['screen:1', ...Array.from({ length: WINDOWS }, (_, index) => `window:${index + 1}`)];
  return {
    async getSources({ types, thumbnailSize: { width, height } }) {
      const sources: ShellCaptureSource[] = ids
        .filter((id) => types.some((type) => id.startsWith(type)))
        .map((id) => ({ id, name: id, thumbnail: drawImage(width, height) }));
      onDrawn();
      return sources;
    },
    getAllDisplays: () => [display],
    getPrimaryDisplay: () => display,
  };
}

function drawImage(width: number, height: number): ShellImage {
  const pixels = Buffer.alloc(width * height * BYTES_PER_PIXEL, 0x7f);
  const image = {
    isEmpty: () => false,
    getSize: () => ({ width, height }),
    resize: () => image,
    toJPEG: () => Buffer.from(pixels.subarray(0, JPEG_BYTES)),
    toDataURL: () => '',
  };
  return image as unknown as ShellImage;
}
