import { type BridgeCalendarEvent, toCalendarEvent } from './calendarEvent.ts';
import { leadingInteger, parseRecords } from './parseCalendar.ts';

/** A recurring series with its rule. Times are in the engineer's time zone. */
export interface RecurringMaster {
  readonly masterId: string;
  readonly title: string;
  readonly isAllDay: boolean;
  readonly startHour: number;
  readonly startMinute: number;
  readonly durationMin: number;
  /**
   * "daily", "weekly", "absolute monthly", "relative monthly", "absolute yearly" or another yearly
   * type.
   */
  readonly type: string;
  /** At least 1. */
  readonly interval: number;
  readonly recStartY: number;
  /** Starting at 1. */
  readonly recStartMo: number;
  readonly recStartD: number;
  /** Sunday first. */
  readonly daysOfWeek: readonly boolean[];
  /** 1 to 4, or 5 for the last such weekday of the month. */
  readonly ordinal: number;
  readonly endType: 'count' | 'date' | 'none';
  readonly endCount: number;
  readonly endY: number;
  readonly endMo: number;
  readonly endD: number;
  readonly body: string;
}

const MASTER_FIELDS = 27;

export function parseMastersOutput(raw: string | null | undefined): RecurringMaster[] {
  return parseRecords(raw, MASTER_FIELDS).map((fields) => {
    const number = (index: number) => leadingInteger(fields[index]);
    const endType = fields[21];
    return {
      masterId: fields[0] ?? '',
      title: fields[1] ?? '',
      isAllDay: fields[2] === '1',
      startHour: number(3),
      startMinute: number(4),
      durationMin: number(5),
      type: fields[6] ?? '',
      interval: Math.max(number(7), 1),
      recStartY: number(8),
      recStartMo: number(9),
      recStartD: number(10),
      daysOfWeek: fields.slice(11, 18).map((flag) => flag === '1'),
      ordinal: number(19),
      endType: endType === 'count' || endType === 'date' ? endType : 'none',
      endCount: number(22),
      endY: number(23),
      endMo: number(24),
      endD: number(25),
      body: fields[26] ?? '',
    };
  });
}

/**
 * Returns the occurrences that start within the window, in order. Each is at the series' time of day.
 */
export function expandRecurrenceRule(
  master: RecurringMaster,
  winStart: Date,
  winEnd: Date,
): BridgeCalendarEvent[] {
  const { endType } = master;
  const maxCount = endType === 'count' ? master.endCount : Infinity;
  const lastDay = endType === 'date' ? dayOf(master.endY, master.endMo, master.endD) : Infinity;

  const occurrences: BridgeCalendarEvent[] = [];
  for (const { day, count } of occurrencesFrom(master, dayNumber(winStart), winEnd)) {
    if (day > lastDay || count > maxCount) break;
    const start = new Date(1970, 0, 1 + day, master.startHour, master.startMinute);
    if (start >= winEnd) break;
    if (start >= winStart) occurrences.push(buildOccurrence(master, start));
  }
  return occurrences;
}

function buildOccurrence(master: RecurringMaster, start: Date): BridgeCalendarEvent {
  return toCalendarEvent({
    id: `${master.masterId}::${start.toISOString()}`,
    title: master.title,
    start,
    end: new Date(start.getTime() + master.durationMin * 60_000),
    isAllDay: master.isAllDay,
    seriesMasterId: master.masterId,
    body: master.body,
  });
}

interface Occurrence {
  readonly day: number;
  /** 1 for the first occurrence of the series. */
  readonly count: number;
}

type Occurrences = Generator<Occurrence, void, undefined>;

function occurrencesFrom(master: RecurringMaster, fromDay: number, winEnd: Date): Occurrences {
  switch (master.type) {
    case 'daily':
      return daily(master, fromDay);
    case 'weekly':
      return weekly(master, fromDay);
    default:
      return byMonths(master, fromDay, winEnd.getFullYear());
  }
}

/** No rule is followed further than this from its start. */
const MAX_DAYS = 20_000;
const MAX_PERIODS = 4_000;

function* daily({ interval, ...master }: RecurringMaster, fromDay: number): Occurrences {
  const first = firstDay(master);
  let before = Math.max(Math.ceil((fromDay - first) / interval), 0);
  for (; before * interval < MAX_DAYS; before += 1) {
    yield { day: first + before * interval, count: before + 1 };
  }
}

/** Weeks start on Sunday. The interval is counted from the week in which the series starts. */
function* weekly(master: RecurringMaster, fromDay: number): Occurrences {
  const { interval, daysOfWeek } = master;
  const first = firstDay(master);
  const weekStart = first - weekdayOf(first);
  const enabled = daysOfWeek.flatMap((isEnabled, weekday) => (isEnabled ? [weekday] : []));
  const countUntil = (day: number) => {
    const weeks = Math.floor((day - weekStart) / 7);
    const inThisWeek =
      weeks % interval === 0
        ? enabled.filter((weekday) => weekStart + weeks * 7 + weekday < day).length
        : 0;
    return Math.ceil(weeks / interval) * enabled.length + inThisWeek;
  };

  const from = Math.max(fromDay, first);
  let count = countUntil(from) - countUntil(first);
  const fromWeek = Math.floor((from - weekStart) / 7);
  const firstWeek = Math.ceil(fromWeek / interval) * interval;
  for (let week = firstWeek; week * 7 < MAX_DAYS + 7; week += interval) {
    for (const weekday of enabled) {
      const day = weekStart + week * 7 + weekday;
      if (day < from) continue;
      if (day >= first + MAX_DAYS) return;
      count += 1;
      yield { day, count };
    }
  }
}

/**
 * Covers every rule with one occurrence per month. There are so few that all are counted from the
 * first.
 */
function* byMonths(master: RecurringMaster, fromDay: number, lastYear: number): Occurrences {
  const isMonthly = master.type === 'absolute monthly' || master.type === 'relative monthly';
  const step = isMonthly ? master.interval : master.interval * 12;
  const first = firstDay(master);
  const weekdays = monthlyWeekdays(master.daysOfWeek);
  let count = 0;
  for (let period = 0; period < MAX_PERIODS; period += 1) {
    const months = master.recStartMo - 1 + period * step;
    const year = master.recStartY + Math.floor(months / 12);
    if (year > lastYear + 1) return;
    const month = (months % 12) + 1;
    const date = dateInMonth(master, weekdays, year, month);
    if (date === undefined) continue;
    const day = dayOf(year, month, date);
    // In the first month, the rule's weekday can come before the start.
    if (day < first) continue;
    count += 1;
    if (day >= fromDay) yield { day, count };
  }
}

function dateInMonth(
  master: RecurringMaster,
  weekdays: readonly number[],
  year: number,
  month: number,
): number | undefined {
  if (master.type === 'absolute monthly' || master.type === 'absolute yearly') {
    return master.recStartD <= daysInMonth(year, month) ? master.recStartD : undefined;
  }
  return relativeDayOfMonth(year, month, weekdays, master.ordinal);
}

/**
 * Outlook can also place a series on the first or last day, working day or weekend day of a month. It then
 * sets the flags of all these weekdays, Sunday first.
 */
const KINDS_OF_DAY = ['1111111', '0111110', '1000001'];

/**
 * Returns the weekdays on which a monthly rule can fall, 0 for Sunday. Other combinations of flags count as
 * the first weekday alone.
 */
export function monthlyWeekdays(daysOfWeek: readonly boolean[]): number[] {
  const enabled = daysOfWeek.flatMap((isEnabled, weekday) => (isEnabled ? [weekday] : []));
  const isKind = KINDS_OF_DAY.includes(daysOfWeek.map(Number).join(''));
  return isKind ? enabled : enabled.slice(0, 1);
}

/** Returns the nth day of the month that is one of the weekdays, or the last one if `ordinal` is 5 or more. */
export function relativeDayOfMonth(
  year: number,
  month: number,
  weekdays: readonly number[],
  ordinal: number,
): number | undefined {
  const firstWeekday = weekdayOf(dayOf(year, month, 1));
  const length = daysInMonth(year, month);
  const dates = weekdays
    .map((weekday) => 1 + ((weekday - firstWeekday + 7) % 7))
    .flatMap((first) => [0, 1, 2, 3, 4].map((week) => first + week * 7))
    .filter((date) => date <= length)
    .toSorted((a, b) => a - b);
  return ordinal >= 5 ? dates.at(-1) : dates[ordinal - 1];
}

// Days are numbered from 1 January 1970 on the calendar, so clock changes don't affect their length.

const DAY_MS = 86_400_000;

function dayOf(year: number, month: number, date: number): number {
  return Date.UTC(year, month - 1, date) / DAY_MS;
}

/** Returns the number of the local day at that time. */
function dayNumber(time: Date): number {
  return dayOf(time.getFullYear(), time.getMonth() + 1, time.getDate());
}

function firstDay(master: Pick<RecurringMaster, 'recStartY' | 'recStartMo' | 'recStartD'>): number {
  return dayOf(master.recStartY, master.recStartMo, master.recStartD);
}

function weekdayOf(day: number): number {
  return (((day + 4) % 7) + 7) % 7;
}

function daysInMonth(year: number, month: number): number {
  return new Date(Date.UTC(year, month, 0)).getUTCDate();
}
