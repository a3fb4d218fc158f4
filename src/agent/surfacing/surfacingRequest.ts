import type { RecentCard } from '../../data/prompts/recentCards.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import {
  asRecord,
  meetingIdOf,
  recordsOf,
  textField,
  type UnknownRecord,
  userIdOf,
} from '../../shared/input.ts';
import { cutText } from '../../shared/text.ts';
import { readSurfacingTopic, type SurfacingTopic } from './surfacingTopic.ts';

// What the page sends when it requests cards, read field by field.

export interface SurfacingRequest {
  /** Identifies the run in its events. The card's id is derived from it. */
  readonly requestId: string;
  readonly userId?: UserId | undefined;
  readonly meetingId?: MeetingId | undefined;
  /** Not trimmed. */
  readonly transcriptWindow: string;
  /** Passed on unchanged to the prompts, which read it. */
  readonly alreadySurfacedTitles: unknown;
}

/** A regular request from the live view of a capture. */
export interface LiveSurfaceRequest extends SurfacingRequest {
  /** The shared screen changed, but nobody spoke. */
  readonly screenChangeTriggered: boolean;
  /** The capture has just started. */
  readonly captureStartBrief: boolean;
  /** The verdict that came with the window's transcript. */
  readonly detect?: SurfacingTopic | undefined;
  /** When that window started, in epoch milliseconds. Set even if its verdict had no topic. */
  readonly triggerWindowMs?: number | undefined;
  /** The cards on the engineer's screen, newest last. */
  readonly recentCards?: readonly RecentCard[] | undefined;
}

export interface AskKelvoRequest extends SurfacingRequest {
  readonly userQuery: string;
}

export function readLiveSurfaceRequest(input: unknown): LiveSurfaceRequest {
  const { detect, recentCards, screenChangeTriggered, captureStartBrief } = asRecord(input);
  const { windowStartMs } = asRecord(detect);
  const cards = readRecentCards(recentCards);
  return {
    ...readSurfacingRequest(input),
    screenChangeTriggered: screenChangeTriggered === true,
    captureStartBrief: captureStartBrief === true,
    detect: readSurfacingTopic(detect),
    triggerWindowMs: typeof windowStartMs === 'number' ? windowStartMs : undefined,
    recentCards: cards.length > 0 ? cards : undefined,
  };
}

/** Returns the request, or why it is invalid. */
export function readAskKelvoRequest(
  input: unknown,
): AskKelvoRequest | { readonly refused: string } {
  const request = readSurfacingRequest(input);
  const userQuery = textField(input, 'userQuery')?.trim();
  if (!userQuery) return { refused: 'userQuery is required' };
  if (request.transcriptWindow.trim() === '') return { refused: 'transcriptWindow is required' };
  return { ...request, userQuery };
}

function readSurfacingRequest(input: unknown): SurfacingRequest {
  return {
    requestId: textField(input, 'requestId') ?? '',
    userId: userIdOf(input),
    meetingId: meetingIdOf(input),
    transcriptWindow: textField(input, 'transcriptWindow') ?? '',
    alreadySurfacedTitles: asRecord(input)['alreadySurfacedTitles'],
  };
}

const MAX_RECENT_CARDS = 5;
const MAX_CARD_CHARS = 2000;

function readRecentCards(value: unknown): RecentCard[] {
  return recordsOf(value)
    .flatMap((card) => readRecentCard(card) ?? [])
    .slice(-MAX_RECENT_CARDS);
}

function readRecentCard(card: UnknownRecord): RecentCard | undefined {
  const [title, content] = [textField(card, 'title'), textField(card, 'content')];
  if (title === undefined || content === undefined) return undefined;
  const cardId = textField(card, 'cardId')?.trim();
  return { ...(cardId && { cardId }), title, content: cutText(content, MAX_CARD_CHARS) };
}
