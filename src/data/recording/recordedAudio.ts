import { constants } from 'node:fs';
import { open } from 'node:fs/promises';

import { buildWavHeader, WAV_HEADER_BYTES } from '../../shared/encodeWav.ts';
import { createGrowingFile, writeWhole } from './growingFile.ts';
import { RECORD_CHANNELS, RECORD_FRAME_BYTES, RECORD_SAMPLE_RATE } from './recordingFormat.ts';

/**
 * The audio of a recording. After each piece it is a complete WAV file, even if the program crashes.
 */
export interface RecordedAudio {
  /** How long it plays, including pieces that are still being written. */
  readonly ms: number;
  append(samples: Uint8Array): Promise<void>;
  close(): Promise<void>;
}

/** Continues after the audio that the file already contains. */
export async function openRecordedAudio(path: string): Promise<RecordedAudio> {
  const file = await open(path, constants.O_RDWR | constants.O_CREAT);
  const { size } = await file.stat();
  const held = Math.max(0, size - WAV_HEADER_BYTES);
  const pieces = createGrowingFile(file, WAV_HEADER_BYTES + held - (held % RECORD_FRAME_BYTES));
  const dataBytes = () => pieces.end - WAV_HEADER_BYTES;
  const writeHeader = () =>
    writeWhole(file, buildWavHeader(RECORD_SAMPLE_RATE, RECORD_CHANNELS, dataBytes()), 0);
  const close = () => file.close().catch(() => undefined);
  try {
    await writeHeader();
  } catch (error) {
    await close();
    throw error;
  }
  return {
    get ms() {
      return (dataBytes() / RECORD_FRAME_BYTES / RECORD_SAMPLE_RATE) * 1000;
    },
    async append(samples) {
      await pieces.append(samples);
      await writeHeader();
    },
    async close() {
      // The headers for two pieces may have been written in the wrong order.
      await writeHeader().catch(() => undefined);
      await close();
    },
  };
}
