import { type Child, el } from '../../../src/ui/elements.ts';
import { announce, note, toast } from '../../../src/ui/messages.ts';
import { taskButton } from '../../../src/ui/tasks.ts';
import { call } from '../bridge.ts';
import type { PlaceContext } from '../place.ts';
import type { Problem } from '../problems.ts';
import { settingsLink } from '../problemView.ts';
import type { Unwritten } from '../scribe.ts';
import { clockTime, dayAndTime, dayOf } from '../times.ts';
import type { Meeting } from '../transcripts.ts';
import { listenerProblem } from './listener.ts';

type Kind = `writing ${string}` | 'farEnd' | 'microphone' | 'memory' | 'cards';

const MAKE_ROOM =
  'Is the disk full? Free up some space, and keep Kelvo open until this message is gone.';
/** How often to check whether there is room again. */
const CHECK_AGAIN_MS = 10_000;

interface LiveProblems {
  readonly element: HTMLElement;
  /** Checks whether the engineer has fixed the key in the meantime. */
  checkAgain(): void;
}

/** What prevents Kelvo from listening or transcribing, one line each, until it is fixed. */
export function createLiveProblems(context: PlaceContext): LiveProblems {
  const { recorder, cards, bridge, account } = context;
  const element = el('div', { className: 'live-problems' });
  const lines = new Map<Kind, HTMLElement>();
  const toasts = new Map<Kind, () => void>();

  const say = (kind: Kind, title: string, detail: string, ...actions: Child[]): void => {
    const line = lines.get(kind) ?? el('div');
    const words = el('p', {}, el('strong', {}, title), ` ${detail}`);
    const row = el('div', { className: 'row' }, ...actions);
    // The keyboard focus may be on one of its buttons.
    if (line.textContent === `${words.textContent}${row.textContent}`) return;
    line.replaceChildren(words, row);
    lines.set(kind, line);
    if (line.isConnected) return;
    element.append(line);
    // Nothing has changed since the first refusal, which may have been before a restart.
    const isOldNews = waiting.some((each) => each.isRefused && writingOf(each.meeting) === kind);
    // In another place, the user would only learn about this after the meeting.
    if (isOldNews) return;
    if (line.checkVisibility()) announce(`${title} ${detail}`);
    else toasts.set(kind, toast(`${title} ${detail}`, 'error'));
  };
  const end = (kind: Kind): void => {
    lines.get(kind)?.remove();
    lines.delete(kind);
    toasts.get(kind)?.();
  };

  let waiting: readonly Unwritten[] = [];
  /** Why the first words of the current meeting can't be transcribed. */
  let keyProblem: Problem | undefined;
  const writingOf = ({ id }: Meeting): Kind => `writing ${id}`;
  const isWaiting = (meeting: Meeting): boolean => waiting.some((each) => each.meeting === meeting);

  const checkKey = async (meeting: Meeting): Promise<void> => {
    const problem = await listenerProblem(context);
    // Windows that are waiting have their own reason.
    if (recorder.meeting !== meeting || isWaiting(meeting)) return;
    keyProblem = problem;
    if (problem) {
      const action = problem.isInSettings && settingsLink();
      say(writingOf(meeting), 'Kelvo can’t write anything down yet.', problem.text, action);
    } else end(writingOf(meeting));
    showDetectionProblem();
  };

  const showWaiting = (): void => {
    const { meeting: current } = recorder;
    const shownReasons = new Set<string>();
    for (const { meeting, parts, problem } of waiting) {
      // The program follows one meeting at a time.
      const isLater = current !== undefined && meeting !== current;
      const what = unwrittenText(parts);
      const reason = isLater ? 'That waits until this meeting is over.' : (problem?.text ?? '');
      // One attempt covers all of them, so each reason is shown only once.
      const isNew = !shownReasons.has(reason);
      shownReasons.add(reason);
      const why = isNew ? reason : '';
      const [title, detail] =
        meeting === current ? [what, why] : [`${nameOf(meeting)}:`, `${what} ${why}`.trim()];
      say(
        writingOf(meeting),
        title,
        detail,
        isNew && !isLater && taskButton('Try again', () => recorder.writeRest(true)),
        isNew && !isLater && problem?.isInSettings === true && settingsLink(),
        taskButton('Leave out', () => recorder.dropRest(meeting), { className: 'plain' }),
      );
      lines.get(writingOf(meeting))?.classList.toggle('same', !isNew);
    }
  };

  /** Anything that prevents transcribing also prevents cards, and is shown only once. */
  const showDetectionProblem = (): void => {
    const { problem } = cards;
    const { meeting } = recorder;
    const unwritten = waiting.find((each) => each.meeting === meeting)?.problem ?? keyProblem;
    if (!problem || !meeting || problem.text === unwritten?.text) {
      end('cards');
      return;
    }
    const { text, isInSettings } = problem;
    // After an answer, the program resumes what it held back because of a key or missing credit.
    const detail = isInSettings ? `${text} Once that’s fixed, ask Kelvo anything to resume.` : text;
    say('cards', 'No cards can appear right now.', detail, isInSettings && settingsLink());
  };

  let nextCheck: ReturnType<typeof setTimeout> | undefined;
  const checkMemorySoon = (): void => {
    clearTimeout(nextCheck);
    nextCheck = setTimeout(() => {
      call(bridge.liveAsr.isBehind(account.id))
        .then(({ isBehind }) => showMemory(!isBehind))
        .catch(checkMemorySoon);
    }, CHECK_AGAIN_MS);
  };
  const showMemory = (isKept: boolean): void => {
    if (isKept) {
      end('memory');
      return;
    }
    say('memory', 'Kelvo can’t save what was said.', MAKE_ROOM);
    checkMemorySoon();
  };

  recorder.listen({
    onChange() {
      keyProblem = undefined;
      showWaiting();
      const isLasting = new Set<Kind>([
        'memory',
        ...waiting.map(({ meeting }) => writingOf(meeting)),
      ]);
      for (const kind of lines.keys()) if (!isLasting.has(kind)) end(kind);
      if (!recorder.meeting) return;
      checkKey(recorder.meeting).catch(note);
    },
    onTried(meeting, _startMs, part) {
      if (!part) return;
      // Silence isn't sent to the model, so it doesn't show that the model answers.
      if (keyProblem && part.lines.length === 0) checkKey(meeting).catch(note);
      else {
        keyProblem = undefined;
        if (!isWaiting(meeting)) end(writingOf(meeting));
      }
      // No later window says whether the last words could be stored.
      if (!recorder.meeting) checkMemorySoon();
    },
    onFarEndLost(shareAgain) {
      const again = taskButton('Share again', async () => {
        await shareAgain();
        end('farEnd');
      });
      say('farEnd', 'Kelvo can’t hear the others any more.', 'It can still hear you.', again);
    },
    onMicrophone(isHeard) {
      if (isHeard) end('microphone');
      else say('microphone', 'Kelvo can’t hear you.', 'Plug in a microphone.');
    },
    onKept: showMemory,
    onWaiting(unwritten) {
      const before = waiting;
      waiting = unwritten;
      for (const { meeting } of before) if (!isWaiting(meeting)) end(writingOf(meeting));
      showWaiting();
      showDetectionProblem();
    },
  });
  let detectionProblem = cards.problem;
  cards.listen(() => {
    if (cards.problem === detectionProblem) return;
    detectionProblem = cards.problem;
    showDetectionProblem();
  });
  return {
    element,
    checkAgain() {
      if (recorder.meeting && keyProblem) checkKey(recorder.meeting).catch(note);
    },
  };
}

export function unwrittenText(parts: number): string {
  return `${parts === 1 ? 'One part hasn’t' : `${parts} parts haven’t`} been written down yet.`;
}

/** Includes the time, because all meetings in a series have the same title, even the current one. */
function nameOf({ event, startedAt }: Meeting): string {
  const isToday = dayOf(startedAt) === dayOf(Date.now());
  const when = isToday ? clockTime(startedAt) : dayAndTime(startedAt);
  if (event) return `${event.title} (${when})`;
  return isToday ? `Today, ${when}` : when;
}
