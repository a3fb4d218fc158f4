/*
 * Turns the desktop's prepared bundle into the elements of the phone's day page: a heading, a note
 * on when it was prepared, and one foldable entry per meeting. Each entry joins a calendar event
 * with its preparation, whose Markdown is cut into short points. Without a bundle, or without
 * meetings, a text takes their place. Nothing is kept between calls, so the caller decides when to
 * draw again.
 */
import { lexer, type MarkedToken } from 'marked';

import type { CalendarEventV1, MeetingPrepV1 } from '../../../src/agent/mobile/relay/bundle.ts';
import { type Child, el, quiet } from '../../../src/ui/elements.ts';
import { icon } from '../icons.ts';
import { wordsOf } from '../markdown.ts';
import { clockTime, dayOf } from '../times.ts';
import { NOTHING } from '../today/briefingView.ts';
import type { PhoneDay } from './backEnd.ts';

/** The next working day as the desktop prepared it. */
export function dayView({ name, bundle }: PhoneDay, now = Date.now()): HTMLElement[] {
  if (!bundle) {
    return [
      el('h1', {}, dayOf(now)),
      quiet(
        `Every evening at 21:00, ${name}’s desktop prepares the next working day. It appears here.`,
      ),
    ];
  }
  const { briefDate, generatedAt, meetingPreps, calendar, brief } = bundle;
  // Follows the order of the preparations, not of the calendar. A preparation whose event isn't in
  // the calendar is left out; if that leaves none, the page shows the text of the brief instead.
  const meetings = meetingPreps.flatMap((prep) => {
    const event = calendar.find(({ id }) => id === prep.calendarEventId);
    return event ? [meetingView(event, prep)] : [];
  });
  return [
    // At noon, so that no time zone changes the day.
    el('h1', {}, dayOf(Date.parse(`${briefDate}T12:00`), now)),
    quiet(
      `Prepared ${dayBefore(Date.parse(generatedAt), now)} at ${clockTime(Date.parse(generatedAt))} for ${name}`,
    ),
    meetings.length > 0
      ? el('section', { className: 'day', ariaLabel: 'Meetings' }, ...meetings)
      : // The day's first section says why there is none.
        el('p', {}, textOf(brief.sections[0]?.markdown ?? '')),
  ];
}

/**
 * Compares calendar days, not hours. At 07:00 on Tuesday, something from 21:00 on Monday isn't
 * from today, but matches the day 24 hours ago, so it is "yesterday" although only ten hours have
 * passed.
 */
function dayBefore(ms: number, now: number): string {
  const day = dayOf(ms, now);
  if (day === dayOf(now, now)) return 'today';
  return day === dayOf(now - 24 * 3_600_000, now) ? 'yesterday' : `on ${day}`;
}

function meetingView({ title, startsAt }: CalendarEventV1, prep: MeetingPrepV1): HTMLElement {
  return el(
    'details',
    {},
    el(
      'summary',
      {},
      el('span', { className: 'time' }, clockTime(Date.parse(startsAt))),
      el('strong', {}, title),
      icon('unfold'),
    ),
    el('ul', { className: 'points' }, ...pointsOf(prep).map((point) => el('li', {}, ...point))),
  );
}

/** What matters most comes last in a briefing, but first here. */
function pointsOf({ detailedBriefMarkdown, openQuestions, jiraTickets }: MeetingPrepV1): Child[][] {
  // Starts with one empty section, so text before the first heading has a place to go. Each
  // heading opens another, and its own words are dropped.
  const sections: string[][] = [[]];
  for (const token of lexer(detailedBriefMarkdown) as MarkedToken[]) {
    if (token.type === 'heading') sections.push([]);
    else if (token.type === 'list') sections.at(-1)?.push(...token.items.map(({ text }) => text));
    else if (token.type === 'paragraph') {
      // Removes the underscores around a paragraph that is in italics as a whole: "_No notes_"
      // becomes "No notes". The s flag lets this work across line breaks.
      sections.at(-1)?.push(token.text.replace(/^_(.*)_$/s, '$1'));
    }
  }
  // Reverses the sections but keeps the order within each: [[a, b], [c]] becomes c, a, b. Points
  // that equal NOTHING are left out.
  const points = sections
    .toReversed()
    .flat()
    .filter((point) => point !== NOTHING);
  // Every meeting includes all open tickets. Only those that it mentions matter here.
  const tickets = jiraTickets.flatMap(({ key }) =>
    detailedBriefMarkdown.includes(key) ? key : [],
  );
  return [
    ...points.map(wordsOf),
    ...openQuestions.map((question) => ['Open: ', ...wordsOf(question)]),
    ...(tickets.length > 0 ? [[`Yours: ${tickets.join(', ')}`]] : []),
  ];
}

/**
 * Only paragraphs at the top level count; headings and lists are skipped. Empty Markdown gives an
 * empty string.
 */
function textOf(markdown: string): string {
  return (lexer(markdown) as MarkedToken[])
    .flatMap((token) => (token.type === 'paragraph' ? [token.text] : []))
    .join(' ');
}
