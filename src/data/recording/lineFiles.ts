import { join } from 'node:path';

import { appendLine } from '../../shared/appendLine.ts';
import { createQueue } from '../../shared/queue.ts';

export type Line = string | Buffer;

/** Files of lines in one folder, which only their owner can read. */
interface LineFiles {
  /**
   * Creates and writes one line at a time, in the order of the calls. A failed line doesn't hold up the
   * others. `name` becomes the name of the file, whatever it contains.
   */
  append(name: string, makeLine: () => Line | Promise<Line>): Promise<void>;
}

export function createLineFiles(
  dir: string,
  writeLine: (file: string, line: Line) => Promise<void> = appendLine,
): LineFiles {
  const inOrder = createQueue();
  return {
    append(name, makeLine) {
      const file = join(dir, `${name.replace(/[^A-Za-z0-9_-]/g, '_')}.jsonl`);
      return inOrder(async () => writeLine(file, await makeLine()));
    },
  };
}
