/** From this hour, a briefing looks ahead to the next working day. */
const EVENING_HOUR = 18;
const [SUNDAY, FRIDAY, SATURDAY] = [0, 5, 6];

/** Returns how many days from today the briefed day is, based on the local hour and `getDay`. */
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

/** The briefed day, in local days from today's midnight. The end is exclusive. */
export interface BriefingWindow {
  readonly startDays: number;
  readonly endDays: number;
}

export function resolveBriefingWindow(now = new Date()): BriefingWindow {
  const startDays = briefingDayOffset(now.getHours(), now.getDay());
  return { startDays, endDays: startDays + 1 };
}
