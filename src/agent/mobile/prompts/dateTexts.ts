import { localWeekday } from '../../../shared/localTime.ts';

const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
] as const;

// Formats local times identically on every machine, because a locale would change the prompt.

/** For example "Saturday 4 July 2026, 2:05 pm". */
export function formatLocalDateTimeLine(date: Date): string {
  const day = `${localWeekday(date)} ${date.getDate()} ${monthOf(date)} ${date.getFullYear()}`;
  return `${day}, ${clockOf(date)}`;
}

/** For example "Sat 4 Jul, 2:05 pm". */
export function formatShortDateTime(date: Date): string {
  const weekday = localWeekday(date).slice(0, 3);
  return `${weekday} ${date.getDate()} ${monthOf(date).slice(0, 3)}, ${clockOf(date)}`;
}

function monthOf(date: Date): string {
  return MONTHS[date.getMonth()]!;
}

function clockOf(date: Date): string {
  const hours = date.getHours();
  const minutes = String(date.getMinutes()).padStart(2, '0');
  return `${hours % 12 || 12}:${minutes} ${hours < 12 ? 'am' : 'pm'}`;
}
