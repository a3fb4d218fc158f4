/*
 * Sends the windows of a recording to a model in order, and collects what was heard, the cost and
 * the number of failures. Each window gets its context from a capture session, and its result is
 * committed to that session before the next one starts. The windows therefore can't run in
 * parallel or out of order.
 */
import { createFusedCaptureSession } from '../../agent/asr/context/fusedCaptureSession.ts';
import type { AsrUtterance } from '../../agent/asr/types.ts';
import type { MeetingId } from '../../shared/ids.ts';
import type { OpenedDump } from '../recordings/captureDumpReader.ts';
import type { ReplayWindow } from './replayWindow.ts';
import { isNamed } from './speakerLabels.ts';

export interface ReplayedDump {
  readonly utterances: readonly AsrUtterance[];
  /** The engineer's name, according to the recording. */
  readonly selfName: string | undefined;
  readonly costUsd: number;
  /**
   * The windows that the limit selects, even those not reached after a stop. If the third of ten
   * fails and ends the run, this is 10 and `erroredWindows` is 1.
   */
  readonly windows: number;
  readonly erroredWindows: number;
}

interface ReplayDumpOptions {
  readonly limit: number;
  /** Continue after a failed window. Later windows then don't know what was said in it. */
  readonly skipsFailures: boolean;
}

/** Transcribes a recorded meeting again, with the live path's memory of what was said before. */
export async function replayDump(
  dump: OpenedDump,
  meetingId: MeetingId,
  replay: ReplayWindow,
  { limit, skipsFailures }: ReplayDumpOptions,
): Promise<ReplayedDump> {
  const session = createFusedCaptureSession();
  const utterances: AsrUtterance[] = [];
  let selfName: string | undefined;
  let costUsd = 0;
  let erroredWindows = 0;
  const windows = dump.windows.slice(0, limit);
  for (const [index, window] of windows.entries()) {
    const row = dump.read(window);
    const { audioWavBase64, frameJpegBase64, windowStartMs, names } = row;
    // A window without a name keeps the last one known. Windows before the first name are sent
    // without it.
    selfName = row.selfName || selfName;
    // Asked for before this window is committed, so it rests on the earlier windows.
    const context = session.windowContext(meetingId, windowStartMs, names);
    const replayed = await replay({
      ...context,
      audioWavBase64,
      windowStartMs,
      ...(frameJpegBase64 ? { frameJpegBase64 } : {}),
      ...(selfName ? { selfName } : {}),
    });
    // Added before the check for a failure, because a failed window can have a cost too.
    costUsd += replayed.costUsd;
    // Counts against the whole recording, not the limit: the first of 5 selected from 90 shows as
    // 1/90.
    const place = `── window ${index + 1}/${dump.windows.length}`;
    if (!replayed.result) {
      erroredWindows += 1;
      console.log(`${place} ERROR: ${replayed.failure.slice(0, 160)}`);
      // Stopping isn't an error for the caller: what was heard so far is still returned, with the
      // failure counted.
      if (!skipsFailures) break;
      continue;
    }
    const { utterances: heard, detect } = replayed.result;
    const price = replayed.usage ? ` $${replayed.costUsd.toFixed(5)}` : '';
    const named = heard.filter(({ speaker }) => isNamed(speaker)).length;
    console.log(`${place} (${replayed.ms}ms)${price} utts=${heard.length} named=${named}`);
    for (const { speaker, isZarn, text } of heard) {
      console.log(`   [${speaker}${isZarn ? ' /self' : ''}] ${text}`);
    }
    utterances.push(...heard);
    session.commitWindow(meetingId, heard, detect);
  }
  return { utterances, selfName, costUsd, windows: windows.length, erroredWindows };
}
