import { appendFile, mkdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';

import { endTornLine } from '../shared/endTornLine.ts';
import { toJson } from '../shared/longTexts.ts';

/** Every live window on disk, a file of JSON lines for each meeting. */
export interface CaptureDump {
  readonly dir: string;
  /** Rows are written one at a time, in the order of the calls; a failed one holds up no other. */
  append(meetingId: string, row: object): Promise<void>;
}

export function createCaptureDump(
  dir: string,
  writeLine: (file: string, line: string | Buffer) => Promise<void> = appendPrivately,
): CaptureDump {
  let latest = Promise.resolve();
  return {
    dir,
    append(meetingId, row) {
      const file = join(dir, `${meetingId.replace(/[^A-Za-z0-9_-]/g, '_')}.jsonl`);
      const line = toJson(row, '\n');
      const written = latest.then(() => writeLine(file, line));
      latest = written.catch(() => undefined);
      return written;
    },
  };
}

async function appendPrivately(file: string, line: string | Buffer): Promise<void> {
  await mkdir(dirname(file), { recursive: true });
  await endTornLine(file);
  await appendFile(file, line, { mode: 0o600 });
}
