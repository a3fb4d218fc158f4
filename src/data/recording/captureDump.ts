import type { MeetingId } from '../../shared/ids.ts';
import { toJson } from '../../shared/longTexts.ts';
import { createLineFiles } from './lineFiles.ts';

/** Every live window on disk, a file of JSON lines for each meeting. */
export interface CaptureDump {
  readonly dir: string;
  /** Rows are written one at a time, in the order of the calls; a failed one holds up no other. */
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
