import { MAX_BRIEFED } from '../../../src/agent/briefing/briefingEvents.ts';
import { resolveBriefingWindow } from '../../../src/agent/briefing/referenceDay.ts';
import { localMidnight } from '../../../src/shared/localTime.ts';
import { el, fill, quiet, renew } from '../../../src/ui/elements.ts';
import { announce } from '../../../src/ui/messages.ts';
import type { Place } from '../place.ts';
import { modelProblem, type Problem } from '../problems.ts';
import { problemView } from '../problemView.ts';
import { clockTime, dayOf, roughly } from '../times.ts';
import { briefingView } from '../today/briefingView.ts';
import type { DayMeeting } from '../today/day.ts';
import { createDayList } from '../today/dayList.ts';

/** While the day is visible, the calendar may change and meetings end. */
const READ_AGAIN_MS = 10 * 60_000;
/** If the user comes back sooner than this, they see the last result. */
const FRESH_MS = 60_000;
const MINUTE_MS = 60_000;

export const todayPlace: Place = {
  id: 'today',
  name: 'Today',
  icon: 'today',
  open({ bar, log, stage }, context) {
    const { day } = context;
    const title = el('h1');
    const status = el('span', { className: 'quiet' });
    const list = createDayList();
    const page = el('article', { className: 'read' });
    fill(bar, title, status);
    log.ariaLabel = 'Meetings';
    log.append(list.element);
    stage.append(page);
    let chosenId: string | undefined;
    let readAt = 0;

    const read = async (exceptFailed = false): Promise<void> => {
      readAt = Date.now();
      await day.read({ exceptFailed });
    };
    /** In the evening, the next working day takes the place of today, and hasn't been read yet. */
    const isOlderThan = (ms: number): boolean =>
      Date.now() - readAt >= ms || preparedDay(readAt) !== preparedDay(Date.now());

    const heading = el('h2');
    const when = quiet();
    const join = el('a', { className: 'button push', target: '_blank', rel: 'noreferrer' }, 'Join');
    const header = el('header', {}, el('div', { className: 'row' }, heading, join), when);
    const body = el('div', { className: 'read-on' });
    let shown = '';

    const showMeeting = (meeting: DayMeeting): void => {
      const { briefing, isPreparing, joinUrl } = meeting;
      heading.textContent = meeting.title;
      when.textContent = timesOf(meeting);
      join.hidden = joinUrl === null;
      join.href = joinUrl ?? '';
      if (!header.isConnected) renew(page, header, body);
      // Text that is being read or selected stays unchanged.
      const key = JSON.stringify([meeting.id, isPreparing, briefing]);
      if (key === shown) return;
      shown = key;
      if (isPreparing) renew(body, el('p', { className: 'quiet busy' }, 'Preparing the briefing'));
      else if (briefing?.bullets) {
        if (body.querySelector('.busy')) announce('The briefing is ready', body);
        renew(body, briefingView(briefing));
      } else void showFailure(key);
    };

    /** Why there are no briefings, as far as the model is the reason. */
    let modelFailure: Problem | undefined;
    const checkModel = async (): Promise<void> => {
      modelFailure = undefined;
      modelFailure = await modelProblem(context).catch(() => undefined);
    };
    const showFailure = async (key: string): Promise<void> => {
      const say = (problem: Problem): void => renew(body, problemView(problem, read));
      say({ text: 'The model didn’t write a briefing.', isInSettings: false });
      await checkModel();
      if (key !== shown) return;
      if (modelFailure) say(modelFailure);
      announce(body.querySelector('.problem')?.textContent ?? '', body);
    };

    const show = (): void => {
      const { meetings, isReading, failure } = day.state;
      const now = Date.now();
      const first = meetings?.[0];
      // In the morning, yesterday's meetings are shown until the calendar has been read.
      const date = first ? Date.parse(first.scheduledAt) : preparedDay(readAt);
      const isToday = dayOf(date) === dayOf(now);
      title.textContent = dayOf(date);
      status.textContent = failure === undefined ? countOf(meetings ?? [], isToday) : '';
      log.hidden = first === undefined;
      const chosen = meetings?.find(({ id }) => id === chosenId) ?? first;
      list.show(meetings ?? [], chosen?.id);
      if (chosen) {
        if (failure !== undefined)
          status.textContent = failure || 'The calendar can’t be read right now';
        showMeeting(chosen);
        return;
      }
      const key = JSON.stringify([isReading, failure, isToday]);
      if (key === shown) return;
      shown = key;
      if (isReading) renew(page, el('p', { className: 'quiet busy' }, 'Reading your calendar'));
      else if (failure !== undefined) {
        const problem = problemIn(failure);
        renew(page, problemView(problem, read));
        announce(problem.text, page);
      } else renew(page, quiet(isToday ? 'No more meetings today.' : 'No meetings on this day.'));
    };

    day.listen(show);
    const keepUp = (): void => {
      // Invitations change, so a window that nobody sees would pay for the same briefings again and again.
      if (document.hidden || !page.checkVisibility()) return;
      if (isOlderThan(READ_AGAIN_MS)) void read(true);
      else show();
      if (modelFailure) void readOnceItAnswers();
    };
    setInterval(keepUp, MINUTE_MS);
    addEventListener('visibilitychange', keepUp);
    /** After sleep, for example, the network may take a moment to be back. */
    const readOnceItAnswers = async (): Promise<void> => {
      await checkModel();
      if (!modelFailure && day.state.meetings?.some(hasFailed)) await read();
    };

    // The engineer may have opened Outlook in the meantime.
    addEventListener('focus', () => {
      const { isReading, failure } = day.state;
      if (failure !== undefined && !isReading && page.checkVisibility()) void read(true);
    });

    return ([id], isOpened) => {
      if (id !== chosenId) stage.scrollTop = 0;
      chosenId = id;
      // The engineer may have just changed the key or the model.
      const isWorthAnother = isOpened && day.state.meetings?.some(hasFailed) === true;
      if (isWorthAnother || isOlderThan(FRESH_MS)) void read(!isOpened);
      show();
    };
  },
};

/** Returns the midnight at which the day starts whose meetings are prepared at the given time. */
function preparedDay(ms: number): number {
  const now = new Date(ms);
  return +localMidnight(now, resolveBriefingWindow(now).startDays);
}

function hasFailed({ briefing, isPreparing }: DayMeeting): boolean {
  return !briefing?.bullets && !isPreparing;
}

function countOf({ length }: readonly unknown[], isToday: boolean): string {
  if (length === 0) return '';
  // There may be more, which appear as these end.
  if (length === MAX_BRIEFED) return `The ${isToday ? 'next' : 'first'} ${length} meetings`;
  return `${length} meeting${length === 1 ? '' : 's'}${isToday ? ' left' : ''}`;
}

/** For example "09:30, in 12 minutes. Last time: Monday, 4 January." */
function timesOf({ scheduledAt, priorInstance, briefing }: DayMeeting): string {
  const start = Date.parse(scheduledAt);
  const left = start - Date.now();
  const from = left > 0 ? `in ${roughly(left)}` : `started ${roughly(-left)} ago`;
  const isRunningOrToday = left <= 0 || dayOf(start) === dayOf(Date.now());
  const time = isRunningOrToday ? `${clockTime(start)}, ${from}` : clockTime(start);
  if (!priorInstance) return time;
  const last = Date.parse(priorInstance.startedAt);
  // While the model can't be reached, the old one stays.
  const isOld = briefing?.bullets && Date.parse(briefing.generatedAt) < last;
  return `${time}. Last time: ${dayOf(last)}.${isOld ? ' This briefing is from before that.' : ''}`;
}

function problemIn(reason: string): Problem {
  const text =
    reason ||
    'Kelvo can’t read your calendar. Open Outlook on this computer, and allow Kelvo to control it in the system’s settings, under Privacy & Security.';
  return { text, isInSettings: false };
}
