/*
 * Lists past meetings in the log and shows the chosen one on the stage, with its summary, its
 * cards or a button to write the summary. The address decides: its parts are kept in `path` as
 * meeting id, then `transcript` or `card`, then a card's id. A new address sets `path`, opens or
 * closes the card, and runs `showList`, which loads the entries and hands the chosen one to
 * `showPage`; that fills the page through `contentOf`. `path` must be set first, since all three
 * read it.
 */
import { call } from '../bridge.ts';
import { createPastCards } from '../cards/pastCards.ts';
import { byDay } from '../days.ts';
import { facts } from '../facts.ts';
import { icon } from '../icons.ts';
import { analysisView } from '../meetings/analysisView.ts';
import { type Entry, loadEntries, withWhom } from '../meetings/entries.ts';
import type { Place } from '../place.ts';
import { summarise } from '../summaries.ts';
import { clockTime, dayAndTime } from '../times.ts';
import { openTranscripts } from '../transcripts.ts';
import { createTranscriptView } from '../transcriptView.ts';
import { type Child, el, fill, filler, quiet, taskButton } from '../ui.ts';

/** What follows a meeting in the address when its transcript takes the list's place. */
const TRANSCRIPT = 'transcript';
/** Stands there otherwise when a card's id follows: that card takes the place of the meeting's page. */
const CARD = 'card';

export const meetingsPlace: Place = {
  id: 'meetings',
  name: 'Meetings',
  icon: 'meetings',
  open({ bar, log, stage, foot }, context) {
    const { bridge, account } = context;
    const transcripts = openTranscripts(account.id);
    const status = el('span', { className: 'quiet' });
    const list = el('div', { className: 'days' });
    const page = el('article', { className: 'read' });
    stage.append(page);
    const cards = createPastCards(context, stage, foot);
    let path: readonly string[] = [];
    /** Back from a transcript, the list is where it was. */
    let listTop = 0;
    log.addEventListener('scroll', () => {
      // The log also holds transcripts, whose scrolling must not overwrite the place remembered
      // for the list.
      if (list.isConnected) listTop = log.scrollTop;
    });

    const showList = filler(list, async () => {
      const entries = await loadEntries(context, transcripts);
      // An id that isn't among the entries, or none at all, falls back to the first entry; without
      // entries `chosen` is undefined.
      const chosen = entries.find(({ id }) => id === path[0]) ?? entries[0];
      showPage(chosen);
      if (!chosen) return [quiet('Your meetings will be here.')];
      return byDay(
        entries,
        ({ startedAt }) => startedAt,
        (entry) => line(entry, entry === chosen),
        'entries',
      );
    });

    const showPage = (entry: Entry | undefined): void => {
      // An entry without a transcript keeps the list, even when the address asks for the
      // transcript.
      const isOpened = entry?.transcript !== undefined && path[1] === TRANSCRIPT;
      if (isOpened) {
        const view = createTranscriptView();
        view.open(entry.transcript);
        fill(log, view.element);
        log.scrollTop = 0;
        fill(
          bar,
          el(
            'a',
            { className: 'button plain back', href: `#meetings/${entry.id}` },
            icon('back'),
            'Meetings',
          ),
          el('h1', {}, dayAndTime(entry.startedAt)),
          el('span', { className: 'quiet' }, withWhom(entry.transcript)),
        );
      } else {
        fill(log, list);
        log.scrollTop = listTop;
        fill(bar, el('h1', {}, 'Meetings'), status);
      }
      if (!entry) {
        fill(
          page,
          quiet('After a meeting, its summary is here: what was decided, and what is left to do.'),
        );
        return;
      }
      // Each call makes a new body, so content that arrives late for an earlier entry lands in an
      // element that is no longer on the page.
      const body = el('div', { className: 'read-on' });
      fill(page, !isOpened && header(entry), body);
      void filler(body, () => contentOf(entry))();
    };

    const contentOf = async (entry: Entry): Promise<Child[]> => {
      // Keeps the log as it is when a card is opened: from `#meetings/17/transcript` the links go
      // on below `transcript`, from `#meetings/17` below `card`. Either way the card's id comes
      // third, where the address is read.
      const part = path[1] === TRANSCRIPT ? TRANSCRIPT : CARD;
      // Without its cards the meeting can still be read, so a failure here only means no links.
      const links = await cards.links(entry.id, `#meetings/${entry.id}/${part}`).catch(() => []);
      // A row alone isn't enough: if no analysis comes back, the entry is treated like one without
      // a summary.
      if (entry.row) {
        const { analysis } = await call(bridge.meetings.getAnalysis(account.id, entry.id));
        if (analysis) return analysisView(analysis.analysis, links);
      }
      const linked = facts([{ title: 'Cards', points: links }]);
      // Checked before the button is offered, so that no summary is asked for while the meeting is
      // still recorded.
      if (entry.id === context.recorder.meeting?.id) {
        return [quiet('This meeting still goes on. Its summary will be here.'), linked];
      }
      return [
        quiet('This meeting has no summary yet.'),
        el(
          'p',
          {},
          taskButton(
            'Write the summary',
            async () => {
              await summarise(context, entry.transcript ?? entry);
              // Loads the entries again, which brings the new summary to both the list and the
              // page.
              await showList();
            },
            { className: 'main' },
          ),
        ),
        linked,
      ];
    };

    const showStatus = async (): Promise<void> => {
      // With a total of 12 and 3 unsynced this reads "12 records, 3 still to be copied to your
      // account"; with 1 and 0, "1 record, all copied to your account". No records, or a failure,
      // leave it empty.
      const { total, unsynced } = await call(bridge.memory.status(account.id));
      const copied = unsynced === 0 ? 'all copied' : `${unsynced} still to be copied`;
      status.textContent =
        total === 0 ? '' : `${count(total, 'record')}, ${copied} to your account`;
    };

    return (next) => {
      const [id = '', part, cardId] = next;
      const isTranscript = part === TRANSCRIPT;
      // Same meeting, and the transcript open in both addresses or in neither. Going from
      // `#meetings/17` to a card of 17 counts as still there; going to its transcript doesn't.
      const isStillThere =
        id === path[0] && isTranscript === (path[1] === TRANSCRIPT) && page.hasChildNodes();
      // Has to be read before `path` is replaced. It makes closing a card leave the page alone,
      // whereas coming back to the same address without a card loads it afresh.
      const hadCard = path[2] !== undefined;
      path = next;
      if (cardId === undefined) cards.close();
      else cards.open(id, cardId, `#meetings/${id}${isTranscript ? `/${TRANSCRIPT}` : ''}`);
      // What a card covers stays as it was.
      if (isStillThere && (cardId !== undefined || hadCard)) return;
      stage.scrollTop = 0;
      void showList();
      showStatus().catch(() => (status.textContent = ''));
    };
  },
};

function line({ id, startedAt, transcript, row }: Entry, isChosen: boolean): HTMLElement {
  const firstWords = transcript?.parts.flatMap(({ lines }) => lines)[0]?.text;
  // The title is the short summary, else the first words said. `||` also passes over an empty
  // summary, which `??` would show.
  const link = el(
    'a',
    { href: `#meetings/${id}` },
    el('span', { className: 'time' }, clockTime(startedAt)),
    el('strong', {}, row?.shortSummary || firstWords || 'A meeting'),
    el(
      'span',
      { className: 'quiet' },
      row
        ? `${count(row.decisions, 'decision')}, ${count(row.actions, 'action item')}`
        : 'No summary yet',
    ),
  );
  if (isChosen) link.ariaCurrent = 'true';
  return el('li', {}, link);
}

function header({ id, startedAt, transcript }: Entry): HTMLElement {
  return el(
    'header',
    {},
    el(
      'div',
      { className: 'row' },
      el('h2', {}, dayAndTime(startedAt)),
      transcript &&
        el('a', { className: 'button push', href: `#meetings/${id}/${TRANSCRIPT}` }, 'Transcript'),
    ),
    transcript && quiet(withWhom(transcript)),
  );
}

function count(number: number, what: string): string {
  return `${number} ${what}${number === 1 ? '' : 's'}`;
}
