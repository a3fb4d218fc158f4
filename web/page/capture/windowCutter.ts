import { CHANNELS, SAMPLE_RATE } from './format.ts';
import type { RecordedBlock } from './recorderWorklet.ts';

export interface AudioWindow {
  /** Interleaved. */
  readonly samples: Int16Array<ArrayBuffer>;
  /** When the first sample was heard, in epoch milliseconds. */
  readonly startMs: number;
  /** A single microphone picked up everybody. */
  readonly isRoom?: boolean | undefined;
}

export interface WindowCutter {
  /** Adds what has been recorded since the last block. */
  add(block: RecordedBlock): void;
  /** Passes on what has been collected, before the window is full. */
  cut(): void;
  /** Returns the most recent part of the incomplete window, at most this long. */
  recent(seconds: number): Int16Array<ArrayBuffer>;
}

/** If the sample clock is further behind than this, the machine has slept. */
const MAX_LAG_MS = 1000;

const msOf = (samples: number): number => (samples / CHANNELS / SAMPLE_RATE) * 1000;

/** Cuts a stream of samples into windows of equal length, so that each sample is in exactly one. */
export function createWindowCutter(options: {
  windowMs: number;
  onWindow: (window: AudioWindow) => void;
  /** Called with each piece immediately, and with the start of the window that it belongs to. */
  onPiece?: (piece: AudioWindow) => void;
}): WindowCutter {
  const { windowMs, onWindow, onPiece } = options;
  const length = Math.max(1, Math.round((windowMs / 1000) * SAMPLE_RATE)) * CHANNELS;
  const gathered = new Int16Array(length);
  let filled = 0;
  let startMs: number | undefined;

  const cut = (): void => {
    if (filled === 0 || startMs === undefined) return;
    const window = { samples: gathered.slice(0, filled), startMs };
    startMs += msOf(filled);
    filled = 0;
    onWindow(window);
  };

  return {
    add({ samples, endMs }) {
      for (let position = 0; position < samples.length;) {
        const measured = endMs - msOf(samples.length - position);
        const lagMs = startMs === undefined ? Infinity : measured - startMs - msOf(filled);
        // What follows a sleep gets a window of its own, or it would seem to have been said before. A
        // shorter gap isn't worth an incomplete window. Never goes back, because a window that starts
        // before the end of the last one would mix up their lines.
        if (startMs === undefined || lagMs > (filled === 0 ? MAX_LAG_MS : windowMs)) {
          cut();
          startMs = measured;
        }
        const part = samples.subarray(position, position + length - filled);
        gathered.set(part, filled);
        onPiece?.({ samples: part, startMs });
        filled += part.length;
        position += part.length;
        if (filled === length) cut();
      }
    },
    cut,
    recent(seconds) {
      const sampleCount = Math.round(seconds * SAMPLE_RATE) * CHANNELS;
      return gathered.slice(Math.max(0, filled - sampleCount), filled);
    },
  };
}
