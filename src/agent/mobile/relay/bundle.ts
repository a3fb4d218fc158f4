import type { MeetingId } from '../../../shared/ids.ts';

/** What the phone receives each evening about the next working day. It may only be extended. */
export interface MobileBundleV1 {
  readonly schemaVersion: 1;
  readonly kind: 'daily';
  /** ISO 8601. */
  readonly generatedAt: string;
  /** The local day that it is for, as `YYYY-MM-DD`. */
  readonly briefDate: string;
  /** `markdown` joins all sections with a blank line in between. */
  readonly brief: { readonly markdown: string; readonly sections: readonly BriefSection[] };
  /** Includes the days around the brief date. */
  readonly calendar: readonly CalendarEventV1[];
  /** One per meeting of the brief date, sorted by start. */
  readonly meetingPreps: readonly MeetingPrepV1[];
  readonly memoryHead: string;
  readonly recentSummaries: readonly RecentSummaryV1[];
}

export interface BriefSection {
  /** "overview", or `meeting-<n>`, numbered from 1 by start. */
  readonly id: string;
  readonly title: string;
  readonly markdown: string;
}

export interface CalendarEventV1 {
  readonly id: string;
  readonly title: string;
  /** ISO 8601 in UTC. */
  readonly startsAt: string;
  readonly endsAt: string;
  readonly attendees: readonly string[];
  readonly isOrganizer: boolean;
}

export interface MeetingPrepV1 {
  readonly calendarEventId: string;
  /** Never empty. */
  readonly detailedBriefMarkdown: string;
  readonly jiraTickets: readonly JiraTicketSnapshotV1[];
  readonly relatedCards: readonly RelatedCardV1[];
  readonly openQuestions: readonly string[];
  readonly attendeeContext: string;
}

export interface JiraTicketSnapshotV1 {
  readonly key: string;
  readonly summary: string;
  readonly status: string;
  readonly assignee: string | null;
  /** ISO 8601 in UTC. */
  readonly updatedAt: string;
  readonly url: string;
}

export interface RelatedCardV1 {
  readonly cardId: string;
  readonly meetingTitle: string;
  readonly meetingDate: string;
  readonly title: string;
  readonly markdown: string;
}

export interface RecentSummaryV1 {
  readonly meetingId: MeetingId;
  readonly title: string;
  readonly date: string;
  readonly summaryMarkdown: string;
}
