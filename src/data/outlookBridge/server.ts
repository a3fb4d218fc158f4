/*
 * Offers a calendar service as JSON over a loopback HTTP server with GET routes. Each route's
 * function returns a plain object, and a shared wrapper turns it into a reply, or turns a failure
 * into an error reply that the web app can tell apart by its code. The caller gets the server
 * object and decides when to create and stop it.
 */
import { errorText } from '../../shared/errors.ts';
import {
  createLoopbackServer,
  errorReply,
  jsonReply,
  type LoopbackReply,
  type LoopbackRoute,
  type LoopbackServer,
} from '../../shared/loopbackServer.ts';
import { WEB_APP_ORIGINS } from '../../trust/webAppOrigins.ts';
import { calendarFailure } from './calendarFailure.ts';
import type { CalendarService } from './calendarService.ts';

const DEFAULT_PORT = 9877;
const DEFAULT_DAYS = 7;

/**
 * Serves the calendar over HTTP, for the web app in a browser. Nothing in the program starts this server.
 */
export function createOutlookBridge(calendar: CalendarService): LoopbackServer {
  return createLoopbackServer({
    name: 'OutlookBridge',
    defaultPort: DEFAULT_PORT,
    allowedOrigins: WEB_APP_ORIGINS,
    routes: [
      get('/api/health', () => ({
        status: 'ok',
        service: 'outlook-bridge',
        platform: process.platform,
      })),
      get('/api/calendar/today', async () => ({ events: await calendar.listToday() })),
      get('/api/calendar/range', async ({ queryInteger }) => {
        const from = queryInteger('startDays') || 0;
        // A 0 counts as absent here, so it also gives the default.
        const to = queryInteger('endDays') || DEFAULT_DAYS;
        // Keeps the range at least one day long. With startDays=10 and no endDays, the end would
        // be 7, so days 10 to 11 are read.
        return { events: await calendar.listRange(from, to > from ? to : from + 1) };
      }),
      get('/api/calendar/freebusy', async ({ queryInteger }) => ({
        busy: await calendar.freeBusy(queryInteger('days') || DEFAULT_DAYS),
      })),
    ],
  });
}

function get(
  path: string,
  read: (request: Parameters<LoopbackRoute['answer']>[0]) => object | Promise<object>,
): LoopbackRoute {
  const answer = async (request: Parameters<typeof read>[0]): Promise<LoopbackReply> => {
    try {
      // The await has to be inside the try, or a rejected read would pass the catch.
      return jsonReply(await read(request));
    } catch (error) {
      return failureReply(error);
    }
  };
  return { method: 'GET', path, answer };
}

/**
 * The texts sent are fixed. The error's own text goes only to the console, and only for a failure
 * that is neither of the two known kinds.
 */
function failureReply(error: unknown): LoopbackReply {
  switch (calendarFailure(error)) {
    case 'not-allowed':
      return errorReply(
        403,
        'OUTLOOK_PERMISSION_REQUIRED',
        'Grant KELVO permission to control Outlook (System Settings > Privacy & Security > Automation).',
      );
    case 'not-running':
      return errorReply(
        503,
        'OUTLOOK_NOT_RUNNING',
        'Open Microsoft Outlook (Classic) and sign in to your account.',
      );
    case 'other':
      console.error('[OutlookBridge] calendar error:', errorText(error));
      return errorReply(500, 'CALENDAR_ERROR', 'Failed to read calendar');
  }
}
