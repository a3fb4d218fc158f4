import { localDay } from '../../shared/localTime.ts';
import { type BridgeCalendarEvent, byStart } from './calendarEvent.ts';

/**
 * The client's own events and those worked out from rules as one list, earliest first. An occurrence
 * gives way to the client's event of its title on its day, which knows of moves and edits. Otherwise two
 * are one only when they begin together too, as in two calendars: people have two interviews a day.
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
