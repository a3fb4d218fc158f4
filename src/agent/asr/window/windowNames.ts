import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import { isPersonName } from '../roster/personName.ts';
import { resolveAsrNames } from '../roster/resolveAsrNames.ts';
import { withNewTexts } from '../uniqueTexts.ts';
import type { LiveAsrWindowRequest } from './windowRequest.ts';

/**
 * How long a window waits for the calendar, which can take half a minute to fail. The read goes on,
 * and the next window finds its names.
 */
const CALENDAR_WAIT_MS = 2000;

/** The attendees by the calendar, then whom the page knows besides. */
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
  // What has waited for another try may be of a meeting that was over long ago.
  const atMs = isAskedAgain ? windowStartMs : Date.now();
  const attendees =
    meetingId && attendeeSeeder
      ? await resolveAsrNames({
          attendeeNames: () => noLaterThan(waitMs, attendeeSeeder(meetingId, atMs)),
        })
      : [];
  return withNewTexts(attendees, names.filter(isPersonName));
}

/** The names, or none when they take longer. */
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
