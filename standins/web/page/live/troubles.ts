/*
 * Keeps a list of lines about what is going wrong, at most one for each kind of trouble. Events
 * from the recorder and the cards either write a line or end it, and both go through the same map.
 * Parts not yet written down are the exception in that they get a line for each meeting, redrawn
 * whenever the current meeting changes.
 */
import type { PlaceContext } from '../place.ts';
import { settingsLink } from '../problemView.ts';
import type { Unwritten } from '../scribe.ts';
import { dayAndTime } from '../times.ts';
import type { Meeting } from '../transcripts.ts';
import { type Child, el, note, taskButton, toast } from '../ui.ts';
import { keyTrouble } from './listeningKey.ts';

/**
 * The meeting's id is part of the `waiting` kind, so several meetings can have a line at once.
 */
type Kind = 'key' | 'farEnd' | 'microphone' | `waiting ${string}` | 'memory' | 'cards';

/** After the last words of a meeting, nobody tells this page that they are stored. */
const MAKE_ROOM =
  'Is the disk full? Make room before you close Kelvo, and half a minute later all of it is stored.';

export interface Troubles {
  readonly element: HTMLElement;
  /** Looks whether the engineer has mended the key meanwhile. */
  lookAgain(): void;
}

/** What keeps Kelvo from hearing or writing, one line each, until it is mended. */
export function createTroubles(context: PlaceContext): Troubles {
  const { recorder, cards } = context;
  const element = el('div', { className: 'troubles', role: 'status' });
  const lines = new Map<Kind, HTMLElement>();

  // A second call for the same kind rewrites the line where it stands. Only a new line can lead to
  // a toast, so repeated news of one trouble doesn't pile up.
  const say = (kind: Kind, title: string, detail: string, ...actions: Child[]): void => {
    const line = lines.get(kind) ?? el('div');
    line.replaceChildren(
      el('p', {}, el('strong', {}, title), ` ${detail}`),
      el('div', { className: 'row' }, ...actions),
    );
    lines.set(kind, line);
    if (line.isConnected) return;
    element.append(line);
    // Whoever has another place open would learn of it after the meeting.
    if (!line.checkVisibility()) toast(`${title} ${detail}`, 'error');
  };
  // Does nothing if there is no such line, so callers needn't check.
  const end = (kind: Kind): void => {
    lines.get(kind)?.remove();
    lines.delete(kind);
  };

  const checkKey = async (meeting: Meeting): Promise<void> => {
    const reason = await keyTrouble(context);
    // The meeting may have ended or given way to another while the check was under way, so it is
    // compared again after the wait.
    if (reason === undefined || recorder.meeting !== meeting) {
      end('key');
      return;
    }
    const mend = el('a', { className: 'button', href: '#settings/models' }, 'Check the key');
    say('key', 'Nothing can be written down yet.', reason, mend);
  };

  // The last list received, kept so that a change of meeting can reword the lines and a new list
  // can be compared with it.
  let waiting: readonly Unwritten[] = [];
  const showWaiting = (): void => {
    for (const { meeting, parts, reason } of waiting) {
      const { meeting: current } = recorder;
      const what = `${parts === 1 ? 'One part is' : `${parts} parts are`} not written down yet.`;
      // The program follows one meeting at a time.
      const isLater = current !== undefined && meeting !== current;
      const why = isLater ? 'The rest follows after this meeting.' : reason;
      const name = meeting.event?.title ?? dayAndTime(meeting.startedAt);
      // The current meeting needs no name, so the count is the title: "3 parts are not written
      // down yet." Another meeting's line begins with its name, and the count moves into the
      // detail. `trim` is for an empty reason.
      const [title, detail] =
        meeting === current ? [what, why] : [`${name}:`, `${what} ${why}`.trim()];
      say(
        `waiting ${meeting.id}`,
        title,
        detail,
        !isLater && taskButton('Try again', recorder.writeRest),
        taskButton('Leave out', () => recorder.dropRest(meeting), { className: 'plain' }),
      );
    }
  };

  recorder.listen({
    onChange() {
      showWaiting();
      // The `waiting` lines aren't in this list because they outlive their meeting. `memory` isn't
      // either: it goes when a new meeting is there or when storing works again.
      for (const kind of ['key', 'farEnd', 'microphone', 'cards'] as const) end(kind);
      if (!recorder.meeting) return;
      end('memory');
      checkKey(recorder.meeting).catch(note);
    },
    // A part that came back shows that speech is being written down, so the line about the key can
    // go without another check.
    onTried(_meeting, _startMs, part) {
      if (part) end('key');
    },
    onFarEndLost(shareAgain) {
      const again = taskButton('Share again', async () => {
        // The line goes only once sharing has worked; if it fails, the button stays for another
        // try.
        await shareAgain();
        end('farEnd');
      });
      say('farEnd', 'The others are not heard any more.', 'You still are.', again);
    },
    onMicrophone(isHeard) {
      if (isHeard) end('microphone');
      else say('microphone', 'You are not heard any more.', 'Plug in a microphone.');
    },
    onKept(isKept) {
      if (isKept) end('memory');
      else say('memory', 'What is said can’t be stored just now.', MAKE_ROOM);
    },
    onWaiting(unwritten) {
      const isWaiting = new Set(unwritten.map(({ meeting }) => meeting));
      // Must run before `waiting` is replaced, as the old list tells which lines exist. If A and B
      // waited and only B still does, A's line is removed here and B's is redrawn below.
      for (const { meeting } of waiting) {
        if (!isWaiting.has(meeting)) end(`waiting ${meeting.id}`);
      }
      waiting = unwritten;
      showWaiting();
    },
  });
  let blindness = cards.problem;
  cards.listen(() => {
    const { problem } = cards;
    // The cards may report changes that have nothing to do with the problem; those leave the line
    // alone.
    if (problem === blindness) return;
    blindness = problem;
    if (!problem) {
      end('cards');
      return;
    }
    const { text, isInSettings } = problem;
    // What the program holds back for a key or for credit goes on after an answer.
    const detail = isInSettings ? `${text} Once that is mended, ask Kelvo anything.` : text;
    say('cards', 'No cards can appear just now.', detail, isInSettings && settingsLink());
  });
  return {
    element,
    lookAgain() {
      // Asks again only while the line about the key is showing, so a call at any other time costs
      // nothing.
      if (recorder.meeting && lines.has('key')) checkKey(recorder.meeting).catch(note);
    },
  };
}
