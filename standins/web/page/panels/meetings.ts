/*
 * Lists the account's meetings, with those that have only a transcript ahead of those with a
 * summary, and counts the stored records in a second card. Summaries come from the bridge and
 * transcripts from the page's own store, and the two are matched by meeting id. A line fetches or
 * builds its content when it is first opened. Summarising a meeting refreshes the list, where it
 * then appears with its summary. Both cards load again each time the panel comes into view.
 */
import type { MeetingListRow } from '../../../../src/memory/analysisStore.ts';
import type { MeetingAnalysis } from '../../../../src/memory/meetingAnalysis.ts';
import { call } from '../bridge.ts';
import type { Panel } from '../panel.ts';
import { summarise } from '../summaries.ts';
import { type Meeting, openTranscripts } from '../transcripts.ts';
import { createTranscriptView, showParts } from '../transcriptView.ts';
import { card, dayAndTime, el, quiet, reasonOf, taskButton } from '../ui.ts';

export const meetingsPanel: Panel = {
  id: 'meetings',
  label: 'Meetings',
  icon: 'meetings',
  mount(root, context) {
    const { bridge, account } = context;
    const transcripts = openTranscripts(account.id);

    // With one record and nothing unsynced, this reads “1 record on this computer, all copied to
    // your account.”
    const kept = card('', '', async () => {
      const { total, unsynced } = await call(bridge.memory.status(account.id));
      const waiting =
        unsynced === 0 ? 'all copied to your account' : `${unsynced} still to be copied`;
      return [quiet(`${count(total, 'record')} on this computer, ${waiting}.`)];
    });

    const meetings = card('Meetings', 'What was said, decided and left open.', async () => {
      const { meetings: rows } = await call(bridge.meetings.list(account.id)).catch(
        (error: unknown) => {
          // If the list can't be had, the transcripts are still shown, all as not summarised. The
          // error reaches the card only when there is nothing else to show.
          if (transcripts.list().length === 0) throw error;
          return { meetings: [] };
        },
      );
      // Keeps a meeting that has both a transcript and a summary from being listed twice: its row
      // wins.
      const summarised = new Set(rows.map((row) => row.meetingId));
      const entries = [
        ...transcripts
          .list()
          .filter((meeting) => !summarised.has(meeting.id))
          .map((meeting) => withoutSummary(meeting)),
        ...rows.map((row) => withSummary(row)),
      ];
      return entries.length > 0 ? entries : [quiet('None yet. The first one starts under Live.')];
    });

    const withSummary = (row: MeetingListRow): HTMLElement => {
      // Can be missing, since a row doesn't depend on a transcript in this store. The line then
      // shows the date of the row and opens without a transcript.
      const transcript = transcripts.get(row.meetingId);
      const counts = [
        count(row.decisions, 'decision'),
        count(row.actions, 'action'),
        count(row.openQuestions, 'open question'),
      ];
      return entry(
        row.shortSummary || 'A meeting',
        `${dayAndTime(transcript?.startedAt ?? Date.parse(row.createdAt))} · ${counts.join(', ')}`,
        async () => {
          // Asked for on opening, so the list stays light. The analysis may be gone by then, which
          // the text below allows for.
          const { analysis } = await call(bridge.meetings.getAnalysis(account.id, row.meetingId));
          return [
            ...(analysis
              ? analysisOf(analysis.analysis)
              : [quiet('There is no summary any more.')]),
            ...transcriptOf(transcript),
          ];
        },
      );
    };

    const withoutSummary = (meeting: Meeting): HTMLElement => {
      // Takes the first line of the whole meeting, passing over parts that have none.
      const firstWords = meeting.parts.flatMap((part) => part.lines)[0]?.text ?? 'Nothing was said';
      return entry(
        firstWords,
        `${dayAndTime(meeting.startedAt)} · not summarised yet`,
        async () => [
          taskButton(
            'Summarise',
            async () => {
              await summarise(context, meeting);
              // The new list replaces this line, button included, by one with the summary. It
              // isn't reached if the summary fails.
              await meetings.refresh();
            },
            'button small',
          ),
          ...transcriptOf(meeting),
        ],
      );
    };

    root.append(meetings.element, kept.element);
    // Nothing is loaded at mounting; the first showing does that.
    return () => {
      void meetings.refresh();
      void kept.refresh();
    };
  },
};

/** A line that opens into what `content` gives. */
function entry(title: string, detail: string, content: () => Promise<HTMLElement[]>): HTMLElement {
  const body = el('div', { className: 'entry-body' });
  const details = el(
    'details',
    { className: 'entry' },
    el('summary', {}, el('strong', {}, title), el('span', {}, detail)),
    body,
  );
  details.addEventListener('toggle', () => {
    // The event also comes when the line closes. A body that has been filled, with content or with
    // an error, stays as it is until the list builds a new line.
    if (!details.open || body.childElementCount > 0) return;
    content().then(
      (children) => body.append(...children),
      (error: unknown) => body.append(el('p', { className: 'problem' }, reasonOf(error))),
    );
  });
  return details;
}

/**
 * Lays out the summary and then the lists. A list without items loses its heading too, and items
 * that affect the user are marked “you”.
 */
function analysisOf(analysis: MeetingAnalysis): HTMLElement[] {
  // The second value of an item may be absent, as it is for topics, and only a plain true gives
  // the mark.
  const list = (
    title: string,
    items: [text: string, affectsUser?: boolean | undefined][],
  ): HTMLElement[] =>
    items.length === 0
      ? []
      : [
          el('h3', {}, title),
          el(
            'ul',
            {},
            ...items.map(([text, affectsUser]) =>
              el('li', {}, text, affectsUser === true && el('span', { className: 'mark' }, 'you')),
            ),
          ),
        ];
  // Leaves out what is missing, so no separator is left dangling: an action “Send the plan”
  // without an owner, due “Friday”, gives “Send the plan · Friday”.
  const joined = (...parts: (string | undefined)[]): string =>
    parts.filter((part) => part !== undefined && part !== '').join(' · ');
  return [
    el('p', {}, analysis.summary),
    ...list(
      'Decisions',
      analysis.decisions.map((item) => [joined(item.decision, item.context), item.affectsUser]),
    ),
    ...list(
      'Actions',
      analysis.actions.map((item) => [
        joined(item.action, item.owner, item.deadline),
        item.affectsUser,
      ]),
    ),
    ...list(
      'Topics',
      analysis.topics.map((item) => [joined(item.name, item.summary)]),
    ),
    ...list(
      'Open questions',
      analysis.openQuestions.map((item) => [item.text, item.affectsUser]),
    ),
    ...list(
      'Next steps',
      analysis.nextSteps.map((item) => [item.text, item.affectsUser]),
    ),
  ];
}

/**
 * Gives an empty array without a meeting, so callers can spread the result without a check.
 */
function transcriptOf(meeting: Meeting | undefined): HTMLElement[] {
  if (!meeting) return [];
  const view = createTranscriptView();
  showParts(view, meeting.parts);
  return [el('h3', {}, 'Transcript'), view.element];
}

/**
 * Adds an s to any number but 1: “0 actions”, “1 action”, “2 actions”. It suits only words with a
 * regular plural.
 */
function count(number: number, what: string): string {
  return `${number} ${what}${number === 1 ? '' : 's'}`;
}
