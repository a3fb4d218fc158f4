import type { RunBounds } from './extension/extensionRun.ts';

/** The page of a run, with the browser's toolbar above it. */
const WINDOW = { width: 1440, height: 990 };

/** Returns the bounds of a window in the middle of the screen, where the engineer can watch the run. */
export function browseWindowBounds(workArea: {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}): RunBounds {
  const width = Math.min(WINDOW.width, workArea.width);
  const height = Math.min(WINDOW.height, workArea.height);
  return {
    left: workArea.x + Math.round((workArea.width - width) / 2),
    top: workArea.y + Math.round((workArea.height - height) / 2),
    width,
    height,
  };
}
