import { CHANNELS, MICROPHONE, SAMPLE_RATE } from './format.ts';

const HEADER_BYTES = 44;

/** Returns the same as `wavFile`, in base64. */
export function wavBase64(heard: Int16Array, isRoom = false): string {
  return toBase64(wavFile(heard, isRoom));
}

/**
 * Returns the interleaved samples as a 16-bit PCM WAV file. In a room, a single microphone picks up
 * everybody. As the second of two channels it would mark all of them as the engineer, so it is sent as
 * a single channel.
 */
export function wavFile(heard: Int16Array, isRoom = false): Uint8Array {
  const channels = isRoom ? 1 : CHANNELS;
  const samples = isRoom ? heard.filter((_, at) => at % CHANNELS === MICROPHONE) : heard;
  const file = new Uint8Array(HEADER_BYTES + samples.length * 2);
  const view = new DataView(file.buffer);
  const text = (at: number, value: string): void => {
    for (let index = 0; index < value.length; index++) file[at + index] = value.charCodeAt(index);
  };
  text(0, 'RIFF');
  view.setUint32(4, file.length - 8, true);
  text(8, 'WAVEfmt ');
  view.setUint32(16, 16, true);
  view.setUint16(20, 1, true);
  view.setUint16(22, channels, true);
  view.setUint32(24, SAMPLE_RATE, true);
  view.setUint32(28, SAMPLE_RATE * channels * 2, true);
  view.setUint16(32, channels * 2, true);
  view.setUint16(34, 16, true);
  text(36, 'data');
  view.setUint32(40, samples.length * 2, true);
  new Int16Array(file.buffer, HEADER_BYTES).set(samples);
  return file;
}

/** The browser's own way takes no time, and Node, which runs tests of this page, doesn't have it yet. */
export function toBase64(bytes: Uint8Array & { toBase64?(): string }): string {
  if (bytes.toBase64) return bytes.toBase64();
  const parts: string[] = [];
  // The number of arguments in a call is limited.
  for (let start = 0; start < bytes.length; start += 0x8000) {
    parts.push(String.fromCharCode(...bytes.subarray(start, start + 0x8000)));
  }
  return btoa(parts.join(''));
}
