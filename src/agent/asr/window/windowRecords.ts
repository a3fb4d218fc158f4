import type { CaptureDump } from '../../../data/recording/captureDump.ts';
import { errorText } from '../../../shared/errors.ts';
import type { MeetingId } from '../../../shared/ids.ts';
import { captureDumpEnabled } from '../../../trust/recordingSwitches.ts';
import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import type { AsrUtterance, AsrWindowInput, FusedDetect } from '../types.ts';
import { buildDumpRow, type DumpDetectNegative } from './dumpRow.ts';

export interface KeptOutcome {
  readonly utterances: readonly AsrUtterance[];
  readonly detect?: FusedDetect | undefined;
  readonly detectNegative?: DumpDetectNegative | undefined;
}

/**
 * What a development build keeps of live windows. Nothing here is waited for, and no failure reaches
 * the window.
 */
export interface WindowRecords {
  /**
   * Called before the model: a call that never returns is on record all the same, and one that returns
   * late doesn't bring back the meeting before. Gives what takes the outcome.
   */
  keepInput(captureMeetingId: MeetingId, window: AsrWindowInput): (outcome: KeptOutcome) => void;
}

export function createWindowRecords({
  captureDump,
  frameStore,
  env,
}: Pick<LiveAsrDeps, 'captureDump' | 'frameStore' | 'env'>): WindowRecords {
  let isFailureTold = false;
  const append = async (...row: Parameters<CaptureDump['append']>): Promise<void> => {
    try {
      await captureDump.append(...row);
    } catch (error) {
      if (isFailureTold) return;
      isFailureTold = true;
      console.error(
        `[KELVO Desktop] capture-dump append FAILED (corpus may be incomplete): ${errorText(error)}`,
      );
    }
  };

  return {
    keepInput(captureMeetingId, window) {
      // Frames that are read from the screen until the next window belong to this meeting too.
      frameStore.setMeeting(captureMeetingId);
      const { frameJpegBase64, windowStartMs } = window;
      frameStore.persist('detect', frameJpegBase64, windowStartMs).catch(() => undefined);
      if (!captureDumpEnabled(env)) return () => undefined;
      void append(captureMeetingId, buildDumpRow(window, undefined, undefined, 'raw'));
      return ({ detect, utterances, detectNegative }) => {
        const row = buildDumpRow(window, detect, utterances, 'final', detectNegative);
        // Writing down minutes of sound again takes its time: the page gets its answer first.
        setImmediate(() => void append(captureMeetingId, row));
      };
    },
  };
}
