import { setImmediate as nextTurn } from 'node:timers/promises';

import { interactionsDir } from '../../data/recording/corpusRoot.ts';
import { createLineFiles } from '../../data/recording/lineFiles.ts';
import type { Env } from '../../shared/env.ts';
import { toJson } from '../../shared/longTexts.ts';
import { interactionsDumpEnabled } from '../../trust/recordingSwitches.ts';
import type { InteractionRecord } from './interactionRecord.ts';

/** Every surface's records go through one of these, so that lines never mix. */
export interface InteractionsDump {
  readonly dir: string;
  /**
   * Writes the record after the earlier ones, or does nothing if recording is off. Don't wait for it,
   * and don't change the record or anything in it afterwards.
   */
  append(record: InteractionRecord): Promise<void>;
}

export function createInteractionsDump(env: Env = process.env): InteractionsDump {
  const dir = interactionsDir(env);
  const files = createLineFiles(dir);
  return {
    dir,
    async append(record) {
      // Checked each time, because the dump exists for as long as the program runs.
      if (interactionsDumpEnabled(env)) await files.append(fileOf(record), () => lineOf(record));
    },
  };
}

/** There is one file per meeting, and one per day for questions outside meetings. */
function fileOf({ meetingId, ts }: InteractionRecord): string {
  return meetingId || `no-meeting-${new Date(ts).toISOString().slice(0, 10)}`;
}

const TRACE = '"toolTrace":[';

/**
 * Converts one call at a time: a record can contain megabytes, and converting all of it in one go would
 * block the program.
 */
async function lineOf(record: InteractionRecord): Promise<Buffer> {
  // Inside a string, the quotes would be escaped.
  const [before = '', after = ''] = JSON.stringify({ ...record, toolTrace: [] }).split(TRACE);
  const parts = [Buffer.from(before + TRACE)];
  for (const call of record.toolTrace) {
    const comma = parts.length > 1 ? ',' : '';
    parts.push(Buffer.from(comma), Buffer.from(toJson(call)));
    await nextTurn();
  }
  parts.push(Buffer.from(`${after}\n`));
  return Buffer.concat(parts);
}
