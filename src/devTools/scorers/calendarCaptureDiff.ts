/**
 * Compares the meetings in a calendar with those that were captured, and counts both by type of
 * meeting. The caller supplies the two judgements as functions: whether a meeting was captured
 * and, if its own type won't do, which type it has. Each meeting is judged once, and the figures
 * by type and the overall count are both derived from that one list, so they add up.
 */
interface CalendarMeeting {
  readonly id: string;
  readonly title: string;
  readonly meetingType?: string | undefined;
}

interface CalendarCaptureOptions {
  readonly wasCaptured: (meeting: CalendarMeeting) => boolean;
  readonly classify?: (meeting: CalendarMeeting) => string;
}

interface CapturedType {
  readonly meetingType: string;
  readonly total: number;
  readonly captured: number;
  readonly skipped: number;
  /**
   * A fraction from 0 to 1, not a percentage: 3 captured of 4 give 0.75.
   */
  readonly captureRate: number;
}

interface CalendarCaptureDiff {
  /** The most frequent type comes first. */
  readonly perType: readonly CapturedType[];
  readonly perMeeting: readonly {
    readonly id: string;
    readonly title: string;
    readonly meetingType: string;
    readonly captured: boolean;
  }[];
  readonly totalMeetings: number;
  readonly totalCaptured: number;
  /**
   * The caller decides which event a capture belongs to, so the figures can only be as good as that.
   */
  readonly s7JoinPending: true;
}

/** Returns for which types of meetings the engineer turns on the capture. */
export function diffCalendarVsCapture(
  meetings: readonly CalendarMeeting[],
  {
    wasCaptured,
    classify = ({ meetingType }) => meetingType ?? 'unclassified',
  }: CalendarCaptureOptions,
): CalendarCaptureDiff {
  const perMeeting = meetings.map((meeting) => ({
    id: meeting.id,
    title: meeting.title,
    meetingType: classify(meeting),
    captured: wasCaptured(meeting),
  }));
  // The types are taken from the meetings themselves, so each has at least one and the division
  // below never has a zero total. An empty calendar gives an empty perType.
  const types = [...new Set(perMeeting.map(({ meetingType }) => meetingType))];
  const perType = types.map((meetingType): CapturedType => {
    const ofType = perMeeting.filter((meeting) => meeting.meetingType === meetingType);
    const total = ofType.length;
    const captured = ofType.filter((meeting) => meeting.captured).length;
    return {
      meetingType,
      total,
      captured,
      skipped: total - captured,
      captureRate: captured / total,
    };
  });
  // Types with equal totals are ordered by name, so the order doesn't depend on the calendar's: 2
  // daily, 1 unclassified and 1 review come out as daily, review, unclassified.
  return {
    perType: perType.toSorted(
      (a, b) => b.total - a.total || a.meetingType.localeCompare(b.meetingType),
    ),
    perMeeting,
    totalMeetings: meetings.length,
    totalCaptured: perMeeting.filter(({ captured }) => captured).length,
    s7JoinPending: true,
  };
}
