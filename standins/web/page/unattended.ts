/*
 * Sends the terminal a text version of what the page receives: finished cards, summaries and new
 * parts of transcripts. Cards and summaries are observed through listeners, transcripts through a
 * wrapper that has to be used in place of the original. All of them end in `tell`, which queues
 * the texts on one shared promise so that they are sent in the order of the calls.
 */
import { pointsOf } from '../../../src/data/memory/cardContents.ts';
import type { MeetingAnalysis } from '../../../src/data/memory/meetingAnalysis.ts';
import { call } from './bridge.ts';
import type { LiveCards } from './cards/liveCards.ts';
import { fromSources } from './cards/sources.ts';
import type { Session } from './session.ts';
import type { Summaries } from './summaries.ts';
import { clockTime } from './times.ts';
import { isWordless, type Part, type Transcripts } from './transcripts.ts';
import { note } from './ui.ts';
import { tellTerminal } from './webApp.ts';

// Without a display nobody sees the page: the terminal is told what appears on it.

let latest = Promise.resolve();
function tell(text: string): void {
  // Each text waits for the one before. The `catch` keeps the chain going: after a rejection,
  // later texts would otherwise be skipped. A text that fails is not sent again.
  latest = latest.then(() => tellTerminal(text)).catch(() => undefined);
}

/** Tells each card once it is finished. */
export function tellCards(cards: LiveCards): void {
  const told = new Set<string>();
  cards.listen(() => {
    for (const { id, title, content } of cards.cards) {
      // The listener goes through all cards at every change. One without content isn't marked as
      // told, so it gets its turn once the content is there.
      if (!content || told.has(id)) continue;
      told.add(id);
      const lines = pointsOf(content).map((item) => `         - ${item.replaceAll('*', '')}`);
      tell([`       Card: ${title}`, ...lines, `         ${fromSources(content)}`].join('\n'));
    }
  });
}

/** Tells what each meeting came to, or why that isn't known. */
export function tellSummaries({ bridge, account }: Session, summaries: Summaries): void {
  summaries.listen((id) => {
    const state = summaries.of(id);
    if (state === undefined || state === 'writing') return;
    // The check for an object comes first because `in` throws on a string.
    if (typeof state === 'object' && 'problem' in state) {
      tell(state.problem.text);
      return;
    }
    // The state only says that the writing is over; the text itself is fetched here. Without an
    // analysis, nothing is told.
    call(bridge.meetings.getAnalysis(account.id, id))
      .then(({ analysis }) => analysis && tell(summaryOf(analysis.analysis)))
      .catch(note);
  });
}

function summaryOf({ summary, decisions, actions }: MeetingAnalysis): string {
  return [
    `Summary: ${summary}`,
    ...decisions.map(({ decision = '' }) => `       Decided: ${decision}`),
    ...actions.map(({ action = '', owner = '' }) => `       To do: ${action} (${owner})`),
  ].join('\n');
}

/** Tells each new part of a transcript. */
export function toldTranscripts(transcripts: Transcripts): Transcripts {
  /** By the time at which they begin: a part can be saved anew. */
  const told = new Set<number>();
  // Only `get` and `save` are replaced. Parts saved through the original object are not told.
  return {
    ...transcripts,
    async get(id) {
      const meeting = await transcripts.get(id);
      // What is read back counts as told, so a meeting that is continued doesn't repeat its
      // earlier parts.
      meeting?.parts.forEach((part) => told.add(part.startMs));
      return meeting;
    },
    save(meeting) {
      transcripts.save(meeting);
      // Each save brings the whole meeting. If the first has a part at 0 and the second has parts
      // at 0 and 60000, the second tells only the one at 60000.
      for (const part of meeting.parts) {
        if (!told.has(part.startMs)) tell(textOf(part));
        told.add(part.startMs);
      }
      if (meeting.endedAt === undefined) return;
      tell(
        isWordless(meeting)
          ? 'The meeting has ended, and nothing was written down.'
          : 'The meeting has ended.',
      );
    },
  };
}

function textOf({ lines, notice }: Part): string {
  const said = lines.map(
    ({ speaker, text, mine, atMs }) =>
      `${clockTime(atMs)}  ${speaker || 'Someone'}${mine ? ' (you)' : ''}: ${text}`,
  );
  if (!notice) return said.join('\n');
  const noticed = notice.kind === 'question' ? 'You were asked' : 'Noticed';
  return [...said, `       ${noticed}: ${notice.text}`].join('\n');
}
