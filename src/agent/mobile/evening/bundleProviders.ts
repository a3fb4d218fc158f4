/*
 * Gathers what a bundle needs from the calendar, the briefing cache, the user's memory and the
 * open tickets. The calendar has to be listed first, because that fills the map in which a
 * meeting's preparation looks up its event. The preparation then finds the previous meeting of the
 * series, which feeds both the briefing and the list of what was left open. Briefings are reused
 * from the cache while they are fresh, and the number of new ones is limited for each set of
 * providers. Errors aren't caught here: they reject the part concerned, and the caller decides
 * what to do without it.
 */
import { composeArchitectureHead } from '../../../core/context/architectureHead.ts';
import type { RepoDigestStore } from '../../../core/context/repoDigestStore.ts';
import { renderCardMarkdown } from '../../../core/meetings/meetingDetail.ts';
import { dayOf, titleByDate } from '../../../core/meetings/meetingIndex.ts';
import { readMeetingRecords } from '../../../core/meetings/meetingRecords.ts';
import type { CalendarReader } from '../../../core/tools/calendarTool.ts';
import type { BriefingDraft } from '../../../core/tools/deliveries/briefingSections.ts';
import { listCards } from '../../../data/memory/cardStore.ts';
import type { UserMemory } from '../../../data/memory/memoryManager.ts';
import { readProjectMemory } from '../../../data/memory/projectMemory.ts';
import { textField } from '../../../shared/input.ts';
import { localMidnight } from '../../../shared/localTime.ts';
import { cacheKey, createSQLiteBriefingCache } from '../../briefing/briefingCache.ts';
import { type BriefingEvent, toBriefingEvent } from '../../briefing/briefingEvents.ts';
import {
  briefingAttempts,
  type GenerateBriefing,
  isOutdated,
  makeBriefing,
} from '../../briefing/makeBriefing.ts';
import {
  findPriorInstance,
  type PriorInstance,
  priorInstanceContext,
} from '../../briefing/priorInstance.ts';
import type { RecentSummaryV1 } from '../relay/bundle.ts';
import type { MeetingPrepSource, MobileBundleProviders } from './assembleBundle.ts';
import type { FetchMyOpenTickets } from './openTickets.ts';

interface StoreBoundOptions {
  readonly memory: Pick<UserMemory, 'userId' | 'db' | 'store'>;
  readonly calendar: CalendarReader;
  readonly digestStore: Pick<RepoDigestStore, 'load'>;
  /** Makes the briefings that the page hasn't requested yet. */
  readonly generateBriefing: GenerateBriefing;
  readonly fetchMyOpenTickets: FetchMyOpenTickets;
  readonly briefDate: string;
  readonly now: Date;
}

const DAY_MS = 86_400_000;
const SUMMARIES_MAX_AGE_MS = 7 * DAY_MS;

/** Anybody can fill a calendar with invitations, and each new briefing costs money. */
const MAX_NEW_BRIEFINGS = 15;

/**
 * Provides the parts of a bundle for one user and one day, from that user's memory and this machine's
 * calendar.
 */
export function createStoreBoundProviders({
  memory,
  calendar,
  digestStore,
  generateBriefing,
  fetchMyOpenTickets,
  briefDate,
  now,
}: StoreBoundOptions): MobileBundleProviders {
  const { userId, db, store } = memory;
  const cache = createSQLiteBriefingCache(memory);
  /** The listed events by their ids. */
  const briefed = new Map<string, BriefingEvent>();
  // Counts attempts and not successes, so failing briefings use up the limit too. It starts at
  // zero with each call of createStoreBoundProviders.
  let newBriefings = 0;

  // Returns the cached briefing if it is still fresh, and otherwise makes a new one. Whether it is
  // fresh also depends on the previous meeting, so `prior` is worked out before the cache is
  // consulted.
  async function briefingOf(
    event: BriefingEvent,
    last: PriorInstance | null,
  ): Promise<BriefingDraft | null> {
    const prior = last && priorInstanceContext(last);
    const kept = cache.get(cacheKey(event));
    const isFresh = kept !== null && !isOutdated(kept, event, prior, generateBriefing);
    // Once the limit is reached, an outdated briefing is still returned, as it says more than
    // none. Without a cached one the result is null, which the bundle counts as a failed briefing.
    if (isFresh || newBriefings >= MAX_NEW_BRIEFINGS) return kept;
    // Counted before the briefing is awaited, so that one still being made is already included.
    newBriefings += 1;
    const attempts = briefingAttempts(db);
    return await makeBriefing(event, prior, { generate: generateBriefing, cache, attempts });
  }

  /** Returns what the last meeting of the series left open. */
  function leftBy(
    last: PriorInstance | null,
  ): Pick<MeetingPrepSource, 'relatedCards' | 'openQuestions'> {
    if (!last) return { relatedCards: [], openQuestions: [] };
    const { meetingId, title: meetingTitle, startedAt, written } = last;
    // A previous meeting may have nothing written about it. It then contributes no questions, but
    // its cards are still listed.
    const questions = written?.analysis.openQuestions ?? [];
    return {
      relatedCards: listCards(db, userId, meetingId).map(({ card }) => ({
        cardId: String(card['id']),
        meetingTitle,
        meetingDate: dayOf(startedAt),
        title: textField(card, 'title') ?? '',
        markdown: renderCardMarkdown(card),
      })),
      openQuestions: questions.map(({ text }) => text).filter((text) => text.trim() !== ''),
    };
  }

  return {
    async listCalendarEvents() {
      // The end is exclusive, hence the added day: on a Friday with a brief for Monday, daysUntil
      // gives 3 and the range is 0 to 4. The minimum of 2 covers today and tomorrow even if the
      // brief is for today.
      const events = await calendar.listRange(0, Math.max(2, daysUntil(briefDate, now) + 1));
      return events
        .filter(({ isAllDay }) => !isAllDay)
        .toSorted((a, b) => Date.parse(a.startAt) - Date.parse(b.startAt))
        .map((event) => {
          const briefingEvent = toBriefingEvent(event);
          const { id, title } = briefingEvent;
          // Keeps the full event for getMeetingPrep, since the entry returned below carries less
          // than a briefing is made from.
          briefed.set(id, briefingEvent);
          return {
            id,
            title,
            startsAt: event.startAt,
            endsAt: event.endAt,
            attendees: event.attendeeEmails,
            isOrganizer: false,
          };
        });
    },
    async getMeetingPrep({ id }) {
      const event = briefed.get(id);
      // Reached if getMeetingPrep is called before listCalendarEvents, or with an event that was
      // left out, such as one lasting all day.
      if (!event) throw new Error('No such event was listed');
      const { sections } = await readProjectMemory(db);
      const last = findPriorInstance(store, event);
      return {
        briefing: await briefingOf(event, last),
        ...leftBy(last),
        attendeeContext: sections.team.map(({ content }) => `- ${content}`).join('\n'),
      };
    },
    getJiraSnapshot: fetchMyOpenTickets,
    async getMemoryHead() {
      const [repoDigest, projectMemory] = await Promise.all([
        digestStore.load(),
        readProjectMemory(db),
      ]);
      return composeArchitectureHead({ repoDigest, projectMemory });
    },
    async getRecentSummaries() {
      const { analysed, ofSeries } = await readMeetingRecords(db);
      // The age is that of the analysis, not of the meeting. A meeting held ten days ago but
      // analysed yesterday is included.
      const since = now.getTime() - SUMMARIES_MAX_AGE_MS;
      return [...analysed]
        .filter(([, { createdAt }]) => Date.parse(createdAt) >= since)
        .toReversed()
        .map(([meetingId, { analysis, heldAt }]): RecentSummaryV1 => {
          // Only meetings of a series are found here. The others get their date from the analysis
          // record and a title made from that date.
          const meeting = ofSeries.get(meetingId);
          const date = dayOf(meeting?.startedAt ?? heldAt);
          return {
            meetingId,
            title: meeting?.title ?? titleByDate(date),
            date,
            summaryMarkdown: analysis.summary || analysis.shortSummary,
          };
        });
    },
  };
}

/** Counts local days, some of which have 23 or 25 hours. */
function daysUntil(briefDate: string, now: Date): number {
  // With a time but no offset, the string is read as local time. The date alone would be read as
  // UTC and could fall on another local day.
  const midnight = new Date(`${briefDate}T00:00:00`);
  // Rounding absorbs a clock change. From Friday to Monday there may be 71 or 73 hours, which is
  // 2.96 or 3.04 days, and both become 3.
  return Math.round((midnight.getTime() - localMidnight(now).getTime()) / DAY_MS);
}
