import { failureText } from '../../shared/failureText.ts';

/**
 * Why reading the calendar failed: the engineer hasn't allowed this program to control Outlook, Outlook
 * isn't running, or anything else.
 */
export type CalendarFailure = 'not-allowed' | 'not-running' | 'other';

export function calendarFailure(error: unknown): CalendarFailure {
  const text = failureText(error);
  if (/Not authorized|not allowed assistive|-1743/.test(text)) return 'not-allowed';
  return /Application isn|-600|not running/.test(text) ? 'not-running' : 'other';
}
