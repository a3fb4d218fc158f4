import { CHANNELS, SAMPLE_RATE } from './format.ts';
import type { RecordedBlock } from './recorderWorklet.ts';

export interface AudioWindow {
  /** Interleaved. */
  readonly samples: Int16Array<ArrayBuffer>;
  /** Epoch milliseconds of the first sample. */
  readonly startMs: number;
  /** One microphone has heard everybody. */
  readonly isRoom?: boolean | undefined;
}

export interface WindowCutter {
  /** Takes what was recorded since the last block. */
  add(block: RecordedBlock): void;
  /** Hands on what has gathered, before the window is full. */
  cut(): void;
  /** The newest part of the window that is gathering, at most this long. */
  recent(seconds: number): Int16Array<ArrayBuffer>;
}

/** A sample clock that is further behind than this has missed a sleep of the machine. */
const MAX_LAG_MS = 1000;

const msOf = (samples: number): number => (samples / CHANNELS / SAMPLE_RATE) * 1000;

/** Cuts a stream of samples into windows of one length, so that each sample is in exactly one. */
export function createWindowCutter(options: {
  windowMs: number;
  onWindow: (window: AudioWindow) => void;
  /** Told of each piece at once, with the start of the window that it will be a part of. */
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
      for (let taken = 0; taken < samples.length;) {
        if (filled === 0 || startMs === undefined) {
          const measured = endMs - msOf(samples.length - taken);
          // Never back: a window that begins before the end of the last one would mix up their lines.
          if (startMs === undefined || measured - startMs > MAX_LAG_MS) startMs = measured;
        }
        const part = samples.subarray(taken, taken + length - filled);
        gathered.set(part, filled);
        onPiece?.({ samples: part, startMs });
        filled += part.length;
        taken += part.length;
        if (filled === length) cut();
      }
    },
    cut,
    recent(seconds) {
      const wanted = Math.round(seconds * SAMPLE_RATE) * CHANNELS;
      return gathered.slice(Math.max(0, filled - wanted), filled);
    },
  };
}
