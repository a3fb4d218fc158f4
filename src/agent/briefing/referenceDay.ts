/** The first hour from which a briefing looks ahead to the next working day. */
const EVENING_HOUR = 18;
const [SUNDAY, FRIDAY, SATURDAY] = [0, 5, 6];

/** How many days after the current one the briefed day lies, by the local hour and `getDay`. */
export function briefingDayOffset(
  hour: number,
  weekday: number,
  eveningCutoffHour = EVENING_HOUR,
): number {
  if (weekday === SATURDAY) return 2;
  if (weekday === SUNDAY) return 1;
  if (hour < eveningCutoffHour) return 0;
  return weekday === FRIDAY ? 3 : 1;
}

/** The briefed day, counted in local days from today's midnight; the end isn't in it. */
export interface BriefingWindow {
  readonly startDays: number;
  readonly endDays: number;
}

export function resolveBriefingWindow(now = new Date()): BriefingWindow {
  const startDays = briefingDayOffset(now.getHours(), now.getDay());
  return { startDays, endDays: startDays + 1 };
}
