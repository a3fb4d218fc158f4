import { compareTexts, cutText } from '../../shared/text.ts';

/** An event in the engineer's calendar. Its fields are in the order in which they are served. */
export interface BridgeCalendarEvent {
  /** The client's number, or "series::start" for an occurrence of a series. */
  readonly id: string;
  readonly title: string;
  /** ISO 8601 in UTC with milliseconds, like the end. */
  readonly startAt: string;
  readonly endAt: string;
  readonly isAllDay: boolean;
  /** Whether there is a link to join. */
  readonly isOnlineMeeting: boolean;
  readonly onlineMeetingUrl: string | null;
  /** Only set on occurrences that were calculated from the series' rule. */
  readonly seriesMasterId: string | null;
  /** Always empty, like the organiser, because reading them for each event in a list takes too long. */
  readonly attendeeEmails: readonly string[];
  readonly organizerEmail: string | null;
  readonly bodyPreview: string;
  readonly webLink: string | null;
}

export const PREVIEW_MAX_CHARS = 500;

/** What differs from event to event. */
interface EventContent {
  readonly id: string;
  readonly title: string;
  readonly start: Date;
  readonly end: Date;
  readonly isAllDay: boolean;
  readonly seriesMasterId: string | null;
  readonly body: string;
}

export function toCalendarEvent(content: EventContent): BridgeCalendarEvent {
  const joinUrl = extractJoinUrl(content.body);
  return {
    id: content.id,
    title: content.title || '(untitled event)',
    startAt: content.start.toISOString(),
    endAt: content.end.toISOString(),
    isAllDay: content.isAllDay,
    isOnlineMeeting: joinUrl !== null,
    onlineMeetingUrl: joinUrl,
    seriesMasterId: content.seriesMasterId,
    attendeeEmails: [],
    organizerEmail: null,
    bodyPreview: cutText(content.body, PREVIEW_MAX_CHARS),
    webLink: null,
  };
}

/** In order of priority, since an invitation may mention a second way to join. */
const JOIN_LINKS = [
  /https:\/\/teams\.microsoft\.com\/l\/meetup-join\/[^\s<>"')]+/i,
  /https:\/\/(?:[\w.-]+\.)?zoom\.us\/j\/[^\s<>"')]+/i,
  /https:\/\/meet\.google\.com\/[^\s<>"')]+/i,
];

/** Returns the link to join an online meeting, as written in the event's text. */
export function extractJoinUrl(body: string | null | undefined): string | null {
  for (const link of JOIN_LINKS) {
    const found = link.exec(body ?? '');
    if (found) return found[0];
  }
  return null;
}

export function byStart(a: BridgeCalendarEvent, b: BridgeCalendarEvent): number {
  return compareTexts(a.startAt, b.startAt);
}
