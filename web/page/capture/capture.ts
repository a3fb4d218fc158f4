import { CHANNELS, SAMPLE_RATE } from './format.ts';
import type { RecordedBlock } from './recorderWorklet.ts';
import type { MeetingSource } from './sources.ts';
import { type AudioWindow, createWindowCutter, type WindowCutter } from './windowCutter.ts';

export interface Capture extends Pick<WindowCutter, 'cut' | 'recent'>, Pick<AudioWindow, 'isRoom'> {
  /** Passes on the last window, whatever its length, and then releases the source. */
  stop(): Promise<void>;
}

export interface CaptureOptions {
  readonly source: MeetingSource;
  readonly windowMs: number;
  /** Called with each piece immediately, and with the start of the window that it belongs to. */
  readonly onPiece: (piece: AudioWindow) => void;
  readonly onWindow: (window: AudioWindow) => void;
  /** How loud each channel is right now, from 0 to 1. */
  readonly onLevels: (farEnd: number, microphone: number) => void;
}

/** Runs in the audio thread, which loads it for each meeting. */
const RECORDER = 'assets/recorderWorklet.js';

/** After this, a meeting can be recorded without a connection. */
export async function prepareCapture(): Promise<void> {
  const reply = await fetch(RECORDER, { cache: 'reload' });
  await reply.text();
}

/** Records both channels of a meeting until it is stopped. */
export async function startCapture(options: CaptureOptions): Promise<Capture> {
  const { source, windowMs, onPiece, onWindow, onLevels } = options;
  // Nobody waits for this sound, and a short delay wakes the processor hundreds of times a second.
  const context = new AudioContext({ sampleRate: SAMPLE_RATE, latencyHint: 'playback' });
  try {
    await context.audioWorklet.addModule(RECORDER);
    await context.resume();
  } catch (error) {
    await context.close();
    throw error;
  }
  const mixer = context.createChannelMerger(CHANNELS);
  const recorder = new AudioWorkletNode(context, 'recorder', {
    channelCount: CHANNELS,
    channelCountMode: 'explicit',
    channelInterpretation: 'discrete',
  });
  // Only nodes connected to the destination run. The recorder's own output is silence.
  mixer.connect(recorder).connect(context.destination);

  const { isRoom } = source;
  const cutter = createWindowCutter({
    windowMs,
    onPiece: (piece) => onPiece({ ...piece, isRoom }),
    onWindow: (window) => onWindow({ ...window, isRoom }),
  });
  // The browser keeps such a node for as long as the page exists, and with its listener the whole
  // meeting.
  const hearing = new AbortController();
  const drained = new Promise<void>((resolve) => {
    const hear = ({ data }: MessageEvent<RecordedBlock | null>): void => {
      if (data === null) {
        resolve();
        return;
      }
      cutter.add(data);
      onLevels(loudness(data.samples, 0), loudness(data.samples, 1));
    };
    recorder.port.addEventListener('message', hear, { signal: hearing.signal });
  });
  recorder.port.start();
  source.connect(context, mixer);

  return {
    isRoom,
    cut: cutter.cut,
    recent: cutter.recent,
    async stop() {
      recorder.port.postMessage('stop');
      // An audio device that hangs must not hold back what has been recorded.
      await Promise.race([drained, new Promise((resolve) => setTimeout(resolve, 2000))]);
      hearing.abort();
      cutter.cut();
      source.stop();
      await context.close();
    },
  };
}

/** Returns the channel's mean level, on a scale that speech mostly fills. */
function loudness(samples: Int16Array, channel: number): number {
  let sum = 0;
  for (let index = channel; index < samples.length; index += CHANNELS) {
    sum += (samples[index] ?? 0) ** 2;
  }
  const level = Math.sqrt(sum / (samples.length / CHANNELS)) / 32768;
  return Math.min(1, Math.max(0, 1 + Math.log10(Math.max(level, 1e-5)) / 2.5));
}
