import type { MeetingId } from '../../../shared/ids.ts';
import type { RunAsrWindowDeps } from './runAsrWindow.ts';
import type { LiveAsrWindowReply, LiveAsrWindowRequest } from './windowRequest.ts';

/** A window for which there is a key, with everything that both paths need. */
export interface AcceptedWindow {
  readonly request: LiveAsrWindowRequest;
  /** The meeting's id, or "unknown". Everything that belongs to a capture is stored under it. */
  readonly captureMeetingId: MeetingId;
  /** Spellings of names known for the meeting. */
  readonly names: readonly string[];
  /** Whether nobody can be heard. Then no model is asked. */
  readonly isSilent: boolean;
  /** Whether the speech is transcribed on this machine. */
  readonly isLocal: boolean;
  /** Only set if OpenAI transcribes. */
  readonly openaiApiKey?: string | undefined;
  /** Everything that the orchestrator needs for this window, except the service. */
  readonly run: Omit<RunAsrWindowDeps, 'asrService'>;
}

/** One of the two paths for an accepted window: a transcript alone, or a transcript with a verdict. */
export type WindowPath = (window: AcceptedWindow) => Promise<LiveAsrWindowReply>;
