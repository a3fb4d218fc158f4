import type { LiveAsrWindowReply } from '../../src/agent/asr/window/windowRequest.ts';
import type { ProviderId } from '../../src/models/providerIds.ts';
import type { FailureClass } from '../../src/shared/llmErrors.ts';
import { note, reasonOf } from '../../src/ui/messages.ts';
import { call, type Fulfilled, Refused } from './bridge.ts';
import type { UnwrittenWindows } from './capture/unwrittenWindows.ts';
import { wavBase64 } from './capture/wav.ts';
import type { AudioWindow } from './capture/windowCutter.ts';
import { findListener } from './live/listener.ts';
import { ABOUT_CONTENT, FREE_TO_RETRY, PASSING, type Problem, problemWith } from './problems.ts';
import type { Session } from './session.ts';
import {
  type Line,
  type Meeting,
  type Notice,
  OWED_UNLESS_THERE,
  type Part,
  type Transcripts,
} from './transcripts.ts';

type WindowReply = Fulfilled<LiveAsrWindowReply>;
/** Comes with a window's text if a single call both transcribes and looks for topics. */
export type Verdict = NonNullable<WindowReply['detect']>;

/** Has the program transcribe what was said. A window without an answer waits for another attempt. */
interface Scribe {
  /** Never fails. Once the model answers again, the meeting's waiting windows follow automatically. */
  write(meeting: Meeting, window: AudioWindow, frame: Promise<string | undefined>): Promise<void>;
  /**
   * Retries everything that is waiting, including windows from earlier runs of the program. Sends one
   * window at a time, for as long as `mayGoOn` allows it and the model can be reached. What the model
   * keeps refusing is only sent again if the engineer asks for it.
   */
  writeRest(mayGoOn?: (meeting: Meeting) => boolean, isAskedFor?: boolean): Promise<void>;
  /** Gives up on the meeting's waiting windows. */
  dropRest(of: Meeting): Promise<void>;
  /**
   * Returns whether no window of the meeting is being transcribed, or waiting. One that keeps failing
   * may wait forever, so it only counts if it is about to be tried again.
   */
  isWhole(meeting: Pick<Meeting, 'id'>): boolean;
}

interface WaitingWindow {
  readonly meeting: Meeting;
  readonly startMs: number;
  /** The frame that came with it. */
  readonly frame?: string | undefined;
  /** How its last attempt failed. Undefined if there was none. */
  readonly failure?: Failure | undefined;
}

interface Failure {
  /** Undefined if the model wasn't even asked. */
  readonly code: FailureClass | undefined;
  readonly problem: Problem;
  /** How many attempts have failed for a reason that may be the window itself. */
  readonly attempts: number;
}

/** The waiting windows of one meeting. */
export interface Unwritten {
  readonly meeting: Meeting;
  readonly parts: number;
  /** Why the latest attempt failed. Undefined before the first one. */
  readonly problem: Problem | undefined;
  /** Only the engineer can have them sent again. */
  readonly isRefused: boolean;
}

interface Attempt {
  /** Why there is no text. Undefined if there is. */
  readonly failure: Failure | undefined;
  /** Nobody can be heard, so the model wasn't asked. */
  readonly isSilent: boolean;
}

class NoAnswer extends Error {
  readonly failure: FailureClass;
  readonly problem: Problem;
  constructor(failure: FailureClass, listener: ProviderId) {
    const problem = problemWith(listener, { errorClass: failure });
    super(problem.text);
    this.failure = failure;
    this.problem = problem;
  }
}

export function createScribe(options: {
  session: Session;
  transcripts: Transcripts;
  unwritten: UnwrittenWindows;
  /** Called with the result of each window: its text, or undefined while it waits. */
  onTried: (
    meeting: Meeting,
    startMs: number,
    part: Part | undefined,
    verdict: Verdict | undefined,
  ) => void;
  /** Called with every meeting that has waiting windows. */
  onWaiting: (unwritten: readonly Unwritten[]) => void;
  /** Called with each text, and says whether the program could store the previous ones. */
  onKept: (isKept: boolean) => void;
  /** Returns the topics for which no other card is needed. */
  surfacedTitles: () => readonly string[];
  /** Whether the meeting is being recorded right now. No frame may be sent after that. */
  isRecorded: (meeting: Meeting) => boolean;
}): Scribe {
  const { session, transcripts, unwritten, onTried, onWaiting, onKept, surfacedTitles } = options;
  const { bridge, account } = session;
  let waiting: readonly WaitingWindow[] = [];
  /** Windows that are being transcribed right now. */
  const inProgress = new Set<{
    readonly meeting: Meeting;
    readonly isAgain: boolean;
    /** The engineer has given up on it in the meantime. */
    isLeftOut: boolean;
  }>();
  /** Waiting windows that are about to be tried again. */
  const due = new Set<WaitingWindow>();
  /** Since the latest failure that concerns all windows, the model has answered. */
  let isAnswering = false;
  const reportWaiting = (): void => {
    const whyLast = (windows: readonly WaitingWindow[]): Problem | undefined =>
      windows.findLast(({ failure }) => failure && !(isAnswering && concernsAll(failure)))?.failure
        ?.problem;
    const meetings = new Set(waiting.map(({ meeting }) => meeting));
    const inOrder = [...meetings].toSorted((one, other) => one.startedAt - other.startedAt);
    onWaiting(
      inOrder.map((meeting) => {
        const own = waiting.filter((window) => window.meeting === meeting);
        // During an outage, the others aren't tried.
        const problem = whyLast(own) ?? whyLast(waiting);
        return { meeting, parts: own.length, problem, isRefused: own.every(isRefused) };
      }),
    );
  };

  const load = async (): Promise<void> => {
    const found: WaitingWindow[] = [];
    for (const [id, starts] of await unwritten.list()) {
      const [startedAt = 0] = starts;
      const meeting: Meeting = (await transcripts.get(id)) ?? { id, startedAt, parts: [] };
      const event = meeting.event ?? (await unwritten.eventOf(id).catch(() => undefined));
      if (event) meeting.event = event;
      for (const startMs of starts) {
        // The page was closed between the two steps.
        const isWritten = meeting.parts.some((part) => part.startMs === startMs);
        if (isWritten) {
          unwritten.remove(id, startMs).catch(note);
          continue;
        }
        // Stored with the text.
        meeting.endedAt ??= starts.at(-1) ?? startedAt;
        meeting.owed ??= OWED_UNLESS_THERE;
        found.push({ meeting, startMs });
      }
    }
    // Only now, because the next attempt would find them again.
    waiting = [...waiting, ...found];
  };
  let loaded: Promise<void> | undefined;
  /** Never fails. If the browser can't read them because the disk is full, the next call tries again. */
  const loadOnce = (): Promise<void> =>
    (loaded ??= load().catch((error: unknown) => {
      loaded = undefined;
      note(error);
    }));
  void loadOnce();

  const ask = async (
    meeting: Meeting,
    { samples, startMs, isRoom }: AudioWindow,
    frame: string | undefined,
    isAskedAgain: boolean,
  ): Promise<WindowReply> => {
    // The engineer may choose another provider before this one fails.
    const listener = findListener(session);
    const noAnswer = async (failure: FailureClass): Promise<NoAnswer> =>
      new NoAnswer(failure, (await listener)?.id ?? 'local');
    const reply = await call(
      bridge.liveAsr.window(crypto.randomUUID(), {
        userId: account.id,
        meetingId: meeting.id,
        audioWavBase64: wavBase64(samples, isRoom),
        windowStartMs: Math.round(startMs),
        selfName: account.name,
        alreadySurfacedTitles: surfacedTitles(),
        isAskedAgain,
        ...(frame !== undefined && { frameJpegBase64: frame, frameAgeMs: 0 }),
      }),
    ).catch(async (error: unknown) => {
      // Only the message distinguishes this from other refusals.
      const isKeyMissing = error instanceof Refused && error.message.endsWith('API key.');
      throw isKeyMissing ? await noAnswer('NO_KEY') : error;
    });
    if (reply.modelFailure) throw await noAnswer(reply.modelFailure);
    onKept(reply.isMemoryBehind !== true);
    return reply;
  };

  const failureOf = (error: unknown, attempts = 0): Failure => {
    const isKnown = error instanceof NoAnswer;
    const code = isKnown ? error.failure : undefined;
    const problem = isKnown ? error.problem : { text: reasonOf(error), isInSettings: false };
    return { code, problem, attempts: attempts + (AMBIGUOUS.includes(code) ? 1 : 0) };
  };

  const write = async (
    next: WaitingWindow,
    read: () => Promise<AudioWindow>,
    isAgain: boolean,
  ): Promise<Attempt> => {
    const { meeting, startMs, failure: earlier } = next;
    let { frame } = next;
    const one = { meeting, isAgain, isLeftOut: false };
    inProgress.add(one);
    let part: Part | undefined;
    let verdict: Verdict | undefined;
    let failure: Failure | undefined;
    let isSilent = false;
    try {
      part = await unwritten.finish(meeting.id, startMs, async () => {
        const window = await read();
        if (!options.isRecorded(meeting)) frame = undefined;
        const reply = await ask(meeting, window, frame, isAgain).catch((error: unknown) => {
          const isRefusal = ABOUT_CONTENT.includes(failureOf(error).code);
          if (!isRefusal || (isAgain && frame === undefined)) throw error;
          // The frame may be what it refuses.
          frame = undefined;
          return ask(meeting, window, frame, true);
        });
        const written = partOf(startMs, reply, account.name);
        verdict = reply.detect;
        isSilent = reply.isSilent === true;
        if (!isSilent) isAnswering = true;
        meeting.parts.push(written);
        meeting.parts.sort((a, b) => a.startMs - b.startMs);
        if (written.lines.length > 0) meeting.owed = { since: Date.now() };
        transcripts.save(meeting);
        return written;
      });
    } catch (error) {
      failure = failureOf(error, earlier?.attempts);
      if (concernsAll(failure)) isAnswering = false;
      if (one.isLeftOut) unwritten.remove(meeting.id, startMs).catch(note);
      else waiting = [...waiting, { meeting, startMs, frame, failure }];
      reportWaiting();
    }
    inProgress.delete(one);
    if (part || !one.isLeftOut) onTried(meeting, startMs, part, verdict);
    return { failure, isSilent };
  };

  const writeAgain = async (mayGoOn: (window: WaitingWindow) => boolean): Promise<void> => {
    const own = waiting.filter(mayGoOn);
    own.forEach((window) => due.add(window));
    await writeEach(waiting, mayGoOn).finally(() => own.forEach((window) => due.delete(window)));
  };
  const writeEach = async (
    windows: readonly WaitingWindow[],
    mayGoOn: (window: WaitingWindow) => boolean,
  ): Promise<void> => {
    let isDoubtful = false;
    // The last to fail are at the end, so they hold up no others.
    for (const next of windows) {
      const { meeting, startMs } = next;
      // It may have been taken in the meantime.
      if (!waiting.includes(next) || !mayGoOn(next)) continue;
      waiting = waiting.filter((each) => each !== next);
      const read = () => unwritten.read(meeting.id, startMs);
      const { failure } = await write(next, read, true);
      reportWaiting();
      // After a single failure, only the next window shows whether the model answers at all.
      const mayBeOutage = failure !== undefined && !ABOUT_CONTENT.includes(failure.code);
      if (mayBeOutage && (isDoubtful || !AMBIGUOUS.includes(failure.code))) return;
      isDoubtful = mayBeOutage;
    }
  };
  let isCatchingUp = false;
  const catchUp = async (of: Meeting, isSilent: boolean): Promise<void> => {
    if (isCatchingUp) return;
    isCatchingUp = true;
    // A silent window doesn't show that the model answers again, so this may be a failed attempt.
    const mayTry = ({ failure }: WaitingWindow) =>
      !isSilent || (failure !== undefined && concernsAll(failure));
    await writeAgain((each) => each.meeting === of && mayTry(each) && !isHopeless(each));
    isCatchingUp = false;
  };

  let rest: Promise<void> | undefined;
  return {
    async write(meeting, window, pendingFrame) {
      const frame = await pendingFrame;
      const { startMs } = window;
      const { failure, isSilent } = await write(
        { meeting, startMs, frame },
        async () => window,
        false,
      );
      // A refusal is an answer too.
      if (!failure || ABOUT_CONTENT.includes(failure.code)) await catchUp(meeting, isSilent);
    },
    async writeRest(mayGoOn = () => true, isAskedFor = false) {
      await loadOnce();
      if (isAskedFor) await rest;
      rest ??= writeAgain(
        (window) => mayGoOn(window.meeting) && (isAskedFor || !isRefused(window)),
      ).finally(() => (rest = undefined));
      await rest;
    },
    async dropRest(of) {
      const dropped = waiting.filter(({ meeting }) => meeting === of);
      waiting = waiting.filter((window) => !dropped.includes(window));
      for (const one of inProgress) {
        if (one.meeting !== of || !one.isAgain) continue;
        one.isLeftOut = true;
        inProgress.delete(one);
      }
      reportWaiting();
      for (const { startMs } of dropped) await unwritten.remove(of.id, startMs);
    },
    isWhole: ({ id }) =>
      ![...waiting.filter((each) => due.has(each) || !isHopeless(each)), ...inProgress].some(
        ({ meeting }) => meeting.id === id,
      ),
  };
}

/** Either the window itself or the vendor may be the reason. */
const AMBIGUOUS: readonly unknown[] = [undefined, 'ERROR', 'SERVER', 'OVERLOADED', 'TIMEOUT'];

/** Returns whether any other window would have failed, too. Such an attempt costs nothing. */
function concernsAll({ code }: Failure): boolean {
  return FREE_TO_RETRY.includes(code) && !AMBIGUOUS.includes(code);
}

/** With longer and longer waits in between, these take more than a day. */
const MAX_ATTEMPTS = 12;

/** Returns whether only the engineer can have the window sent again. */
function isRefused({ failure }: WaitingWindow): boolean {
  if (!failure) return false;
  return ABOUT_CONTENT.includes(failure.code) || failure.attempts >= MAX_ATTEMPTS;
}

/** Returns whether the window itself seems to be the reason, so that nothing else should wait for it. */
function isHopeless(window: WaitingWindow): boolean {
  const { code, attempts = 0 } = window.failure ?? {};
  const isTriedOften = attempts >= (PASSING.includes(code) ? 5 : 3);
  return isRefused(window) || (isTriedOften && AMBIGUOUS.includes(code));
}

function partOf(startMs: number, reply: WindowReply, engineer: string): Part {
  const lines = reply.utterances.map((utterance): Line => ({
    speaker: utterance.speaker,
    text: utterance.text,
    // If both sides speak simultaneously, the audio can't distinguish them, so the name decides.
    mine: utterance.isZarn || utterance.speaker === engineer,
    atMs: utterance.tsMs,
    ...(utterance.speakerRejected === undefined ? {} : { withheld: utterance.speakerRejected }),
  }));
  const notice = noticeOf(reply.detect);
  return { startMs, lines, ...(notice ? { notice } : {}) };
}

function noticeOf(detect: WindowReply['detect']): Notice | undefined {
  if (detect?.directedQuestion) return { kind: 'question', text: detect.directedQuestion };
  if (!detect?.detected || !detect.topic) return undefined;
  const { topic, triggerPhrase: said } = detect;
  return { kind: 'topic', text: topic, ...(said ? { said } : {}) };
}
