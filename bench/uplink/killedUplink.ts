/*
 * Emits card events without awaiting them and awaits a pass of the uplink at every twentieth,
 * starting with the first. The loop has no end of its own.
 */
import { join } from 'node:path';

import { createTelemetry } from '../../src/core/telemetry/eventLog.ts';
import { openUplink } from './openUplink.ts';

/** Writes events and sends them, over and over, until the process is killed. */
async function workUntilKilled(folder: string, webAppUrl: string): Promise<void> {
  const uplink = openUplink(folder, webAppUrl);
  const telemetry = createTelemetry(join(folder, 'telemetry'));
  process.send?.('at work');
  for (let n = 0; ; n += 1) {
    // The process id tells apart the cards of successive processes that write to one folder.
    const cardId = `${process.pid}-${n}`;
    void telemetry.emit({ kind: 'card_event', action: 'surfaced', cardId });
    if (n % 20 === 0) await uplink.drainNow();
  }
}

const [, , folder = '', webAppUrl = ''] = process.argv;
void workUntilKilled(folder, webAppUrl);
