/** The people in the sample meeting and in its work tools. */
export const MIRA = { name: 'Mira Solberg', chatId: 'U0MIRA' };
export const HENRIK = { name: 'Henrik Dahl', chatId: 'U0HENRIK' };
export const CALLUM = { name: 'Callum Reid', chatId: 'U0CALLUM' };
export const PRIYA = { name: 'Priya Nair', chatId: 'U0PRIYA' };

/** Listens to the sample meetings. Anybody else who signs in speaks Mira's part. */
export const TOMAS = { name: 'Tomas Okoro' };

/**
 * Returns a local time, at least one day ago, because this world is as old as the meeting that is heard
 * today.
 */
export function daysAgo(days: number, hour: number, minute = 0): Date {
  const date = new Date();
  date.setDate(date.getDate() - days);
  date.setHours(hour, minute, 0, 0);
  return date;
}

/** For example "24 December". */
export function dayName(date: Date): string {
  return date.toLocaleDateString('en-GB', { day: 'numeric', month: 'long' });
}
