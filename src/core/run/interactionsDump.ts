import { setImmediate as nextTurn } from 'node:timers/promises';

import { interactionsDir } from '../../data/recording/corpusRoot.ts';
import { createLineFiles } from '../../data/recording/lineFiles.ts';
import type { Env } from '../../shared/env.ts';
import { toJson } from '../../shared/longTexts.ts';
import { interactionsDumpEnabled } from '../../trust/recordingSwitches.ts';
import type { InteractionRecord } from './interactionRecord.ts';

/** Every surface's records go through one of these, so that no two lines mix. */
export interface InteractionsDump {
  readonly dir: string;
  /**
   * Writes the record behind the earlier ones, or nothing where recording is off. Don't wait for it,
   * and leave the record and all in it as they are.
   */
  append(record: InteractionRecord): Promise<void>;
}

export function createInteractionsDump(env: Env = process.env): InteractionsDump {
  const dir = interactionsDir(env);
  const files = createLineFiles(dir);
  return {
    dir,
    async append(record) {
      // Asked each time: whoever writes holds on to the dump for as long as the program runs.
      if (interactionsDumpEnabled(env)) await files.append(fileOf(record), () => lineOf(record));
    },
  };
}

/** One for each meeting, and one for each day's questions outside of meetings. */
function fileOf({ meetingId, ts }: InteractionRecord): string {
  return meetingId || `no-meeting-${new Date(ts).toISOString().slice(0, 10)}`;
}

const TRACE = '"toolTrace":[';

/** Made call by call: a record can hold megabytes, and its JSON in one go would hold up the program. */
async function lineOf(record: InteractionRecord): Promise<Buffer> {
  // Within a text the quotes would be escaped.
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
