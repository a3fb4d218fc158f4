import { localDay } from '../../shared/localTime.ts';
import { type BridgeCalendarEvent, byStart } from './calendarEvent.ts';

/**
 * The client's own events and those worked out from rules as one list, earliest first. Of two with one
 * title on one local day the first is kept: the client's copy knows of moves and edits.
 */
export function mergeOccurrences(
  materialized: readonly BridgeCalendarEvent[],
  expanded: readonly BridgeCalendarEvent[],
): BridgeCalendarEvent[] {
  const kept = new Map<string, BridgeCalendarEvent>();
  for (const event of [...materialized, ...expanded]) {
    const key = `${localDay(new Date(event.startAt))} ${event.title.trim().toLowerCase()}`;
    if (!kept.has(key)) kept.set(key, event);
  }
  return [...kept.values()].toSorted(byStart);
}
