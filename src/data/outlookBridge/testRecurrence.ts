/*
 * Supplies repeatable random series and windows, and a second, simpler expansion to compare the
 * real one with. The walk takes the days of relative rules from the same functions as the real
 * expansion, so a comparison covers intervals, counts, ends and windows, but not those functions.
 */
import { monthlyWeekdays, relativeDayOfMonth, type RecurringMaster } from './recurrence.ts';

/** Returns the same numbers between 0 and 1 in every run. */
export function seededRandom(seed: number): () => number {
  let state = seed;
  return () => {
    // The product stays below 2^53, so it is exact. The seed must not be 0, or every number would
    // be 0.
    state = (state * 48_271) % 2_147_483_647;
    return state / 2_147_483_647;
  };
}

/** Returns a window of up to three weeks in 2026 or 2027. */
export function randomWindow(random: () => number): { start: Date; end: Date } {
  const day = Math.floor(random() * 730);
  // From 0 to 20 days. A window of length 0 contains nothing.
  const length = Math.floor(random() * 21);
  return { start: new Date(2026, 0, 1 + day), end: new Date(2026, 0, 1 + day + length) };
}

const TYPES = [
  'daily',
  'weekly',
  'absolute monthly',
  'relative monthly',
  'absolute yearly',
  'relative yearly',
];

/** Returns a series that started between 2014 and 2027. */
export function randomMaster(random: () => number): RecurringMaster {
  // Includes the maximum, so upTo(6) gives 0 to 6.
  const upTo = (max: number) => Math.floor(random() * (max + 1));
  const type = TYPES[upTo(TYPES.length - 1)]!;
  // Impossible dates such as 31 February can occur, and both expansions roll them over into March.
  // Ordinals of 0 and series without a weekday occur too. The fields draw their numbers in this
  // order, so adding or moving one changes all later series.
  return {
    masterId: 'series',
    title: 'Series',
    isAllDay: false,
    startHour: upTo(23),
    startMinute: upTo(59),
    durationMin: 30,
    type,
    interval: 1 + upTo(random() < 0.7 ? 1 : 12),
    recStartY: 2014 + upTo(13),
    recStartMo: 1 + upTo(11),
    recStartD: 1 + upTo(30),
    daysOfWeek: Array.from({ length: 7 }, () => random() < 0.3),
    ordinal: upTo(6),
    endType: (['none', 'date', 'count'] as const)[upTo(2)]!,
    endCount: upTo(type === 'daily' ? 5000 : 700),
    endY: 2026 + upTo(2),
    endMo: 1 + upTo(11),
    endD: 1 + upTo(30),
    body: '',
  };
}

/** Goes through every day or month since the series started. This is slow, but easy to verify. */
export function walkFromStart(master: RecurringMaster, winStart: Date, winEnd: Date): Date[] {
  const { interval, startHour, startMinute, daysOfWeek } = master;
  const endDay = new Date(master.endY, master.endMo - 1, master.endD);
  const found: Date[] = [];
  let count = 0;
  /** Returns whether to continue. */
  const visit = (day: Date, isOccurrence: boolean): boolean => {
    const start = new Date(
      day.getFullYear(),
      day.getMonth(),
      day.getDate(),
      startHour,
      startMinute,
    );
    // Checked on days without an occurrence too, or a rule that never matches would walk on to the
    // limit. The end day itself still belongs to the series, as both sides are local midnights.
    if ((master.endType === 'date' && day > endDay) || start >= winEnd) return false;
    if (!isOccurrence) return true;
    // Compared before counting, so an endCount of 0 gives no occurrence.
    if (master.endType === 'count' && count >= master.endCount) return false;
    if (start >= winStart) found.push(start);
    // Occurrences before the window use up the count as well.
    count += 1;
    return true;
  };

  const first = new Date(master.recStartY, master.recStartMo - 1, master.recStartD);
  const later = (date: Date, days: number) =>
    new Date(date.getFullYear(), date.getMonth(), date.getDate() + days);
  // A day on which the clocks change has 23 or 25 hours, so the quotient has to be rounded.
  const daysBetween = (from: Date, to: Date) => Math.round((+to - +from) / 86_400_000);
  const sundayOf = (date: Date) => later(date, -date.getDay());

  if (master.type === 'daily' || master.type === 'weekly') {
    for (let n = 0; n < 20_000; n += 1) {
      const day = later(first, n);
      // Counted from Sunday to Sunday, so a series that starts on a Friday is in its second week
      // two days later.
      const weeks = daysBetween(sundayOf(first), sundayOf(day)) / 7;
      const isOccurrence =
        master.type === 'daily'
          ? daysBetween(first, day) % interval === 0
          : daysOfWeek[day.getDay()]! && weeks % interval === 0;
      if (!visit(day, isOccurrence)) break;
    }
    return found;
  }
  const step = master.type.endsWith('monthly') ? interval : interval * 12;
  let [year, month] = [master.recStartY, master.recStartMo];
  for (let n = 0; n < 4_000 && year <= winEnd.getFullYear() + 1; n += 1) {
    const date = master.type.startsWith('absolute')
      ? master.recStartD
      : relativeDayOfMonth(year, month, monthlyWeekdays(daysOfWeek), master.ordinal);
    // Without a date, 99 rolls over into a later month, just as 31 June becomes 1 July. The
    // comparison of months then skips both, and they are not counted.
    const day = new Date(year, month - 1, date ?? 99);
    if (day.getMonth() === month - 1 && day >= first && !visit(day, true)) break;
    month += step;
    // The year has to be moved on before the month is wrapped. November plus 3 gives month 14,
    // which adds one year and then becomes 2.
    year += Math.floor((month - 1) / 12);
    month = ((month - 1) % 12) + 1;
  }
  return found;
}
