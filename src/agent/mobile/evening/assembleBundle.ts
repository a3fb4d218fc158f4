import type { BriefingDraft } from '../../../core/tools/deliveries/briefingSections.ts';
import { localDay } from '../../../shared/localTime.ts';
import type {
  CalendarEventV1,
  JiraTicketSnapshotV1,
  MeetingPrepV1,
  MobileBundleV1,
  RecentSummaryV1,
} from '../relay/bundle.ts';
import { buildBriefSections, renderBriefingMarkdown } from './briefSections.ts';

/** What a meeting's preparation is made from. */
export interface MeetingPrepSource extends Pick<
  MeetingPrepV1,
  'relatedCards' | 'openQuestions' | 'attendeeContext'
> {
  readonly briefing: BriefingDraft | null;
}

/** Where the parts of a bundle come from. Each may fail without affecting the others. */
export interface MobileBundleProviders {
  /** Returns today's events, and all later ones up to the end of the brief date. */
  listCalendarEvents(): Promise<readonly CalendarEventV1[]>;
  /** Takes an event that was listed before. */
  getMeetingPrep(event: CalendarEventV1): Promise<MeetingPrepSource>;
  /** Returns the engineer's open tickets, or undefined if they aren't available. */
  getJiraSnapshot(): Promise<readonly JiraTicketSnapshotV1[] | undefined>;
  getMemoryHead(): Promise<string>;
  getRecentSummaries(): Promise<readonly RecentSummaryV1[]>;
}

export interface AssembledBundle {
  readonly bundle: MobileBundleV1;
  /** "calendar", "prep:ID", "briefing:ID", "jira", "memoryHead", "recentSummaries". */
  readonly missing: readonly string[];
  /**
   * Whether a briefing failed. One that found nothing doesn't count, because it was made and paid for.
   */
  readonly hasFailedBriefing: boolean;
}

/**
 * Builds the bundle for an evening. Parts that aren't available are missing from it and listed. Never
 * fails.
 */
export async function assembleMobileBundle({
  providers,
  briefDate,
  now = new Date(),
}: {
  readonly providers: MobileBundleProviders;
  readonly briefDate: string;
  readonly now?: Date;
}): Promise<AssembledBundle> {
  const missing: string[] = [];
  const attempt = async <Part>(name: string, part: Promise<Part>): Promise<Part | undefined> => {
    try {
      return await part;
    } catch {
      missing.push(name);
      return undefined;
    }
  };

  const calendar = await attempt('calendar', providers.listCalendarEvents());
  const meetings: { event: CalendarEventV1; prep: MeetingPrepSource }[] = [];
  // One at a time, since each may take a model run.
  for (const event of meetingsOf(briefDate, calendar ?? [])) {
    const prep = (await attempt(`prep:${event.id}`, providers.getMeetingPrep(event))) ?? EMPTY_PREP;
    if (!prep.briefing?.bullets) missing.push(`briefing:${event.id}`);
    meetings.push({ event, prep });
  }
  const tickets = meetings.length > 0 ? await providers.getJiraSnapshot() : [];
  if (!tickets) missing.push('jira');
  const memoryHead = (await attempt('memoryHead', providers.getMemoryHead())) ?? '';
  const recentSummaries = (await attempt('recentSummaries', providers.getRecentSummaries())) ?? [];

  const briefed = meetings.map(({ event, prep: { briefing } }) => ({ event, briefing }));
  const sections = buildBriefSections(briefDate, calendar && briefed);
  const bundle: MobileBundleV1 = {
    schemaVersion: 1,
    kind: 'daily',
    generatedAt: now.toISOString(),
    briefDate,
    brief: { markdown: sections.map(({ markdown }) => markdown).join('\n\n'), sections },
    calendar: calendar ?? [],
    meetingPreps: meetings.map(({ event, prep: { briefing, ...prep } }) => ({
      calendarEventId: event.id,
      detailedBriefMarkdown: renderBriefingMarkdown(briefing),
      jiraTickets: tickets ?? [],
      ...prep,
    })),
    memoryHead,
    recentSummaries,
  };
  const hasFailedBriefing = meetings.some(({ prep }) => prep.briefing === null);
  return { bundle, missing, hasFailedBriefing };
}

const EMPTY_PREP: MeetingPrepSource = {
  briefing: null,
  relatedCards: [],
  openQuestions: [],
  attendeeContext: '',
};

/** Returns the events that start on the local day, earliest first. */
function meetingsOf(day: string, events: readonly CalendarEventV1[]): CalendarEventV1[] {
  return events
    .filter(({ startsAt }) => localDay(new Date(startsAt)) === day)
    .toSorted((a, b) => Date.parse(a.startsAt) - Date.parse(b.startsAt));
}
