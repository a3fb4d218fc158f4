/*
 * Turns a day's meetings and their briefings into the Markdown sections that a phone shows. The
 * first section lists the day, and one more follows for each meeting in the order given, so
 * sorting is up to the caller. An unreadable calendar and a day without meetings both leave just
 * the first section, but with different sentences. The rendering of a single briefing is also used
 * on its own for a meeting's detailed view.
 */
import {
  BRIEFING_SECTION_HEADINGS,
  type BriefingDraft,
} from '../../../core/tools/deliveries/briefingSections.ts';
import { toLocalISO } from '../../../shared/localTime.ts';
import type { BriefSection, CalendarEventV1 } from '../relay/bundle.ts';

const NO_BRIEFING_MARKDOWN =
  '_No detailed briefing was available for this meeting when the bundle was published._';

interface BriefedMeeting {
  readonly event: CalendarEventV1;
  readonly briefing: BriefingDraft | null;
}

/**
 * Returns an overview of the day, followed by each of its meetings. If `meetings` is undefined, the
 * calendar couldn't be read.
 */
export function buildBriefSections(
  briefDate: string,
  meetings: readonly BriefedMeeting[] | undefined,
): BriefSection[] {
  const heading = `## Your ${briefDate} brief`;
  return [
    {
      id: 'overview',
      title: 'Overview',
      markdown: [heading, '', ...overview(briefDate, meetings)].join('\n'),
    },
    ...(meetings ?? []).map(({ event, briefing }, index) => ({
      id: `meeting-${index + 1}`,
      title: event.title,
      markdown: `## ${atClock(event)}\n\n${renderBriefingMarkdown(briefing)}`,
    })),
  ];
}

function overview(briefDate: string, meetings: readonly BriefedMeeting[] | undefined): string[] {
  if (!meetings) {
    return [
      `The calendar on your Mac couldn't be read, so the meetings on ${briefDate} are missing here.`,
    ];
  }
  if (meetings.length === 0) return [`No meetings on ${briefDate}. Enjoy the focus time.`];
  const count = `${meetings.length} ${meetings.length === 1 ? 'meeting' : 'meetings'}`;
  return [`${count} on ${briefDate}:`, '', ...meetings.map(({ event }) => `- ${atClock(event)}`)];
}

/**
 * Characters 11 to 15 of a local ISO time are hours and minutes: "2026-10-05T09:30:00" gives
 * "09:30".
 */
function atClock({ startsAt, title }: CalendarEventV1): string {
  return `${toLocalISO(new Date(startsAt)).slice(11, 16)} — ${title}`;
}

/**
 * Returns the briefing's lists under their headings, or a note that there is none if they are empty.
 */
export function renderBriefingMarkdown(briefing: BriefingDraft | null): string {
  // Lists belong to headings by position alone. If just the first and fifth lists have text, the
  // result has just the first and fifth headings.
  const sections = BRIEFING_SECTION_HEADINGS.flatMap((heading, position) => {
    const bullets = (briefing?.bullets?.[position] ?? []).filter((bullet) => bullet.trim() !== '');
    if (bullets.length === 0) return [];
    return [`## ${heading}\n${bullets.map((bullet) => `- ${bullet}`).join('\n')}`];
  });
  // With no briefing, no lists or only blank bullets, the joined text is empty, and `||` then
  // chooses the note.
  return sections.join('\n\n') || NO_BRIEFING_MARKDOWN;
}
