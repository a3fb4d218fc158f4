import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import { isPersonName } from '../roster/personName.ts';
import { resolveAsrNames } from '../roster/resolveAsrNames.ts';
import { withNewTexts } from '../uniqueTexts.ts';
import type { LiveAsrWindowRequest } from './windowRequest.ts';

/**
 * How long a window waits for the calendar, which may take half a minute to fail. Reading continues in
 * the background, and the next window has the names.
 */
const CALENDAR_WAIT_MS = 2000;

/** Returns the attendees from the calendar, followed by the people the page knows about. */
export async function namesForWindow(
  {
    meetingId,
    names,
    windowStartMs,
    isAskedAgain,
  }: Pick<LiveAsrWindowRequest, 'meetingId' | 'names' | 'windowStartMs' | 'isAskedAgain'>,
  attendeeSeeder: LiveAsrDeps['attendeeSeeder'],
  waitMs = CALENDAR_WAIT_MS,
): Promise<string[]> {
  // A window that was sent again may belong to a meeting that ended long ago.
  const atMs = isAskedAgain ? windowStartMs : Date.now();
  const attendees =
    meetingId && attendeeSeeder
      ? await resolveAsrNames({
          attendeeNames: () => noLaterThan(waitMs, attendeeSeeder(meetingId, atMs)),
        })
      : [];
  return withNewTexts(attendees, names.filter(isPersonName));
}

/** Returns the names, or an empty list if they take longer. */
async function noLaterThan(ms: number, names: Promise<string[]>): Promise<string[]> {
  let timer: NodeJS.Timeout | undefined;
  const none = new Promise<string[]>((resolve) => {
    timer = setTimeout(resolve, ms, []);
  });
  try {
    return await Promise.race([names, none]);
  } finally {
    clearTimeout(timer);
  }
}
