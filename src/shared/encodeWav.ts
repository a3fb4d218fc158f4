export const WAV_HEADER_BYTES = 44;

export interface PcmAudio {
  /** Interleaved by channel. */
  readonly samples: Int16Array;
  readonly sampleRate: number;
  readonly channels: number;
}

/** Returns the header of a 16-bit PCM WAV file with this many bytes of samples. */
export function buildWavHeader(sampleRate: number, channels: number, dataBytes: number): Buffer {
  const header = Buffer.alloc(WAV_HEADER_BYTES);
  header.write('RIFF', 0, 'latin1');
  header.writeUInt32LE(36 + dataBytes, 4);
  header.write('WAVEfmt ', 8, 'latin1');
  header.writeUInt32LE(16, 16);
  header.writeUInt16LE(1, 20); // PCM
  header.writeUInt16LE(channels, 22);
  header.writeUInt32LE(sampleRate, 24);
  header.writeUInt32LE(sampleRate * channels * 2, 28);
  header.writeUInt16LE(channels * 2, 32);
  header.writeUInt16LE(16, 34);
  header.write('data', 36, 'latin1');
  header.writeUInt32LE(dataBytes, 40);
  return header;
}

/** Returns the audio as the bytes of a 16-bit PCM WAV file. */
export function encodeWav({ samples, sampleRate, channels }: PcmAudio): Buffer {
  const { buffer, byteOffset, byteLength } = samples;
  return Buffer.concat([
    buildWavHeader(sampleRate, channels, byteLength),
    new Uint8Array(buffer, byteOffset, byteLength),
  ]);
}
