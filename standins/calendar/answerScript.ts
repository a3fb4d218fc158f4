/*
 * Recognises by phrases in the script what it asks for, and answers in text from the sample
 * events. The order of the checks matters: first the recurring series, then a script without a
 * lookup id, which counts as a request for a range of days, and last a single event's organizer or
 * attendees.
 */
import { RECORD_SEP, UNIT_SEP } from '../../src/data/outlookBridge/scripts.ts';
import { localMidnight } from '../../src/shared/localTime.ts';
import { orderService, type SampleEvent, singleEvents } from './sampleCalendar.ts';

/**
 * Returns the calendar client's answer to one of the program's scripts. Throws for an unknown event.
 */
export function answerScript(script: string, now = new Date()): string {
  const events = singleEvents(now);
  // Kept apart from `events`, so a range answer leaves the series out.
  const series = orderService(now);
  if (script.includes('is recurring')) return record(masterFields(series));
  const asked = /set lookupId to "(.*)"/.exec(script)?.[1];
  if (asked === undefined) {
    // `(0 * days)` and `(7 * days)` give 0 and 7. Without either, both are 0 and the range is
    // empty.
    const [from = 0, to = 0] = [...script.matchAll(/\((-?\d+) \* days\)/g)].map(([, days]) =>
      Number(days),
    );
    // An event that starts exactly at `end` is not included.
    const [start, end] = [localMidnight(now, from), localMidnight(now, to)];
    return events
      .filter((event) => event.start >= start && event.start < end)
      .map((event) => record(eventFields(event)))
      .join('');
  }
  const event = [series, ...events].find(({ id }) => id === asked);
  if (!event) {
    throw new Error(
      `execution error: Microsoft Outlook got an error: Can’t get calendar event 1 whose id = ${asked}. Invalid index. (-1719)`,
    );
  }
  if (script.includes('organizer of')) return addressOf(event.organizer.name);
  return event.attendees.map(({ name }) => `${lastNameFirst(name)}${UNIT_SEP}`).join('');
}

function record(fields: readonly (string | number)[]): string {
  return fields.join(UNIT_SEP) + RECORD_SEP;
}

function eventFields({ id, title, start, minutes, isAllDay, text }: SampleEvent) {
  const end = new Date(start.getTime() + minutes * 60_000);
  const times = [start, end].flatMap((time) => [
    ...dayFields(time),
    time.getHours(),
    time.getMinutes(),
    time.getSeconds(),
  ]);
  return [id, title, ...times, isAllDay ? 1 : 0, text];
}

/** It started two months ago and continues. */
function masterFields({ id, title, start, minutes, text }: SampleEvent) {
  // `Date` carries over: in January, month -2 is November of the year before, and 30 April leads
  // to 1 or 2 March.
  const first = new Date(start.getFullYear(), start.getMonth() - 2, start.getDate());
  const clock = [start.getHours(), start.getMinutes(), minutes];
  const noWeekdays = Array<number>(7).fill(0);
  const noEnd = ['none', 0, 0, 0, 0];
  return [
    id,
    title,
    0,
    ...clock,
    'daily',
    1,
    ...dayFields(first),
    ...noWeekdays,
    0,
    0,
    0,
    ...noEnd,
    text,
  ];
}

function dayFields(time: Date): number[] {
  // `getMonth` counts from 0.
  return [time.getFullYear(), time.getMonth() + 1, time.getDate()];
}

/** The way a company's address book lists people. */
function lastNameFirst(name: string): string {
  // "First Last" becomes "Last, First".
  return name.split(' ').toReversed().join(', ');
}

function addressOf(name: string): string {
  return `${name.replace(' ', '.')}@kelvo.example`;
}
