import type { MeetingId, UserId } from '../../../shared/ids.ts';
import { asRecord, meetingIdOf, textField, textsOf, userIdOf } from '../../../shared/input.ts';
import type { FailureClass } from '../../../shared/llmErrors.ts';
import type { AsrUtterance, FusedDetect } from '../types.ts';

/** One window of a capture as the page sends it, read field by field. */
export interface LiveAsrWindowRequest {
  /** Identifies the window in telemetry. */
  readonly requestId?: string | undefined;
  readonly userId?: UserId | undefined;
  readonly meetingId?: MeetingId | undefined;
  readonly audioWavBase64: string;
  readonly frameJpegBase64?: string | undefined;
  readonly frameAgeMs?: number | undefined;
  /** People in the meeting, as far as the page knows. */
  readonly names: readonly string[];
  /** Epoch milliseconds of the first sample. */
  readonly windowStartMs: number;
  /** The engineer's name as the page knows it. */
  readonly selfName?: string | undefined;
  /** Titles of the cards that the page already shows. */
  readonly alreadySurfacedTitles: readonly string[];
  /** An earlier page has already asked for this window and may not have received the answer. */
  readonly isAskedAgain: boolean;
}

export type LiveAsrWindowReply =
  | {
      readonly ok: true;
      readonly utterances: readonly AsrUtterance[];
      /** Only set by the fused path. The page passes it on to the run that it starts. */
      readonly detect?: FusedDetect & { readonly windowStartMs: number };
      /** Set if the model didn't answer. Without it, an empty list means that nobody spoke. */
      readonly modelFailure?: FailureClass;
      /** Set if nobody can be heard. No model was asked, so this doesn't show that one answers. */
      readonly isSilent?: true;
      /**
       * Set if lines can't be stored at the moment, for example because the disk is full. They wait in
       * the program.
       */
      readonly isMemoryBehind?: boolean;
    }
  | { readonly ok: false; readonly error: string };

export function readWindowRequest(input: unknown): LiveAsrWindowRequest {
  const { frameAgeMs, windowStartMs, names, alreadySurfacedTitles, isAskedAgain } = asRecord(input);
  return {
    requestId: textField(input, 'requestId'),
    userId: userIdOf(input),
    meetingId: meetingIdOf(input),
    audioWavBase64: textField(input, 'audioWavBase64') ?? '',
    frameJpegBase64: textField(input, 'frameJpegBase64') || undefined,
    frameAgeMs: typeof frameAgeMs === 'number' ? frameAgeMs : undefined,
    names: textsOf(names),
    windowStartMs: Number.isFinite(windowStartMs) ? (windowStartMs as number) : Date.now(),
    selfName: textField(input, 'selfName')?.trim() || undefined,
    alreadySurfacedTitles: textsOf(alreadySurfacedTitles),
    isAskedAgain: isAskedAgain === true,
  };
}
