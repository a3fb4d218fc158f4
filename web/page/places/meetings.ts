/*
 * Lists the meetings by day in the log and shows the chosen one in the stage, with its analysis or
 * the reason why there is none. `path` holds the current address, which can also replace the list
 * with a transcript or cover the page with a card. showList() reads the entries again and leads to
 * showFound(), which applies the search, picks an entry and hands it to showPage(). That draws
 * again only if its key differs from `shown`, and contentOf() then fills in the text. News from
 * the recorder and the summaries takes the same route through showNewest().
 */
import { asMeetingId, type MeetingId } from '../../../src/shared/ids.ts';
import { type Child, el, fill, quiet, refocus, renew } from '../../../src/ui/elements.ts';
import { note, reasonOf, toast } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import { createPastCards } from '../cards/pastCards.ts';
import { byDay } from '../days.ts';
import { facts } from '../facts.ts';
import { icon } from '../icons.ts';
import { unwrittenText } from '../live/liveProblems.ts';
import { analysisView } from '../meetings/analysisView.ts';
import { type Entry, loadEntries, withWhom } from '../meetings/entries.ts';
import { createFind, type Find } from '../meetings/find.ts';
import type { Place } from '../place.ts';
import { problemView } from '../problemView.ts';
import type { Unwritten } from '../scribe.ts';
import type { SummaryState } from '../summaries.ts';
import { clockTime, dayAndTime } from '../times.ts';
import type { Meeting } from '../transcripts.ts';
import { createTranscriptView } from '../transcriptView.ts';
import { filler } from '../ui.ts';

/** Follows a meeting's id in the address when its transcript replaces the list. */
const TRANSCRIPT = 'transcript';
/** Takes that position if a card's id follows. The card then replaces the meeting's page. */
const CARD = 'card';

/** Copies usually follow within half a minute. */
const CHECK_AGAIN_MS = 3000;

export const meetingsPlace: Place = {
  id: 'meetings',
  name: 'Meetings',
  icon: 'meetings',
  open({ bar, log, stage, foot }, context) {
    const { bridge, account, recorder, summaries, transcripts } = context;
    const status = el('span', { className: 'quiet' });
    const list = el('div', { className: 'days' });
    const page = el('article', { className: 'read' });
    stage.append(page);
    const cards = createPastCards(context, stage, foot);
    /** Returns what of the meeting has no text yet. */
    const unwrittenOf = ({ id }: Entry): Unwritten | undefined =>
      recorder.unwritten.find(({ meeting }) => meeting.id === id);
    // The address without its first part: empty for the bare list, [id] for a meeting, [id,
    // 'transcript'] for its transcript. A card's id comes third, after either 'transcript' or
    // 'card'.
    let path: readonly string[] = [];
    /** When a transcript closes, the focus returns to where it was opened: here, or on the page. */
    let isOpenedInList = false;
    /** After a transcript is closed, the list is scrolled to where it was. */
    let listTop = 0;
    log.addEventListener('scroll', () => {
      // The log also scrolls while it holds a transcript. The list is detached then, and that
      // position must not overwrite the list's.
      if (list.isConnected) listTop = log.scrollTop;
    });

    /** They stay the same while the user types a search. */
    let loaded: Promise<Entry[]> | undefined;
    // The search may leave the chosen meeting's page as it is, in which case showPage() returns
    // early. The new words still have to be marked there, so showMarks() also runs from here.
    const find = createFind(context, transcripts, () => showFound().then(showMarks));
    find.element.addEventListener('focus', () => {
      loaded?.then(find.prepare).catch(note);
    });
    // Dropping `loaded` makes showFound() read the entries anew. A search calls showFound()
    // directly and so reuses them.
    const showList = (): Promise<void> => {
      loaded = undefined;
      return showFound();
    };
    const showFound = filler(list, async () => {
      loaded ??= loadEntries(context, transcripts);
      const entries = await loaded.catch((error: unknown) => {
        // A rejected promise that stayed in `loaded` would make each later search fail with the
        // same error.
        loaded = undefined;
        throw error;
      });
      const { first, further } = await find.among(entries);
      const found = [...first, ...further];
      // The meeting in the address wins even if the search doesn't find it. Otherwise the first
      // match is chosen, and without a match the first entry, so the page is empty only if there
      // are no meetings.
      const chosen = entries.find(({ id }) => id === path[0]) ?? found[0] ?? entries[0];
      showPage(chosen);
      find.element.hidden = entries.length === 0;
      if (!chosen) return [quiet('Your meetings will appear here.')];
      if (found.length === 0) return [quiet('No meetings found.')];
      const days = (some: readonly Entry[]): HTMLElement[] =>
        byDay(
          some,
          ({ startedAt }) => startedAt,
          (entry) => line(entry, entry === chosen, summaries.of(entry.id), find),
          'entries',
        );
      return [
        ...days(first),
        first.length > 0 &&
          further.length > 0 &&
          el('p', { className: 'further' }, 'Inside longer words'),
        ...days(further),
      ];
    });

    /** Text that is being read stays unchanged while other meetings get their summaries. */
    let shown = '';
    let readId: MeetingId | undefined;
    const showPage = (entry: Entry | undefined): void => {
      // This has to be compared before the next line overwrites readId.
      const isSame = readId === entry?.id;
      readId = entry?.id;
      const state = entry && summaries.of(entry.id);
      const { parts, problem } = (entry && unwrittenOf(entry)) ?? {};
      const isWhole = entry && recorder.isWhole(entry);
      // Holds what the page depends on, apart from the address. Without an entry it is
      // "[null,null,null,null,null,null]", which still differs from the initial '', so the first
      // call draws. Whoever needs a redraw for another reason sets `shown` to ''.
      const key = JSON.stringify([
        entry?.id,
        entry?.row?.createdAt,
        state,
        isWhole,
        parts,
        problem,
      ]);
      if (key === shown) return;
      shown = key;
      // The address may ask for a transcript that this entry doesn't have. The list then stays,
      // with the meeting's page beside it.
      const isOpened = entry?.heard !== undefined && path[1] === TRANSCRIPT;
      if (isOpened) {
        const view = createTranscriptView();
        // If its transcript is already open, it is being read.
        const top = isSame && !list.isConnected ? log.scrollTop : 0;
        fill(log, view.element);
        transcripts
          .get(entry.id)
          .then((meeting) => {
            if (!meeting) return;
            view.open(meeting);
            showWords(view.element, meeting);
            // The view is empty until the transcript arrives, so the old position can't be
            // restored sooner. It comes after showWords() so that the reader's place wins over the
            // words found.
            if (top > 0) log.scrollTop = top;
          })
          .catch((error: unknown) => toast(reasonOf(error), 'error'));
        log.scrollTop = 0;
        // Lets the keyboard reach the log to scroll it. The list consists of links that take the
        // focus themselves, so it sets this back to -1.
        log.tabIndex = 0;
        log.ariaLabel = 'Transcript';
        fill(
          bar,
          el(
            'a',
            { className: 'button plain back', href: `#meetings/${entry.id}` },
            icon('back'),
            'Meetings',
          ),
          el('h1', {}, entry.title ?? dayAndTime(entry.startedAt)),
          el('span', { className: 'quiet' }, whenAndWho(entry)),
        );
      } else {
        // While the list is visible, it and the search field stay attached. Putting them in again
        // could take the focus from somebody who is typing.
        if (!list.isConnected) fill(log, find.element, list);
        log.scrollTop = listTop;
        log.tabIndex = -1;
        log.ariaLabel = 'Meetings';
        fill(bar, el('h1', {}, 'Meetings'), status);
      }
      if (!entry) {
        fill(
          page,
          quiet(
            'After a meeting, you’ll find its summary here: what was decided, and what’s left to do.',
          ),
        );
        return;
      }
      const body = el('div', { className: 'read-on' });
      if (isOpened) {
        fill(page, body);
        refocus(log);
      } else renew(page, header(entry, transcripts.isRead), body);
      // The marks need the text, which arrives only once contentOf() has finished.
      void filler(body, () => contentOf(entry))().then(showMarks);
    };

    /** Scrolls to the words found on the meeting's page. */
    const showMarks = (): void => {
      find.searchWords.mark(page);
      // With 'nearest', nothing moves if the first mark is already in view.
      page.querySelector('mark')?.scrollIntoView({ block: 'nearest' });
    };
    /** Scrolls to the words found in the meeting's transcript, to the line with most of them. */
    const showWords = (turns: HTMLElement, meeting: Meeting): void => {
      const { searchWords } = find;
      if (searchWords.isNothing) return;
      // The names of others and what was said, but no times.
      for (const text of turns.querySelectorAll('.turn:not(.mine) strong, .turn > :last-child')) {
        searchWords.mark(text);
      }
      // The row is found by its position among the turns. There may be none at that position, or
      // one without a mark, and then the transcript doesn't scroll.
      const row = turns.children[find.rowIn(meeting)];
      if (row?.querySelector('mark')) row.scrollIntoView({ block: 'center' });
    };

    // The first case that applies decides: a stored analysis, a meeting still going on, speech not
    // yet written down, a summary being written, a summary that failed, and finally the button
    // that starts one. An analysis comes first, so an existing summary stays readable while parts
    // of the transcript are missing.
    const contentOf = async (entry: Entry): Promise<Child[]> => {
      // Cards opened from a transcript keep it in their address, so closing the card leads back to
      // it.
      const part = path[1] === TRANSCRIPT ? TRANSCRIPT : CARD;
      // The links are an extra: if they can't be read, the summary appears without them.
      const links = await cards.links(entry.id, `#meetings/${entry.id}/${part}`).catch(() => []);
      const state = summaries.of(entry.id);
      const unwritten = unwrittenOf(entry);
      const missing = unwritten && [
        problemView(
          {
            text: `${unwrittenText(unwritten.parts)} ${unwritten.problem?.text ?? ''}`.trim(),
            isInSettings: unwritten.problem?.isInSettings === true,
          },
          () => recorder.writeRest(true),
        ),
      ];
      const write = () => summaries.write(entry.heard ?? entry);
      // A row whose analysis turns out to be missing falls through to the cases below. A failed
      // call rejects the whole content, whereas a failure to read the learnt facts just leaves
      // them out.
      if (entry.row) {
        const [{ analysis }, learnt] = await Promise.all([
          call(bridge.meetings.getAnalysis(account.id, entry.id)),
          learntFrom(entry.id).catch(() => []),
        ]);
        // The summary exists here, but learning from it failed. That problem takes the place of
        // the facts, with a way to try again.
        const isUnlearnt = typeof state === 'object' && 'unlearnt' in state;
        const remembered = isUnlearnt ? [problemView(state.unlearnt, write)] : learnt;
        if (analysis) {
          return [...(missing ?? []), ...analysisView(analysis.analysis, links, remembered)];
        }
      }
      const linked = facts([{ title: 'Cards', points: links }]);
      if (entry.id === recorder.meeting?.id) {
        return [quiet('This meeting is still going on. Its summary will appear here.'), linked];
      }
      // It would only be the summary of half the meeting.
      if (!recorder.isWhole(entry)) {
        const writing = el('p', { className: 'quiet busy' }, 'Writing down what was said');
        return [...(missing ?? [writing]), linked];
      }
      if (state === 'writing') {
        return [el('p', { className: 'quiet busy' }, 'Writing the summary'), linked];
      }
      if (typeof state === 'object' && 'problem' in state) {
        return [problemView(state.problem, write), linked];
      }
      return [
        quiet('This meeting has no summary yet.'),
        el('p', {}, taskButton('Write the summary', write, { className: 'main' })),
        linked,
      ];
    };

    /** Returns the facts that the project memory learnt from the meeting and still believes. */
    const learntFrom = async (meetingId: MeetingId): Promise<string[]> => {
      const { sections } = await context.readProjectMemory();
      return Object.values(sections)
        .flat()
        .flatMap(({ content, sourceMeetingId }) => (sourceMeetingId === meetingId ? content : []));
    };

    const showNewest = (): void => {
      if (!page.checkVisibility()) return;
      // A newer meeting doesn't replace the one that is being read.
      if (path.length === 0 && readId !== undefined) path = [readId];
      void showList();
      showStatus().catch(note);
    };
    summaries.listen(showNewest);
    recorder.listen({
      // With its first words, the current meeting appears in the list.
      onTried({ parts }, _startMs, part) {
        // True just once per meeting, for its first words. If only the part at 30000 has lines,
        // trying that part passes. Trying a silent part at 60000 doesn't, because the start
        // differs, and if that part has words, two parts have lines.
        const saidIn = parts.filter(({ lines }) => lines.length > 0);
        if (part && saidIn.length === 1 && saidIn[0]?.startMs === part.startMs) showNewest();
      },
      onNamed: showNewest,
      onWaiting: showNewest,
    });

    if (!transcripts.isRead) {
      const showRead = (): void => {
        // The header's text depends on isRead, which isn't in the key. Without this reset, the
        // page would go on saying that the transcript can't be read.
        shown = '';
        showNewest();
      };
      transcripts.stored.then(showRead).catch(note);
    }

    let nextCheck: ReturnType<typeof setTimeout> | undefined;
    const showStatus = async (): Promise<void> => {
      const { total, unsynced } = await call(bridge.memory.status(account.id));
      // Several calls may overlap while they wait for the status. Clearing here, after the wait,
      // leaves at most one timer running.
      clearTimeout(nextCheck);
      if (unsynced > 0) {
        nextCheck = setTimeout(() => {
          if (status.checkVisibility()) showStatus().catch(note);
        }, CHECK_AGAIN_MS);
      }
      const copied =
        unsynced === 0
          ? 'Everything is copied to your account'
          : 'Not everything is copied to your account yet';
      // With a total of 0, saying that everything is copied would mean nothing, so the text stays
      // empty.
      status.textContent = total === 0 ? '' : copied;
    };

    document.addEventListener('keydown', ({ key, isComposing }) => {
      const [id, part, cardId] = path;
      // Escape also ends the composition of a character, and an open card or dialog comes before
      // the transcript. In those cases the transcript stays open.
      if (key !== 'Escape' || isComposing || part !== TRANSCRIPT || cardId !== undefined) return;
      if (!log.checkVisibility() || document.querySelector('dialog[open]')) return;
      location.hash = `#meetings/${id}`;
    });

    return (next, isOpened) => {
      if (isOpened) recorder.writeRest().catch(note);
      const [id = '', part, cardId] = next;
      const isTranscript = part === TRANSCRIPT;
      if (isTranscript && path[1] !== TRANSCRIPT) {
        // This has to be read now, while the link that was followed may still have the focus. Once
        // the transcript replaces the list, it is too late.
        isOpenedInList = list.contains(document.activeElement);
      }
      // These compare the old path with the next one, so they must come before `path` is
      // overwritten. From [a, 'transcript'] to [a], isClosed is true and the list returns. From
      // [a, 'card', c] to [a], isStillThere and hadCard are true, so the page keeps its text and
      // its scroll position.
      const isClosed = id === path[0] && !isTranscript && path[1] === TRANSCRIPT;
      const isStillThere =
        id === path[0] && isTranscript === (path[1] === TRANSCRIPT) && page.hasChildNodes();
      const hadCard = path[2] !== undefined;
      path = next;
      if (cardId === undefined) cards.close();
      else {
        // It may be one of the current meeting.
        context.cards.setSeen(cardId, true);
        cards.open(
          asMeetingId(id),
          cardId,
          `#meetings/${id}${isTranscript ? `/${TRANSCRIPT}` : ''}`,
        );
      }
      // The page below an open card stays as it was.
      if (isStillThere && (cardId !== undefined || hadCard)) return;
      stage.scrollTop = 0;
      // The key doesn't contain the address, so going from a meeting's page to its transcript
      // would otherwise draw nothing.
      shown = '';
      void showList().then(() => {
        if (id === '') return;
        const chosen = list.querySelector<HTMLElement>('[aria-current]');
        chosen?.scrollIntoView({ block: 'nearest' });
        if (!isClosed) return;
        // The link or button that opened the transcript was replaced in the meantime, so its
        // current counterpart is looked up. The focus must not scroll, since the list has just
        // been put in position.
        const opener = isOpenedInList ? chosen : page.querySelector<HTMLElement>('header .button');
        opener?.focus({ preventScroll: true });
      });
      showStatus().catch(() => (status.textContent = ''));
    };
  },
};

function line(
  entry: Entry,
  isChosen: boolean,
  summary: SummaryState | undefined,
  find: Find,
): HTMLElement {
  // During a search, the words found take the place of the usual gist, even while a summary is
  // being written.
  const { id, startedAt, title, heard, row } = entry;
  const counts = row && `${count(row.decisions, 'decision')}, ${count(row.actions, 'action item')}`;
  const name = el('strong', {}, title || row?.shortSummary || heard?.firstWords || 'A meeting');
  const gist = el('span', { className: 'quiet' });
  if (!find.searchWords.isNothing) {
    find.searchWords.mark(name);
    find.showWords(entry, gist);
  } else if (summary === 'writing') {
    gist.classList.add('busy');
    gist.textContent = 'Writing the summary';
  } else {
    // Without a title, the short summary already serves as the name, so the counts follow it
    // instead of the same text again: "1 decision, 3 action items", for example.
    gist.textContent = (title && row?.shortSummary) || counts || 'No summary yet';
  }
  // If the search found something that was said, the link leads straight to the transcript, where
  // showWords() scrolls to it.
  const link = el(
    'a',
    { href: find.isSaid(entry) ? `#meetings/${id}/${TRANSCRIPT}` : `#meetings/${id}` },
    el('span', { className: 'time' }, clockTime(startedAt)),
    name,
    gist,
  );
  if (isChosen) link.ariaCurrent = 'true';
  return el('li', {}, link);
}

/**
 * An entry without a transcript gets an explanation instead of the button. isRead tells the two
 * reasons apart: the transcripts were read and this one is gone, or they couldn't be read at all.
 */
function header(entry: Entry, isRead: boolean): HTMLElement {
  const { id, startedAt, title, heard } = entry;
  return el(
    'header',
    {},
    el(
      'div',
      { className: 'row' },
      el('h2', {}, title ?? dayAndTime(startedAt)),
      heard &&
        el('a', { className: 'button push', href: `#meetings/${id}/${TRANSCRIPT}` }, 'Transcript'),
    ),
    quiet(whenAndWho(entry)),
    !heard &&
      quiet(
        isRead
          ? 'This window has lost the transcript. Kelvo’s memory still has it: ask about it in the chat.'
          : 'The transcript can’t be read right now. Is the disk full?',
      ),
  );
}

/** Shown next to the title, or next to the time if the calendar has no title. */
function whenAndWho({ startedAt, title, heard }: Entry): string {
  const time = title === undefined ? '' : dayAndTime(startedAt);
  // Empty parts are dropped, so no comma is left over if the time or the people are missing.
  return [time, heard ? withWhom(heard) : ''].filter((part) => part !== '').join(', ');
}

function count(number: number, what: string): string {
  return `${number} ${what}${number === 1 ? '' : 's'}`;
}
