import type { MeetingId } from '../../../shared/ids.ts';

/** What the phone gets each evening about the next working day. It changes only by addition. */
export interface MobileBundleV1 {
  readonly schemaVersion: 1;
  readonly kind: 'daily';
  /** ISO 8601. */
  readonly generatedAt: string;
  /** The local day that it prepares, `YYYY-MM-DD`. */
  readonly briefDate: string;
  /** `markdown` is that of all sections, a blank line between them. */
  readonly brief: { readonly markdown: string; readonly sections: readonly BriefSection[] };
  /** The days around the brief date too. */
  readonly calendar: readonly CalendarEventV1[];
  /** One for each meeting of the brief date, in the order in which they start. */
  readonly meetingPreps: readonly MeetingPrepV1[];
  readonly memoryHead: string;
  readonly recentSummaries: readonly RecentSummaryV1[];
}

export interface BriefSection {
  /** "overview", or `meeting-<n>` from 1 in the order in which they start. */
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
