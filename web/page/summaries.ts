import type { EnrichmentDiag } from '../../src/agent/enrichment/runEnrichment.ts';
import { asMeetingId, type MeetingId } from '../../src/shared/ids.ts';
import { call, Refused } from './bridge.ts';
import { FREE_TO_RETRY, PASSING, type Problem, problemOf, problemOfRefusal } from './problems.ts';
import type { Session } from './session.ts';
import { isWordless, type Meeting, type Transcripts } from './transcripts.ts';

type Finished = Pick<Meeting, 'id' | 'startedAt' | 'event'>;

/**
 * Has the program write up a finished meeting: its decisions, actions and topics. Returns how far it
 * got.
 */
export async function summarise(
  { bridge, account }: Session,
  { id, startedAt, event }: Finished,
): Promise<EnrichmentDiag> {
  const known = { startedAt: new Date(startedAt).toISOString(), ...event };
  const { diag } = await call(bridge.memory.enrichMeeting(account.id, id, account.name, known));
  return diag;
}

/** Adds this page's copy of what was said to the program's memory, which must not have any of it. */
export async function addWords(
  { bridge, account }: Session,
  { id, parts }: Pick<Meeting, 'id' | 'parts'>,
): Promise<void> {
  const segments = parts
    .flatMap(({ lines }) => lines)
    .map(({ speaker, text, mine, atMs }) => ({
      text,
      speaker,
      channel: mine ? 'right' : 'left',
      timestamp: new Date(atMs).toISOString(),
      isFinal: true,
    }));
  await call(bridge.transcript.append(account.id, id, segments));
}

export async function hasSummary(
  { bridge, account }: Session,
  meetingId: MeetingId,
): Promise<boolean> {
  return await call(bridge.meetings.getAnalysis(account.id, meetingId)).then(
    ({ analysis }) => analysis !== null,
    () => false,
  );
}

/** The state of a meeting's summary since it was requested. */
export type SummaryState =
  | 'writing'
  | 'written'
  /** There is no summary. */
  | { readonly problem: Problem }
  /** There is one, but the project memory has learnt nothing from it. */
  | { readonly unlearnt: Problem };

/** Requests summaries, one at a time per meeting, because two would both add to the project memory. */
export interface Summaries {
  /**
   * Never fails. Listeners are called with the result, and with those of later attempts after a
   * temporary problem: the computer may have been closed as soon as the meeting was over.
   */
  write(meeting: Finished): Promise<void>;
  /**
   * Returns undefined if this page hasn't requested it, or if the newest one, from `writtenAt`, is the
   * answer.
   */
  of(meetingId: MeetingId, writtenAt?: number): SummaryState | undefined;
  listen(listener: (meetingId: MeetingId) => void): void;
  /**
   * Requests those again that the program was writing when it ended, or that had yet to be tried again,
   * and those whose reason for failing may have been fixed since.
   */
  resume(): Promise<void>;
}

/** After a reload, the page knows for this long that the program may still be writing. */
const WRITES_FOR_MS = 3 * 60_000;
const CHECK_AGAIN_MS = 3000;

/** After a temporary problem, the next attempt follows after this long, then after twice as long. */
const TRY_AGAIN_MS = 2 * 60_000;
/** An answer that doesn't arrive in time may cost money too. */
const LONGEST_WAIT_MS = 8 * 60_000;

export function createSummaries(
  session: Session,
  transcripts: Pick<Transcripts, 'get'>,
): Summaries {
  const listeners: ((meetingId: MeetingId) => void)[] = [];
  const states = new Map<string, SummaryState>();
  /** About to be checked again. */
  const awaited = new Set<string>();
  /** Their next attempt follows by itself. */
  const followed = new Set<MeetingId>();
  const marks = `kelvo.summary.${session.account.id}.`;
  const markOf = (id: MeetingId): string => marks + id;
  const isLongAgo = (mark: string): boolean =>
    Math.abs(Date.now() - Number(localStorage.getItem(mark))) > WRITES_FOR_MS;
  /** An earlier page may have requested it, and been gone before the answer. */
  const isOwed = (mark: string): boolean =>
    localStorage.getItem(mark) !== null &&
    (sessionStorage.getItem(mark) === null || isLongAgo(mark));
  const notify = (id: MeetingId): void => listeners.forEach((listener) => listener(id));
  const set = (id: MeetingId, state: SummaryState): void => {
    states.set(id, state);
    notify(id);
  };
  const summariseKept = async (meeting: Finished): Promise<EnrichmentDiag> => {
    const diag = await summarise(session, meeting);
    if (diag.stage !== 'empty_transcript') return diag;
    // The program's memory may have been damaged, or replaced with an older one.
    const kept = await transcripts.get(meeting.id);
    if (!kept || isWordless(kept)) return diag;
    await addWords(session, kept);
    return await summarise(session, meeting);
  };
  const write = async (meeting: Finished, tryAgainMs = TRY_AGAIN_MS): Promise<void> => {
    const { id } = meeting;
    if (states.get(id) === 'writing') return;
    localStorage.setItem(markOf(id), String(Date.now()));
    // This storage disappears when the program's window closes, but survives a reload.
    sessionStorage.setItem(markOf(id), '');
    set(id, 'writing');
    let reason: unknown;
    const state = await summariseKept(meeting).then(
      (diag) => {
        reason = diag.errorClass;
        return stateAfter(session, id, diag);
      },
      async (error: unknown) => {
        if (error instanceof Refused) reason = error.failure.errorClass;
        return withoutSummary(await problemOfRefusal(session, error));
      },
    );
    const mayTryAgain = PASSING.includes(reason) && tryAgainMs <= LONGEST_WAIT_MS;
    // If there is a summary, another attempt would pay for it again.
    const isFree = FREE_TO_RETRY.includes(reason) && problemIn(state) !== undefined;
    if (mayTryAgain || isFree) {
      // `resume` requests it, even after a restart.
      localStorage.setItem(markOf(id), String(Date.now()));
      sessionStorage.removeItem(markOf(id));
    } else localStorage.removeItem(markOf(id));
    set(id, state);
    if (!mayTryAgain) return;
    followed.add(id);
    setTimeout(() => {
      followed.delete(id);
      // The engineer may have requested it in the meantime.
      if (states.get(id) === state) void write(meeting, 2 * tryAgainMs);
    }, tryAgainMs);
  };
  return {
    write: (meeting) => write(meeting),
    of(id, writtenAt = 0) {
      const state = states.get(id);
      const askedAt = Number(localStorage.getItem(markOf(id)));
      if (state || writtenAt > askedAt || isLongAgo(markOf(id))) return state;
      // This page isn't notified when the summary is ready. Listeners ask again, often more than once.
      if (!awaited.has(id)) {
        awaited.add(id);
        setTimeout(() => {
          awaited.delete(id);
          notify(id);
        }, CHECK_AGAIN_MS);
      }
      return 'writing';
    },
    listen: (listener) => void listeners.push(listener),
    async resume() {
      const owed = Object.keys(localStorage).filter(
        (mark) => mark.startsWith(marks) && isOwed(mark),
      );
      if (owed.length === 0) return;
      const { meetings } = await call(session.bridge.meetings.list(session.account.id));
      for (const mark of owed) {
        // It may have been requested in the meantime.
        if (!isOwed(mark)) continue;
        const id = asMeetingId(mark.slice(marks.length));
        if (followed.has(id)) continue;
        const row = meetings.find(({ meetingId }) => meetingId === id);
        const isThere = row && Date.parse(row.createdAt) > Number(localStorage.getItem(mark));
        const meeting = isThere ? undefined : await transcripts.get(id);
        if (meeting) await write(meeting);
        else localStorage.removeItem(mark);
        // The others would fail for the same reason.
        if (problemIn(states.get(id))?.isInSettings) return;
      }
    },
  };
}

/** Returns why there is no summary. */
function problemIn(state: SummaryState | undefined): Problem | undefined {
  return typeof state === 'object' && 'problem' in state ? state.problem : undefined;
}

async function stateAfter(
  session: Session,
  meetingId: MeetingId,
  diag: EnrichmentDiag,
): Promise<SummaryState> {
  const { stage, error = '', errorCode } = diag;
  if (stage === 'ok') return 'written';
  if (stage === 'empty_transcript') {
    return withoutSummary({ text: 'Kelvo has no transcript of it.', isInSettings: false });
  }
  const problem =
    errorCode === 'WRITE'
      ? { text: `It can’t be saved: ${error}`, isInSettings: false }
      : await problemOf(session, diag);
  if (stage === 'analysis') return withoutSummary(problem);
  // On a full disk, there may have been no room for the summary itself.
  return (await hasSummary(session, meetingId)) ? { unlearnt: problem } : withoutSummary(problem);
}

function withoutSummary({ text, isInSettings }: Problem): SummaryState {
  return { problem: { text: `This meeting has no summary yet. ${text}`, isInSettings } };
}
