import { localDay } from '../../shared/localTime.ts';
import { type BridgeCalendarEvent, byStart } from './calendarEvent.ts';

/**
 * Returns Outlook's own events and the expanded occurrences as one list, sorted by start. An occurrence is
 * left out if Outlook has an event with its title on that day, which may have been moved or edited. Other
 * events with the same title are merged only if they start together, as when a meeting is in two calendars.
 */
export function mergeOccurrences(
  materialized: readonly BridgeCalendarEvent[],
  expanded: readonly BridgeCalendarEvent[],
): BridgeCalendarEvent[] {
  const titleAndDay = (event: BridgeCalendarEvent) =>
    `${localDay(new Date(event.startAt))} ${titleOf(event)}`;
  const listed = new Set(materialized.map(titleAndDay));
  const others = expanded.filter((event) => !listed.has(titleAndDay(event)));
  const kept = new Map<string, BridgeCalendarEvent>();
  for (const event of [...materialized, ...others]) {
    const key = `${event.startAt} ${titleOf(event)}`;
    if (!kept.has(key)) kept.set(key, event);
  }
  return [...kept.values()].toSorted(byStart);
}

function titleOf({ title }: BridgeCalendarEvent): string {
  return title.trim().toLowerCase();
}
