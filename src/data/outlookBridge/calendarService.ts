import { setImmediate as nextTurn } from 'node:timers/promises';

import { errorText } from '../../shared/errors.ts';
import { readTimeZone } from '../../shared/followTimeZone.ts';
import { localMidnight } from '../../shared/localTime.ts';
import { runProgram } from '../../shared/runProgram.ts';
import type { BridgeCalendarEvent } from './calendarEvent.ts';
import { mergeOccurrences } from './mergeOccurrences.ts';
import { parseAttendeeOutput, parseCalendarOutput } from './parseCalendar.ts';
import { expandRecurrenceRule, parseMastersOutput } from './recurrence.ts';
import {
  attendeeLookupId,
  buildAttendeesScript,
  buildListScript,
  buildMastersScript,
  buildOrganizerScript,
} from './scripts.ts';

type BusyInterval = Pick<BridgeCalendarEvent, 'startAt' | 'endAt'>;

/**
 * The engineer's calendar, read from the Outlook client on this machine. Nothing is cached: every read
 * asks the client again, which takes a while.
 */
export interface CalendarService {
  /**
   * Returns what starts within these days, counted from today's local midnight, earliest first. Rejects
   * if the client can't be asked; `calendarFailure` returns the reason.
   */
  listRange(startOffsetDays: number, endOffsetDays: number): Promise<BridgeCalendarEvent[]>;
  listToday(): Promise<BridgeCalendarEvent[]>;
  /**
   * Required attendees first. Empty if they can't be read, because no capture should wait or fail for
   * them.
   */
  attendeeNamesForEvent(eventId: string): Promise<string[]>;
  /** Returns an address, or an empty string if it can't be read. */
  organizerEmailForEvent(eventId: string): Promise<string>;
  /** Overlapping times aren't merged. Leaves out all-day events. */
  freeBusy(days: number): Promise<BusyInterval[]>;
}

interface CalendarOptions {
  /** Runs an AppleScript and returns what it prints. */
  readonly runScript: (script: string) => Promise<string>;
  readonly now?: () => Date;
}

export function createCalendarService(options: CalendarOptions): CalendarService {
  const { runScript, now = () => new Date() } = options;

  async function expandSeries(from: number, to: number): Promise<BridgeCalendarEvent[]> {
    try {
      const masters = parseMastersOutput(await runScript(buildMastersScript()));
      const [start, end] = [localMidnight(now(), from), localMidnight(now(), to)];
      const expanded: BridgeCalendarEvent[] = [];
      for (const master of masters) {
        expanded.push(...expandRecurrenceRule(master, start, end));
        // A year of many series takes a while, so this lets other work run in between.
        await nextTurn();
      }
      return expanded;
    } catch (error) {
      console.error('[OutlookBridge] recurrence expansion failed:', errorText(error));
      return [];
    }
  }

  async function listRange(startOffsetDays: number, endOffsetDays: number) {
    const [from, to] = [Math.trunc(startOffsetDays), Math.trunc(endOffsetDays)];
    // The client stores only a few of a series' future occurrences as separate events.
    const listed = parseCalendarOutput(await runScript(buildListScript(from, to)));
    return mergeOccurrences(listed, await expandSeries(from, to));
  }

  return {
    listRange,
    listToday: () => listRange(0, 1),
    async attendeeNamesForEvent(eventId) {
      if (eventId === '') return [];
      try {
        return parseAttendeeOutput(await runScript(buildAttendeesScript(eventId)));
      } catch (error) {
        const lookupId = attendeeLookupId(eventId);
        console.error(
          `[OutlookBridge] attendee read FAILED for event ${eventId} (lookup id ${lookupId}): ${errorText(error)}`,
        );
        return [];
      }
    },
    async organizerEmailForEvent(eventId) {
      if (eventId === '') return '';
      try {
        return (await runScript(buildOrganizerScript(eventId))).trim();
      } catch (error) {
        console.error(
          `[OutlookBridge] organiser read FAILED for event ${eventId}: ${errorText(error)}`,
        );
        return '';
      }
    },
    async freeBusy(days) {
      const events = await listRange(0, days);
      return events
        .filter(({ isAllDay }) => !isAllDay)
        .map(({ startAt, endAt }) => ({ startAt, endAt }));
    },
  };
}

const TIMEOUT_MS = 30_000;
const MAX_OUTPUT_BYTES = 10 * 1024 * 1024;

export async function runOsascript(script: string): Promise<string> {
  const { code, stdout, stderr, reason } = await runProgram('osascript', ['-e', script], {
    timeoutMs: TIMEOUT_MS,
    maxOutputBytes: MAX_OUTPUT_BYTES,
  });
  // The client prints local times, and the machine may have just woken up in another country.
  readTimeZone();
  if (code === 0 && !reason) return stdout;
  throw new Error(stderr.trim() || `osascript failed (${reason ?? `exit code ${code}`})`);
}

export const calendarService = createCalendarService({ runScript: runOsascript });
