/*
 * Writes finished cards, meeting results and spoken turns to the terminal as the page's data
 * changes. Cards and summaries are followed through listeners, while transcripts are followed by
 * wrapping the store, so that saving a meeting also prints what is new in it. Whatever is printed
 * passes through one shared queue, which keeps paragraphs from different sources in order. Cards
 * and turns are offered again with each change, so sets in memory record what has already been
 * handled.
 */
import { pointsOf } from '../../src/data/memory/cardContents.ts';
import type { MeetingAnalysis } from '../../src/data/memory/meetingAnalysis.ts';
import { createQueue } from '../../src/shared/queue.ts';
import { note } from '../../src/ui/messages.ts';
import { call } from './bridge.ts';
import { kindOf } from './cards/cardParts.ts';
import type { LiveCards } from './cards/liveCards.ts';
import { fromSources } from './cards/sources.ts';
import type { Session } from './session.ts';
import { isUnderway, type Summaries } from './summaries.ts';
import { duration } from './times.ts';
import { isWordless, type Meeting, type Transcripts } from './transcripts.ts';
import { ENDED, type Turn, turnsOf } from './transcriptTurns.ts';
import { printInTerminal } from './webApp.ts';

// Without a display, nobody sees the page, so what appears on it is printed in the terminal.

const inOrder = createQueue();
/** Each text is a separate paragraph. */
function print(text: string): void {
  // A failure to print is dropped here, so callers neither wait nor handle errors.
  inOrder(() => printInTerminal(`${text}\n`)).catch(() => undefined);
}

/** Prints each card once it is finished. */
export function printCards(cards: LiveCards): void {
  const printed = new Set<string>();
  cards.listen(() => {
    for (const card of cards.cards) {
      const { id, title, content } = card;
      // A card without content isn't marked, so a later call can still print it. Once printed,
      // changes to its content aren't shown.
      if (!content || printed.has(id)) continue;
      printed.add(id);
      const points = pointsOf(content).map((item) => `- ${item.replaceAll(/[*`]/g, '')}`);
      const lines = [`${kindOf(card)}: ${title}`, ...points, fromSources(content)];
      print(lines.map((line) => `      ${line}`).join('\n'));
    }
  });
}

/** Prints the result of each meeting, or why there is none. */
export function printSummaries({ bridge, account }: Session, summaries: Summaries): void {
  summaries.listen((id) => {
    const state = summaries.of(id);
    if (state === undefined || isUnderway(state)) return;
    if (typeof state === 'object' && 'problem' in state) {
      print(state.problem.text);
      return;
    }
    // Reached only if the state is known, no longer underway and not a problem. The state doesn't
    // carry the text, so the analysis is fetched.
    call(bridge.meetings.getAnalysis(account.id, id))
      .then(({ analysis }) => analysis && print(summaryOf(analysis.analysis, account.name)))
      .catch(note);
  });
}

function summaryOf({ summary, decisions, actions }: MeetingAnalysis, engineer: string): string {
  const list = (heading: string, points: readonly string[]): string[] =>
    points.length > 0 ? ['', heading, ...points.map((point) => `- ${point}`)] : [];
  return [
    'Summary',
    summary,
    ...list(
      'Decided',
      decisions.map(({ decision = '' }) => decision),
    ),
    ...list(
      'To do',
      actions.map(({ action = '', owner, deadline }) => {
        // With the engineer as owner and the deadline "Friday", "Send the report" becomes "Send
        // the report (you, Friday)". With neither owner nor deadline, there are no brackets.
        const who = owner === engineer ? 'you' : owner;
        const details = [who, deadline].filter(Boolean).join(', ');
        return details === '' ? action : `${action} (${details})`;
      }),
    ),
  ].join('\n');
}

/** Prints who said what, as soon as the sentence is complete. */
export function printedTranscripts(transcripts: Transcripts): Transcripts {
  const printed = new Set<string>();
  const over = new Set<string>();
  // Marks the turns it returns as printed, so a second call with the same meeting returns none of
  // them.
  const newTurns = (meeting: Meeting): Turn[] => {
    const turns = turnsOf(meeting.parts).filter((row) => 'text' in row);
    // The next part continues it.
    const isTorn = meeting.endedAt === undefined && !ENDED.test(turns.at(-1)?.text ?? '');
    // The torn turn is left out before the filter marks it, so it is printed whole later: "We
    // should" waits until it reads "We should wait." Once the meeting has ended, it is printed as
    // it stands.
    return (isTorn ? turns.slice(0, -1) : turns).filter(({ atMs, text }) => {
      const key = `${atMs} ${text}`;
      const isNew = !printed.has(key);
      printed.add(key);
      return isNew;
    });
  };
  return {
    ...transcripts,
    async get(id) {
      const meeting = await transcripts.get(id);
      // The result is ignored on purpose: this marks the existing turns, so that a later save
      // prints only what was added.
      if (meeting) newTurns(meeting);
      return meeting;
    },
    save(meeting) {
      transcripts.save(meeting);
      const { id, startedAt, endedAt } = meeting;
      const lines = newTurns(meeting).map(
        ({ speaker, mine, atMs, text }) =>
          `${duration(atMs - startedAt)}  ${mine ? 'You' : speaker || 'Someone'}: ${text}`,
      );
      if (lines.length > 0) print(lines.join('\n'));
      // A meeting may be saved again after its end, but its end is announced once.
      if (endedAt === undefined || over.has(id)) return;
      over.add(id);
      print(
        isWordless(meeting)
          ? 'The meeting has ended, and nothing was written down.'
          : 'The meeting has ended.',
      );
    },
  };
}
