import type { CalendarReader } from '../../core/tools/calendarTool.ts';
import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import { calendarFailure } from '../../data/outlookBridge/calendarFailure.ts';
import type { PriorInstanceContext } from '../../data/prompts/briefingPrompt.ts';
import { localMidnight } from '../../shared/localTime.ts';
import { type BriefingCache, cacheKey } from './briefingCache.ts';
import { type BriefingEvent, listBriefingEvents, MAX_BRIEFED } from './briefingEvents.ts';
import {
  type BriefingAttempts,
  type GenerateBriefing,
  isOutdated,
  makeBriefing,
} from './makeBriefing.ts';
import { nullPriorInstanceProvider, type PriorInstanceProvider } from './priorInstance.ts';
import { resolveBriefingWindow } from './referenceDay.ts';

export interface BriefingFeedDeps {
  readonly calendar: CalendarReader;
  readonly generate: GenerateBriefing;
  readonly cache: BriefingCache;
  /** Shared by all feeds of a user, so that overlapping feeds make each briefing only once. */
  readonly attempts?: BriefingAttempts;
  readonly priorInstanceProvider?: PriorInstanceProvider;
  /** Doesn't try failed briefings again, because each attempt costs money. */
  readonly exceptFailed?: boolean;
  readonly now?: () => Date;
  readonly limit?: number;
}

export type ScheduledMeeting = Pick<BriefingEvent, 'id' | 'title' | 'scheduledAt'>;

/** One meeting of the day, with its briefing if there already is one. */
export interface BriefingFeedItem
  extends ScheduledMeeting, Pick<BriefingEvent, 'source' | 'joinUrl'> {
  readonly series: null;
  readonly briefing: BriefingDraft | null;
  /** The last meeting of the series. The id is that of the upcoming meeting. */
  readonly priorInstance: {
    readonly id: string;
    readonly title: string;
    readonly startedAt: string;
  } | null;
}

export type BriefingFeedEvent =
  | {
      readonly type: 'events';
      readonly events: readonly BriefingFeedItem[];
      /** With `exceptFailed`: what comes before them, if they are those of a later day. */
      readonly earlier?: readonly ScheduledMeeting[];
    }
  | {
      readonly type: 'briefing';
      readonly eventId: string;
      readonly briefing: BriefingDraft | null;
    }
  | { readonly type: 'error'; readonly errorCode: 'CALENDAR_READ_FAILED' }
  | { readonly type: 'complete' };

/**
 * Sends the day's meetings immediately, then each missing briefing as soon as it is ready, and finally
 * "complete". Rejects, without "complete", only if the cache fails.
 */
export async function runTodayBriefing(
  deps: BriefingFeedDeps,
  onEvent: (event: BriefingFeedEvent) => void,
): Promise<void> {
  const { calendar, generate, cache, exceptFailed, attempts = new Map() } = deps;
  const { limit = MAX_BRIEFED, priorInstanceProvider = nullPriorInstanceProvider } = deps;
  const now = deps.now?.() ?? new Date();

  const { startDays, endDays } = resolveBriefingWindow(now);
  let listed: BriefingEvent[];
  try {
    listed = await listBriefingEvents(
      calendar,
      // The page needs the earlier ones for the name of a meeting that has just started.
      { startDays: exceptFailed ? 0 : startDays, endDays },
      { now, limit: Infinity },
    );
  } catch (error) {
    // The failure's own message may quote the calendar.
    console.error(`[briefing] calendar read FAILED (${calendarFailure(error)})`);
    onEvent({ type: 'error', errorCode: 'CALENDAR_READ_FAILED' });
    onEvent({ type: 'complete' });
    return;
  }

  const dayStart = +localMidnight(now, startDays);
  const isEarlier = ({ scheduledAt }: BriefingEvent) => Date.parse(scheduledAt) < dayStart;
  const events = listed.filter((event) => !isEarlier(event)).slice(0, Math.max(limit, 0));
  const meetings = await Promise.all(
    events.map(async (event) => {
      const prior = await priorInstanceProvider.forEvent(event).catch(() => null);
      const kept = cache.get(cacheKey(event));
      return {
        event,
        prior,
        cached: kept && !isOutdated(kept, event, prior, generate) ? kept : null,
      };
    }),
  );
  onEvent({
    type: 'events',
    events: meetings.map(toItem),
    earlier: listed
      .filter(isEarlier)
      .map(({ id, title, scheduledAt }) => ({ id, title, scheduledAt })),
  });

  const failures: unknown[] = [];
  await Promise.all(
    meetings
      .filter(({ cached }) => !cached)
      .map(async ({ event, prior }) => {
        const briefing = await makeBriefing(event, prior, {
          generate,
          cache,
          attempts,
          exceptFailed,
          onUnstored: (failure) => failures.push(failure),
        });
        onEvent({ type: 'briefing', eventId: event.id, briefing });
      }),
  );
  if (failures.length > 0) throw failures[0];
  onEvent({ type: 'complete' });
}

interface ListedMeeting {
  readonly event: BriefingEvent;
  readonly prior: PriorInstanceContext | null;
  readonly cached: BriefingDraft | null;
}

function toItem({ event, prior, cached }: ListedMeeting): BriefingFeedItem {
  const { id, title, scheduledAt, source, joinUrl } = event;
  return {
    id,
    title,
    scheduledAt,
    source,
    joinUrl,
    series: null,
    briefing: cached,
    priorInstance: prior && { id, title: prior.title, startedAt: prior.startedAt },
  };
}
