import type { ModelFailure } from '../../../src/agent/asr/window/outageLog.ts';
import type { LiveAsrWindowReply } from '../../../src/agent/asr/window/windowRequest.ts';
import { call, type Fulfilled } from './bridge.ts';
import type { UnwrittenWindows } from './capture/unwrittenWindows.ts';
import { wavBase64 } from './capture/wav.ts';
import type { AudioWindow } from './capture/windowCutter.ts';
import type { Session } from './session.ts';
import type { Line, Meeting, Notice, Part, Transcripts } from './transcripts.ts';
import { note, reasonOf } from './ui.ts';

type WindowReply = Fulfilled<LiveAsrWindowReply>;
/** What comes with a window's text when one call both writes down and looks for topics. */
export type Verdict = NonNullable<WindowReply['detect']>;

/** Has the program write down what was said. A window that found no answer waits for another try. */
export interface Scribe {
  /** Never fails. */
  write(meeting: Meeting, window: AudioWindow, frame: Promise<string | undefined>): Promise<void>;
  /**
   * Tries again what waits, also since an earlier run of the program: one window after the other, as
   * long as `mayGoOn` says so and the model can be had.
   */
  writeRest(mayGoOn?: (meeting: Meeting) => boolean): Promise<void>;
  /** Gives up what waits. Gives the meetings that it was of. */
  dropRest(): Promise<ReadonlySet<Meeting>>;
  /** Nothing of the meeting waits. */
  isWhole(meeting: Meeting): boolean;
}

interface WaitingWindow {
  readonly meeting: Meeting;
  readonly startMs: number;
  /** The picture that came with it. */
  readonly frame?: string | undefined;
  /** An earlier page may have asked for it. */
  readonly isOld?: boolean;
}

/** Each follows "… not written down yet." */
const REASONS: Readonly<Record<ModelFailure, string>> = {
  AUTH: 'The model’s key was refused. Is it the right one?',
  CREDITS: 'The account behind the model’s key has no credit left.',
  RATE_LIMIT: 'The model gets too many requests just now.',
  MODEL: 'The vendor doesn’t know the model.',
  OVERLOADED: 'The model is overloaded just now.',
  TIMEOUT: 'The model took too long.',
  NETWORK: 'The model can’t be reached. Is the network there?',
  ERROR: 'The model gave no answer to what was said there.',
};

class NoAnswer extends Error {
  readonly failure: ModelFailure;
  constructor(failure: ModelFailure) {
    super(REASONS[failure]);
    this.failure = failure;
  }
}

export function createScribe(options: {
  session: Session;
  transcripts: Transcripts;
  unwritten: UnwrittenWindows;
  /** Told what became of each window: its text, or nothing while it waits. */
  onTried: (
    meeting: Meeting,
    startMs: number,
    part: Part | undefined,
    verdict: Verdict | undefined,
  ) => void;
  /** Told how many windows wait, and why the latest one does. */
  onWaiting: (windows: number, reason: string) => void;
  /** Told with each text whether the program could store those before it. */
  onKept: (isKept: boolean) => void;
  /** The titles of the cards that the engineer has already. */
  surfacedTitles: () => readonly string[];
}): Scribe {
  const { session, transcripts, unwritten, onTried, onWaiting, onKept, surfacedTitles } = options;
  const { bridge, account } = session;
  let waiting: readonly WaitingWindow[] = [];
  /** Why the latest of them found no answer. */
  let reason = '';

  const loaded = unwritten.list().then((meetings) => {
    for (const [id, starts] of meetings) {
      const [startedAt = 0] = starts;
      const meeting = transcripts.get(id) ?? { id, startedAt, parts: [] };
      meeting.endedAt ??= starts.at(-1) ?? startedAt;
      for (const startMs of starts) {
        // That page was closed between the two.
        if (meeting.parts.some((part) => part.startMs === startMs)) {
          unwritten.remove(id, startMs).catch(note);
        } else waiting = [...waiting, { meeting, startMs, isOld: true }];
      }
    }
  });

  const ask = async (
    meetingId: string,
    { samples, startMs }: AudioWindow,
    frame: string | undefined,
    isAskedAgain: boolean,
  ): Promise<WindowReply> => {
    const reply = await call(
      bridge.liveAsr.window(crypto.randomUUID(), {
        userId: account.id,
        meetingId,
        audioWavBase64: wavBase64(samples),
        windowStartMs: Math.round(startMs),
        selfName: account.name,
        alreadySurfacedTitles: surfacedTitles(),
        isAskedAgain,
        ...(frame === undefined ? {} : { frameJpegBase64: frame, frameAgeMs: 0 }),
      }),
    );
    if (reply.modelFailure) throw new NoAnswer(reply.modelFailure);
    onKept(reply.isMemoryBehind !== true);
    return reply;
  };

  /** Whether another window may find an answer now. */
  const write = async (
    meeting: Meeting,
    window: AudioWindow,
    frame: string | undefined,
    isOld = false,
  ): Promise<boolean> => {
    const { startMs } = window;
    let part: Part | undefined;
    let verdict: Verdict | undefined;
    let mayOthers = true;
    try {
      part = await unwritten.finish(meeting.id, startMs, async () => {
        const reply = await ask(meeting.id, window, frame, isOld);
        const written = partOf(startMs, reply);
        verdict = reply.detect;
        meeting.parts.push(written);
        meeting.parts.sort((a, b) => a.startMs - b.startMs);
        transcripts.save(meeting);
        return written;
      });
    } catch (error) {
      waiting = [...waiting, { meeting, startMs, frame, isOld }];
      reason = reasonOf(error);
      onWaiting(waiting.length, reason);
      mayOthers = error instanceof NoAnswer && error.failure === 'ERROR';
    }
    onTried(meeting, startMs, part, verdict);
    return mayOthers;
  };

  return {
    async write(meeting, window, picture) {
      await write(meeting, window, await picture.catch(() => undefined));
    },
    async writeRest(mayGoOn = () => true) {
      await loaded;
      reason = '';
      for (const next of waiting) {
        const { meeting, startMs } = next;
        // Somebody else may have taken it meanwhile.
        if (!waiting.includes(next) || !mayGoOn(meeting)) continue;
        waiting = waiting.filter((each) => each !== next);
        // No picture leaves after the meeting.
        const frame = meeting.endedAt === undefined ? next.frame : undefined;
        const window = await unwritten.read(meeting.id, startMs);
        const mayOthers = await write(meeting, window, frame, next.isOld);
        onWaiting(waiting.length, reason);
        if (!mayOthers) return;
      }
    },
    async dropRest() {
      const dropped = waiting;
      waiting = [];
      onWaiting(0, '');
      for (const { meeting, startMs } of dropped) await unwritten.remove(meeting.id, startMs);
      return new Set(dropped.map(({ meeting }) => meeting));
    },
    isWhole: (meeting) => !waiting.some((each) => each.meeting === meeting),
  };
}

function partOf(startMs: number, reply: WindowReply): Part {
  const lines = reply.utterances.map((utterance): Line => ({
    speaker: utterance.speaker,
    text: utterance.text,
    mine: utterance.isZarn,
    atMs: utterance.tsMs,
    ...(utterance.speakerRejected === undefined ? {} : { withheld: utterance.speakerRejected }),
  }));
  const notice = noticeOf(reply.detect);
  return { startMs, lines, ...(notice ? { notice } : {}) };
}

function noticeOf(detect: WindowReply['detect']): Notice | undefined {
  if (detect?.directedQuestion) return { kind: 'question', text: detect.directedQuestion };
  if (detect?.detected && detect.topic) return { kind: 'topic', text: detect.topic };
  return undefined;
}
