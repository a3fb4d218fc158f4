import type { EnrichmentDiag } from '../../src/agent/enrichment/runEnrichment.ts';
import type { StoredMeetingAnalysis } from '../../src/data/memory/analysisStore.ts';
import type { MeetingId } from '../../src/shared/ids.ts';
import { note } from '../../src/ui/messages.ts';
import { call, Refused } from './bridge.ts';
import { FREE_TO_RETRY, PASSING, type Problem, problemOf, problemOfRefusal } from './problems.ts';
import type { Session } from './session.ts';
import { isWordless, type Meeting, type OwedSummary, type Transcripts } from './transcripts.ts';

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
  /** There is one, and the project memory is about to learn from it. */
  | 'learning'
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
   * Requests, one after the other, those of all finished meetings that are owed one: there is none yet,
   * or it lacks the latest words. Whatever made the last attempt fail may have been fixed since. A
   * meeting that is being recorded comes first, unless only one summary is wanted.
   */
  writeOwed(only?: Meeting): Promise<void>;
  /** Returns undefined if this page hasn't requested it. */
  of(meetingId: MeetingId): SummaryState | undefined;
  listen(listener: (meetingId: MeetingId) => void): void;
}

/** After a temporary problem, the next attempt follows after this long, then after twice as long. */
const TRY_AGAIN_MS = 2 * 60_000;
/** An answer that doesn't arrive in time may cost money too. */
const LONGEST_WAIT_MS = 8 * 60_000;

/** How often the page looks whether a summary that is being written is there already. */
const LOOK_AGAIN_MS = 2000;

/** What is being recorded or transcribed. */
interface RecordingState {
  readonly meeting: Meeting | undefined;
  isWhole(meeting: Meeting): boolean;
}

export function createSummaries(
  session: Session,
  transcripts: Pick<Transcripts, 'get' | 'save' | 'outlines'>,
  recorder: () => RecordingState,
): Summaries {
  const listeners: ((meetingId: MeetingId) => void)[] = [];
  const states = new Map<MeetingId, SummaryState>();
  /** Their next attempt follows by itself. An earlier one might cost money in vain. */
  const followed = new Set<MeetingId>();
  const set = (id: MeetingId, state: SummaryState): void => {
    states.set(id, state);
    listeners.forEach((listener) => listener(id));
  };
  const setOwed = (meeting: Meeting, owed: OwedSummary | undefined): void => {
    if (owed) meeting.owed = owed;
    else delete meeting.owed;
    transcripts.save(meeting);
  };

  const summariseKept = async (
    finished: Finished,
    kept: Meeting | undefined,
  ): Promise<EnrichmentDiag> => {
    const diag = await summarise(session, finished);
    // The program's memory may have been damaged, or replaced with an older one.
    if (diag.stage !== 'empty_transcript' || !kept || isWordless(kept)) return diag;
    await addWords(session, kept);
    return await summarise(session, finished);
  };
  /**
   * The program only answers once the project memory has learnt from the summary, but the summary can be
   * read before that. Looks for it until the returned function is called.
   */
  const lookForSummary = (id: MeetingId, askedAt: number): (() => void) => {
    let isOver = false;
    const look = async (): Promise<void> => {
      const { analysis } = await call(session.bridge.meetings.getAnalysis(session.account.id, id));
      if (isOver || states.get(id) !== 'writing' || !isFrom(analysis, askedAt)) return;
      set(id, 'learning');
    };
    const looking = setInterval(() => void look().catch(note), LOOK_AGAIN_MS);
    return () => {
      isOver = true;
      clearInterval(looking);
    };
  };
  const write = async (
    finished: Finished,
    tryAgainMs = TRY_AGAIN_MS,
    isThere = isUnlearnt(states.get(finished.id)),
  ): Promise<void> => {
    const { id } = finished;
    if (isUnderway(states.get(id))) return;
    set(id, isThere ? 'learning' : 'writing');
    followed.delete(id);
    // The program has the words too.
    const meeting = await transcripts.get(id).catch(() => undefined);
    const askedAt = Date.now();
    const since = meeting?.owed?.since ?? askedAt;
    // If this page is gone before the answer, the next one asks again.
    if (meeting) setOwed(meeting, { since, askedAt });
    let reason: unknown;
    const stopLooking = lookForSummary(id, askedAt);
    const answered = summariseKept(finished, meeting).finally(stopLooking);
    const state = await answered.then(
      (diag) => {
        reason = diag.errorClass;
        return stateAfter(session, id, diag);
      },
      async (error: unknown) => {
        if (error instanceof Refused) reason = error.failure.errorClass;
        return withoutSummary(await problemOfRefusal(session, error));
      },
    );
    // Whoever finds the summary in the meantime removes what is owed.
    const hasNewWords = meeting?.owed !== undefined && meeting.owed.since !== since;
    const mayTryAgain = PASSING.includes(reason) && tryAgainMs <= LONGEST_WAIT_MS;
    const isFree = FREE_TO_RETRY.includes(reason);
    if (meeting && !hasNewWords && !mayTryAgain && !isFree) setOwed(meeting, undefined);
    const tryAgain = (): void => {
      // The engineer may have requested it in the meantime, or the network may be back.
      if (states.get(id) !== state) return;
      // The next meeting comes first.
      if (recorder().meeting) {
        setTimeout(tryAgain, tryAgainMs);
        return;
      }
      void write(finished, 2 * tryAgainMs);
    };
    if (mayTryAgain) {
      if (!isFree) followed.add(id);
      setTimeout(tryAgain, tryAgainMs);
    }
    set(id, state);
    // If more words are to come, the last of them have it written.
    const isDue = meeting !== undefined && hasNewWords && recorder().isWhole(meeting);
    if (isDue && !mayTryAgain) await write(finished);
  };

  /** An earlier page may have requested it, and been gone before the answer. */
  const findWritten = async ({
    id,
    owed,
  }: Meeting): Promise<'written' | 'learning' | undefined> => {
    if (owed?.askedAt === undefined || owed.askedAt < owed.since) return undefined;
    const found = await call(session.bridge.meetings.getAnalysis(session.account.id, id));
    if (found.analysis === null) return undefined;
    if (found.isUnlearnt) return 'learning';
    return isFrom(found.analysis, owed.askedAt) ? 'written' : undefined;
  };
  return {
    write: (meeting) => write(meeting),
    async writeOwed(only) {
      for (const { id, owed, endedAt } of only ? [only] : transcripts.outlines()) {
        if (!owed || endedAt === undefined || followed.has(id)) continue;
        const meeting = only ?? (await transcripts.get(id));
        if (!meeting?.owed || isWordless(meeting) || !recorder().isWhole(meeting)) continue;
        if (!only && recorder().meeting) return;
        const found = await findWritten(meeting);
        if (found === 'written') setOwed(meeting, undefined);
        // It may have been written in the meantime.
        else if (meeting.owed) await write(meeting, TRY_AGAIN_MS, found === 'learning');
        // The others would fail for the same reason.
        if (problemIn(states.get(id))?.isInSettings) return;
      }
    },
    of: (id) => states.get(id),
    listen: (listener) => void listeners.push(listener),
  };
}

/** Returns whether the summary was stored at this time or later. */
const isFrom = (summary: StoredMeetingAnalysis | null, sinceMs: number): boolean =>
  summary !== null && Date.parse(summary.createdAt) >= sinceMs;

export const isUnderway = (state: SummaryState | undefined): boolean =>
  state === 'writing' || state === 'learning';

const isUnlearnt = (state: SummaryState | undefined): boolean =>
  typeof state === 'object' && 'unlearnt' in state;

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
