import { NO_SCREEN } from '../../../src/data/screen/noScreen.ts';
import { asMeetingId } from '../../../src/shared/ids.ts';
import { createQueue } from '../../../src/shared/queue.ts';
import { note } from '../../../src/ui/messages.ts';
import { call } from '../bridge.ts';
import type { Capture, CaptureOptions } from '../capture/capture.ts';
import { type CorpusRecording, recordCorpus } from '../capture/recordCorpus.ts';
import type { MeetingSource } from '../capture/sources.ts';
import type { UnwrittenWindows } from '../capture/unwrittenWindows.ts';
import { withinMoment } from '../capture/withinMoment.ts';
import { createScribe, type Unwritten, type Verdict } from '../scribe.ts';
import type { Session } from '../session.ts';
import type { Summaries } from '../summaries.ts';
import { timeSince } from '../times.ts';
import {
  type CalendarMeeting,
  type Meeting,
  type Notice,
  OWED_UNLESS_THERE,
  type Part,
  type Transcripts,
} from '../transcripts.ts';
import { askForCallouts } from './callouts.ts';

const DEFAULT_WINDOW_MS = 30_000;

/** People start early, while the previous meeting is still in the calendar. */
const EARLY_MS = 5 * 60_000;

/**
 * After a meeting, no further window shows that the model can be reached again. Until one does, each
 * attempt waits for twice as long as the one before.
 */
const TRY_AGAIN_MS = 2 * 60_000;
const LONGEST_WAIT_MS = 4 * 60 * 60_000;

/** Where the audio comes from. */
export interface MeetingChoice {
  /** May ask the engineer for permission. */
  open(): Promise<MeetingSource>;
  /** By default, this is read from the calendar. */
  readonly event?: CalendarMeeting;
}

/** What a view can be notified of. Every member is optional, and none may hold up the recording. */
interface RecorderListener {
  /** A meeting has started or stopped. */
  onChange?(): void;
  /** The audio from this time on is on its way to the program. */
  onWindow?(startMs: number): void;
  /** The result of a window: its text, or undefined while it waits for another attempt. */
  onTried?(
    meeting: Meeting,
    startMs: number,
    part: Part | undefined,
    verdict: Verdict | undefined,
  ): void;
  /** What was noticed in an earlier window has only become known now. */
  onNotice?(meeting: Meeting, part: Part): void;
  /** The engineer has given up on what was waiting. */
  onLeftOut?(meeting: Meeting): void;
  /** What is waiting for another attempt, by meeting. */
  onWaiting?(unwritten: readonly Unwritten[]): void;
  /** Whether the program can store what is said. */
  onKept?(isKept: boolean): void;
  /** How loud the others and the engineer are, from 0 to 1. */
  onLevels?(farEnd: number, microphone: number): void;
  /** The others can't be heard any more. With `shareAgain`, the engineer can fix that. */
  onFarEndLost?(shareAgain: () => Promise<void>): void;
  onMicrophone?(isHeard: boolean): void;
  /** The calendar has returned which meeting this is. */
  onNamed?(): void;
}

/** Records one meeting at a time, and has each transcribed and summarised. */
export interface MeetingRecorder {
  /** The meeting that is being recorded. */
  readonly meeting: Meeting | undefined;
  /** Returns for how long it has lasted, or how long ago the last one started. */
  lastedMs(): number;
  start(choice: MeetingChoice): Promise<void>;
  /** Resolves once the last audio is stored safely. Its text follows later. */
  stop(): Promise<void>;
  /** Resolves once the last meeting that was stopped has all the text it can get for now. */
  written(): Promise<void>;
  /**
   * Retries everything that has no text yet, including that of earlier runs of the program, and then the
   * summaries that are owed. What the model refuses is only sent again if the engineer asks for it.
   */
  writeRest(isAskedFor?: boolean): Promise<void>;
  /** Returns whether nothing of the meeting is still waiting for its text, except what never gets one. */
  isWhole(meeting: Pick<Meeting, 'id'>): boolean;
  /** What is waiting for another attempt, by meeting. */
  readonly unwritten: readonly Unwritten[];
  /** Gives up on the parts of this meeting that have no text yet. */
  dropRest(of: Meeting): Promise<void>;
  /** Stores what was noticed in a part that has already been transcribed. */
  addNotice(meeting: Meeting, part: Part, notice: Notice): void;
  listen(listener: RecorderListener): void;
}

interface Running {
  readonly meeting: Meeting;
  readonly capture: Capture;
  /** Each window that is being transcribed, or waits for another attempt. */
  readonly writing: readonly Promise<void>[];
  readonly corpus: CorpusRecording;
  /** Ends what runs alongside the capture. */
  readonly end: AbortController;
}

export function createMeetingRecorder(options: {
  session: Session;
  transcripts: Transcripts;
  unwritten: UnwrittenWindows;
  startCapture: (options: CaptureOptions) => Promise<Capture>;
  surfacedTitles?: () => readonly string[];
  /** Reads the calendar. The returned function finds the meeting at a given time. */
  readCalendar: () => Promise<(atMs: number) => CalendarMeeting | undefined>;
  summaries: Pick<Summaries, 'writeOwed'>;
}): MeetingRecorder {
  const { session, transcripts, unwritten, startCapture, surfacedTitles = () => [] } = options;
  const { bridge, account } = session;
  const listeners: RecorderListener[] = [];
  const notify = (event: (listener: RecorderListener) => void): void => listeners.forEach(event);

  /** Nobody waits for it, because it takes minutes. */
  const summarise = (only?: Meeting): void => void options.summaries.writeOwed(only).catch(note);

  let meeting: Meeting | undefined;
  let lastedMs = (): number => 0;
  let running: Running | undefined;
  let waiting: readonly Unwritten[] = [];
  let nextTry: ReturnType<typeof setTimeout> | undefined;
  let tryAgainMs = TRY_AGAIN_MS;

  const scribe = createScribe({
    session,
    transcripts,
    unwritten,
    onTried(tried, startMs, part, verdict) {
      notify((listener) => listener.onTried?.(tried, startMs, part, verdict));
      if (part && tried !== meeting) tryAgainMs = TRY_AGAIN_MS;
      summarise(tried);
    },
    onWaiting(unwrittenNow) {
      waiting = unwrittenNow;
      notify((listener) => listener.onWaiting?.(waiting));
      clearTimeout(nextTry);
      if (waiting.every(({ isRefused }) => isRefused)) return;
      nextTry = setTimeout(() => {
        tryAgainMs = Math.min(2 * tryAgainMs, LONGEST_WAIT_MS);
        writeRest().catch(note);
      }, tryAgainMs);
    },
    onKept: (isKept) => notify((listener) => listener.onKept?.(isKept)),
    surfacedTitles,
    isRecorded: (each) => running?.meeting === each,
  });

  /** Windows of other meetings must not hold up those of the current one. */
  const mayGoOn = (each: Meeting): boolean => meeting === undefined || each === meeting;
  /** A crash ended these. */
  let unended: Meeting[] = [];
  transcripts.stored
    .then((stored) => (unended = stored.filter(({ endedAt }) => endedAt === undefined)))
    .catch(note);
  /** `tried` has just had its next attempt. */
  const writeRest = async (isAskedFor = false, tried?: Meeting): Promise<void> => {
    const recorded = meeting;
    // What is waiting from other meetings must not hold up the summary of one that ends meanwhile.
    const isNext = (each: Meeting) => each !== tried && (!recorded || each === recorded);
    await scribe.writeRest((each) => isNext(each) && mayGoOn(each), isAskedFor);
    for (const each of unended.splice(0)) {
      // Some meetings whose words were waiting are over by now.
      if (each.endedAt !== undefined) continue;
      each.endedAt = each.parts.at(-1)?.startMs ?? each.startedAt;
      each.owed ??= OWED_UNLESS_THERE;
      transcripts.save(each);
    }
    summarise();
  };

  /** An end that arrives while the meeting is still starting waits for it. */
  const next = createQueue();

  const setMeeting = (value: Meeting | undefined): void => {
    meeting = value;
    notify((listener) => listener.onChange?.());
  };

  const start = async ({ open, event }: MeetingChoice): Promise<void> => {
    if (running) return;
    const source = await open();
    const { windowMs } = await call(bridge.asrConfig.get()).catch(() => ({
      windowMs: DEFAULT_WINDOW_MS,
    }));
    const starting: Meeting = {
      id: asMeetingId(crypto.randomUUID()),
      startedAt: Date.now(),
      parts: [],
      ...(event && { event }),
    };
    if (event) unwritten.keepEvent(starting.id, event);
    const writing: Promise<void>[] = [];
    let eventAt = (_atMs: number): CalendarMeeting | undefined => undefined;
    const nameMeeting = (atMs: number): void => {
      const found = eventAt(atMs);
      if (!found) return;
      starting.event = found;
      unwritten.keepEvent(starting.id, found);
      notify((listener) => listener.onNamed?.());
    };
    /** This takes a while, and the meeting's summary waits for it. */
    const readCalendar = async (): Promise<void> => {
      eventAt = await options.readCalendar();
      nameMeeting(Date.now());
    };
    const end = new AbortController();
    const lookAt = async (screenId: string | undefined): Promise<void> => {
      if (end.signal.aborted) return;
      await call(bridge.screenCapture.setActive(true, account.id, screenId)).catch(note);
    };
    source.onEnded = () => {
      const { screenId, shareAgain } = source;
      if (!shareAgain) {
        stop().catch(note);
        return;
      }
      // The engineer may have stopped sharing the screen. A chosen window wasn't shared.
      if (screenId === undefined) void lookAt(NO_SCREEN);
      notify((listener) =>
        listener.onFarEndLost?.(async () => {
          await shareAgain();
          await lookAt(screenId);
        }),
      );
    };
    source.onMicrophone = (isHeard) => notify((listener) => listener.onMicrophone?.(isHeard));
    const look = async (): Promise<string | undefined> => {
      if (end.signal.aborted) return undefined;
      const { enabled } = await call(bridge.screenCapture.get());
      return enabled ? await source.frame() : undefined;
    };
    const frame = () => withinMoment(look());
    const corpus = recordCorpus(session, starting.id, frame);
    lastedMs = timeSince(starting.startedAt);
    setMeeting(starting);
    try {
      const capture = await startCapture({
        source,
        windowMs,
        onPiece(piece) {
          unwritten.add(starting.id, piece);
          corpus.add(piece);
        },
        onWindow(window) {
          unwritten.noteRecording(true);
          if (window.startMs - starting.startedAt < EARLY_MS) nameMeeting(window.startMs);
          notify((listener) => listener.onWindow?.(window.startMs));
          writing.push(scribe.write(starting, window, frame()));
        },
        onLevels: (farEnd, microphone) =>
          notify((listener) => listener.onLevels?.(farEnd, microphone)),
      });
      running = { meeting: starting, capture, writing, corpus, end };
      unwritten.noteRecording(true);
    } catch (error) {
      source.stop();
      setMeeting(undefined);
      throw error;
    }
    askForCallouts(session, running.capture, starting, end.signal);
    if (!event) writing.push(readCalendar().catch(note));
    await lookAt(source.screenId);
  };

  const finish = async (
    { meeting: over, writing, corpus }: Running,
    endedAt: number,
  ): Promise<void> => {
    await Promise.all(writing);
    corpus.stop();
    over.endedAt = endedAt;
    transcripts.save(over);
    // Words that arrive after the summary would have to be paid for with another one.
    await scribe.writeRest((each) => each === over && mayGoOn(each));
    summarise(over);
  };
  let written: Promise<void> = Promise.resolve();

  const stop = (): Promise<void> =>
    next(async () => {
      if (!running) return;
      const ending = running;
      running = undefined;
      const endedAt = Date.now();
      ending.end.abort();
      await Promise.all([
        call(bridge.screenCapture.setActive(false)).catch(note),
        ending.capture.stop(),
      ]).finally(() => {
        unwritten.noteRecording(false);
        setMeeting(undefined);
      });
      // Another meeting may start in the meantime.
      written = finish(ending, endedAt);
      written.then(() => writeRest(false, ending.meeting)).catch(note);
    });

  return {
    get meeting() {
      return meeting;
    },
    lastedMs: () => lastedMs(),
    start: (choice) => next(() => start(choice)),
    stop,
    written: () => written,
    writeRest: (isAskedFor) => writeRest(isAskedFor),
    isWhole: scribe.isWhole,
    get unwritten() {
      return waiting;
    },
    async dropRest(of) {
      await scribe.dropRest(of);
      notify((listener) => listener.onLeftOut?.(of));
      summarise(of);
    },
    addNotice(of, { startMs }, notice) {
      const at = of.parts.findIndex((part) => part.startMs === startMs);
      const part = of.parts[at];
      if (!part) return;
      const noticed = { ...part, notice };
      of.parts[at] = noticed;
      transcripts.save(of);
      notify((listener) => listener.onNotice?.(of, noticed));
    },
    listen: (listener) => void listeners.push(listener),
  };
}
