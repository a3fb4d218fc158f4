import { compareTexts, cutText } from '../../shared/text.ts';

/** An event of the engineer's calendar. Its fields stand in the order in which they are served. */
export interface BridgeCalendarEvent {
  /** The client's number; for an occurrence of a series "series::start". */
  readonly id: string;
  readonly title: string;
  /** ISO 8601 in UTC with milliseconds, as the end is. */
  readonly startAt: string;
  readonly endAt: string;
  readonly isAllDay: boolean;
  /** There is a link to join by. */
  readonly isOnlineMeeting: boolean;
  readonly onlineMeetingUrl: string | null;
  /** Set only on occurrences that were worked out from the series' rule. */
  readonly seriesMasterId: string | null;
  /** Always empty, as the organiser is: reading them for each event of a list takes too long. */
  readonly attendeeEmails: readonly string[];
  readonly organizerEmail: string | null;
  readonly bodyPreview: string;
  readonly webLink: string | null;
}

const PREVIEW_MAX_CHARS = 500;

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

/** In the order in which they are looked for: an invitation may name a second way to join. */
const JOIN_LINKS = [
  /https:\/\/teams\.microsoft\.com\/l\/meetup-join\/[^\s<>"')]+/i,
  /https:\/\/(?:[\w.-]+\.)?zoom\.us\/j\/[^\s<>"')]+/i,
  /https:\/\/meet\.google\.com\/[^\s<>"')]+/i,
];

/** The link by which an online meeting is joined, as it stands in the event's text. */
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
