import type { MeetingId } from '../../../shared/ids.ts';
import type { RunAsrWindowDeps } from './runAsrWindow.ts';
import type { LiveAsrWindowReply, LiveAsrWindowRequest } from './windowRequest.ts';

/** A window that passed the key gates, with what both ways through the program need. */
export interface AcceptedWindow {
  readonly request: LiveAsrWindowRequest;
  /** The meeting's id, or "unknown": what belongs to a capture is kept under it. */
  readonly captureMeetingId: MeetingId;
  /** Name spellings known for the meeting. */
  readonly names: readonly string[];
  /** The speech is understood on this machine. */
  readonly isLocal: boolean;
  /** Only when OpenAI transcribes. */
  readonly openaiApiKey?: string | undefined;
  /** What the orchestrator gets for this window, the service aside. */
  readonly run: Omit<RunAsrWindowDeps, 'asrService'>;
}

/** One of the two ways of an accepted window: a transcript alone, or one with a detect verdict. */
export type WindowPath = (window: AcceptedWindow) => Promise<LiveAsrWindowReply>;
