import type { MeetingId } from '../../shared/ids.ts';
import { toJson } from '../../shared/longTexts.ts';
import { createLineFiles } from './lineFiles.ts';

/** Writes every live window to disk, in one file of JSON lines per meeting. */
export interface CaptureDump {
  readonly dir: string;
  /** Writes one row at a time, in the order of the calls. A failed row doesn't hold up the others. */
  append(meetingId: MeetingId, row: object): Promise<void>;
}

export function createCaptureDump(
  dir: string,
  writeLine?: Parameters<typeof createLineFiles>[1],
): CaptureDump {
  const files = createLineFiles(dir, writeLine);
  return {
    dir,
    append(meetingId, row) {
      const line = toJson(row, '\n');
      return files.append(meetingId, () => line);
    },
  };
}
