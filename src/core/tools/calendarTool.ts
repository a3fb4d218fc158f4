import { type CalendarFailure, calendarFailure } from '../../data/outlookBridge/calendarFailure.ts';
import type { CalendarService } from '../../data/outlookBridge/calendarService.ts';
import { hoursToDayWindow, shapeUpcomingMeetings } from '../../data/outlookBridge/shaping.ts';
import { type UnknownRecord, integerField } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';

/** What agents may do with the engineer's calendar. */
export type CalendarReader = Pick<CalendarService, 'listRange'>;

/** Nobody prepares for anything later than this, and series never end. */
const MAX_DAYS = 366;

/** Covers whole days from today, so that earlier meetings of today are included. */
export async function getUpcomingMeetingsImpl(
  input: UnknownRecord,
  calendar: CalendarReader | undefined,
  now: () => Date = () => new Date(),
): Promise<ToolResult> {
  if (!calendar) {
    return failed('CALENDAR_UNAVAILABLE', 'The local calendar service is unavailable.');
  }
  const { startDays, endDays } = hoursToDayWindow(input['rangeHours']);
  const withinYear = Math.min(endDays, MAX_DAYS);
  try {
    const listed = await calendar.listRange(startDays, withinYear);
    const limit = integerField(input, 'limit') ?? 0;
    const shaped = shapeUpcomingMeetings(listed, now(), limit > 0 ? limit : undefined);
    return { ok: true, resultCount: shaped.events.length, text: JSON.stringify(shaped) };
  } catch (error) {
    return failed(...FAILURES[calendarFailure(error)]);
  }
}

/** Worded so that the model can pass it on. Outlook's own message may quote a script or a calendar. */
const FAILURES: Readonly<Record<CalendarFailure, readonly [errorCode: string, text: string]>> = {
  'not-allowed': [
    'OUTLOOK_PERMISSION_REQUIRED',
    'Grant KELVO permission to control Outlook (System Settings > Privacy & Security > Automation).',
  ],
  'not-running': [
    'OUTLOOK_NOT_RUNNING',
    'Open Microsoft Outlook (Classic) and sign in to your account.',
  ],
  other: ['CALENDAR_ERROR', 'Failed to read the local calendar.'],
};

function failed(errorCode: string, text: string): ToolResult {
  return { ok: false, errorCode, text };
}
