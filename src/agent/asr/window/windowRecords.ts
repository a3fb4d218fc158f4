import type { CaptureDump } from '../../../data/recording/captureDump.ts';
import { errorText } from '../../../shared/errors.ts';
import type { MeetingId } from '../../../shared/ids.ts';
import { captureDumpEnabled } from '../../../trust/recordingSwitches.ts';
import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import type { AsrUtterance, AsrWindowInput, FusedDetect } from '../types.ts';
import { buildDumpRow, type DumpDetectNegative } from './dumpRow.ts';

interface KeptOutcome {
  readonly utterances: readonly AsrUtterance[];
  readonly detect?: FusedDetect | undefined;
  readonly detectNegative?: DumpDetectNegative | undefined;
}

/**
 * Records live windows in a development build. Nothing waits for it, and its failures never reach the
 * window.
 */
export interface WindowRecords {
  /**
   * Call this before the model. That way, a call that never returns is still on record, and one that
   * returns late doesn't bring back the previous meeting. Returns a function that takes the outcome.
   */
  keepInput(captureMeetingId: MeetingId, window: AsrWindowInput): (outcome: KeptOutcome) => void;
}

export function createWindowRecords({
  captureDump,
  frameStore,
  env,
}: Pick<LiveAsrDeps, 'captureDump' | 'frameStore' | 'env'>): WindowRecords {
  let isFailureLogged = false;
  const append = async (...row: Parameters<CaptureDump['append']>): Promise<void> => {
    try {
      await captureDump.append(...row);
    } catch (error) {
      if (isFailureLogged) return;
      isFailureLogged = true;
      console.error(
        `[KELVO Desktop] capture-dump append FAILED (corpus may be incomplete): ${errorText(error)}`,
      );
    }
  };

  return {
    keepInput(captureMeetingId, window) {
      // Frames read from the screen until the next window belong to this meeting too.
      frameStore.setMeeting(captureMeetingId);
      const { frameJpegBase64, windowStartMs } = window;
      frameStore.persist('detect', frameJpegBase64, windowStartMs).catch(() => undefined);
      if (!captureDumpEnabled(env)) return () => undefined;
      void append(captureMeetingId, buildDumpRow(window, undefined, undefined, 'raw'));
      return ({ detect, utterances, detectNegative }) => {
        const row = buildDumpRow(window, detect, utterances, 'final', detectNegative);
        // Writing several minutes of audio takes a while, so the page gets its answer first.
        setImmediate(() => void append(captureMeetingId, row));
      };
    },
  };
}
