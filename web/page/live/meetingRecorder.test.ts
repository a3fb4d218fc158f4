/*
 * Exercises the meeting recorder from start to summary, with fakes in place of the bridge, the
 * stored transcripts, the saved audio and the capture. Each test gets its own set from `setUp`,
 * feeds windows in with `hear`, and settles the requests either itself with `answerAll` or through
 * `failureAt`. Screen switching, the end of the capture, the release of the source and the start
 * of a summary all write to one `log`, so the order of its entries shows what waited for what.
 * Tests that depend on the retry timer hold the timers and move the clock, since those waits run
 * from minutes to hours.
 */
import { expect, test, vi } from 'vitest';

import { holdTimers } from '../../../src/shared/testTimers.ts';
import { SAMPLE_ACCOUNTS } from '../../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from '../bridge.ts';
import type { CaptureOptions } from '../capture/capture.ts';
import type { MeetingSource } from '../capture/sources.ts';
import type { UnwrittenWindows } from '../capture/unwrittenWindows.ts';
import { createSummaries } from '../summaries.ts';
import type { CalendarMeeting, Meeting, Transcripts } from '../transcripts.ts';
import { createMeetingRecorder, type MeetingRecorder } from './meetingRecorder.ts';

/**
 * The fields of a window request that the fake bridge reads. A request without a picture still
 * adds an undefined entry to `pictures`, so the length of that list counts requests.
 */
interface SentWindow {
  windowStartMs: number;
  frameJpegBase64?: string;
}

/** A recorder with a program that answers when the test says so. */
function setUp({
  captureFails = false,
  kept = [] as Meeting[],
  waiting = new Map<string, number[]>(),
  /** Answers immediately: returns why the window has no text, if it hasn't. */
  failureAt = undefined as ((startMs: number) => string | undefined) | undefined,
  /** How long the program writes a summary. */
  writes = () => Promise.resolve(),
} = {}) {
  const log: string[] = [];
  // Requests that are still open, oldest first. It stays empty when `failureAt` is given, because
  // those requests are settled at once.
  const answers: ((modelFailure?: string) => void)[] = [];
  const pictures: (string | undefined)[] = [];
  const sent: number[] = [];
  const reply = (value: object) => () => Promise.resolve({ ok: true, ...value });
  const bridge = {
    asrConfig: { get: reply({ windowMs: 1000 }) },
    provider: { get: reply({ provider: null }) },
    inferenceMode: { get: reply({ mode: null, localEnabled: false }) },
    screenCapture: {
      get: reply({ enabled: true }),
      // Without a screen ID, the entry is trimmed to a plain 'active'.
      setActive: (isActive: boolean, _userId?: string, screenId = '') => {
        log.push(isActive ? `active ${screenId}`.trim() : 'inactive');
        return Promise.resolve({ ok: true });
      },
    },
    meetings: {
      // Reads the log at the time of the call: null until the first summary has been logged, and
      // from then on an analysis for whichever meeting is asked about.
      getAnalysis: () => reply({ analysis: log.join().includes('summary') ? {} : null })(),
    },
    liveAsr: {
      window: (_id: string, { windowStartMs, frameJpegBase64 }: SentWindow) => {
        pictures.push(frameJpegBase64);
        sent.push(windowStartMs);
        return new Promise((resolve) => {
          // A failure of the model arrives inside a successful reply without utterances, not as a
          // rejected promise.
          const answer = (modelFailure?: string): void => {
            const line = { speaker: 'Priya', text: 'Yes.', isZarn: false, tsMs: windowStartMs };
            resolve({ ok: true, utterances: modelFailure ? [] : [line], modelFailure });
          };
          if (failureAt) answer(failureAt(windowStartMs));
          else answers.push(answer);
        });
      },
    },
    memory: {
      async enrichMeeting(_user: string, _id: string, _name: string, { title }: CalendarMeeting) {
        // Logged before `writes` is awaited, so an entry means that a summary has begun, not that
        // it is finished.
        log.push(`summary of ${title}`);
        await writes();
        return { ok: true, diag: { stage: 'ok' } };
      },
    },
  } as unknown as DesktopBridge;
  const session = { bridge, account: SAMPLE_ACCOUNTS[0]! };
  const saved: Meeting[] = [];
  const all = new Map(kept.map((meeting) => [meeting.id, meeting]));
  const transcripts: Transcripts = {
    stored: Promise.resolve(kept),
    isRead: true,
    latest: () => kept,
    outlines: () => [...all.values()].map((each) => ({ ...each, firstWords: '', others: [] })),
    vocabularies: () => Promise.resolve(new Map()),
    get: (id) => Promise.resolve(all.get(id)),
    save(meeting) {
      all.set(meeting.id, meeting);
      // A copy, because the recorder keeps changing the same meeting object. Without it, earlier
      // entries would also show later parts and end times.
      saved.push(structuredClone(meeting));
    },
  };
  const unwritten = {
    add: () => undefined,
    // The list stays as the test passed it in, because `finish` and `remove` don't take anything
    // out of it.
    list: () => Promise.resolve(waiting),
    read: (_id: string, startMs: number) =>
      Promise.resolve({ startMs, samples: new Int16Array(2) }),
    finish: (_id: string, _start: number, write: () => Promise<unknown>) => write(),
    remove: () => Promise.resolve(),
    noteRecording: () => undefined,
    keepEvent: () => undefined,
  } as unknown as UnwrittenWindows;
  // Set by `startCapture`, and replaced by each further start, so a test can only deliver windows
  // once a recording has started.
  let hear!: CaptureOptions['onWindow'];
  const recorder: MeetingRecorder = createMeetingRecorder({
    session,
    transcripts,
    unwritten,
    startCapture(options) {
      if (captureFails) return Promise.reject(new Error('No sound'));
      hear = options.onWindow;
      const stop = () => {
        // Stopping delivers one last window before it resolves. It starts at 2000, the one time
        // for which the calendar returns 'Sync', so a meeting that was called 'Before' gets its
        // final name here.
        hear({ startMs: 2000, samples: new Int16Array(2) });
        log.push('captured');
        return Promise.resolve();
      };
      return Promise.resolve({ cut: vi.fn(), recent: () => new Int16Array(0), stop });
    },
    // The previous meeting is still on when the recording starts.
    readCalendar: () =>
      Promise.resolve((atMs) => ({
        title: atMs === 2000 ? 'Sync' : 'Before',
        seriesMasterId: 's',
      })),
    summaries: createSummaries(session, transcripts, () => recorder),
  });
  // With no screen ID, the recorder treats this as a shared screen when it ends. `stop` is only
  // reached when the capture fails, because the fake capture doesn't stop its source.
  const source: MeetingSource = {
    screenId: undefined,
    connect: () => undefined,
    frame: () => Promise.resolve('picture'),
    stop: () => void log.push('let go'),
  };
  return {
    recorder,
    source,
    log,
    saved,
    choice: { open: () => Promise.resolve(source) },
    // Wrapped in a function because the inner `hear` has no value yet when `setUp` returns.
    hear: (startMs: number) => hear({ startMs, samples: new Int16Array(2) }),
    pictures,
    sent,
    // Takes the open requests out of the list, so none is answered twice. A request that goes out
    // later needs another call, which is why tests wait for it in `pictures` first.
    answerAll: (failure?: string) => answers.splice(0).forEach((answer) => answer(failure)),
  };
}

test('a meeting is over and summarised once its last words have arrived, and the next one can start earlier', async () => {
  const { recorder, choice, log, saved, hear, answerAll } = setUp();
  await recorder.start(choice);
  const first = recorder.meeting!;
  hear(1000);
  await recorder.stop();
  expect(recorder.meeting).toBeUndefined();
  await recorder.start(choice);
  expect(recorder.meeting?.id).not.toBe(first.id);
  // Both windows of the first meeting are still unanswered. `stop` resolves without their text,
  // but saving the meeting waits for it.
  expect(saved).toEqual([]);
  expect(log.join()).not.toContain('summary');

  answerAll();
  await vi.waitFor(() => expect(log).toContain('summary of Sync'));
  expect(saved.at(-1)).toMatchObject({
    id: first.id,
    parts: [{ startMs: 1000 }, { startMs: 2000 }],
  });
  expect(saved.at(-1)?.endedAt).toBeDefined();
  // The last window of the second meeting stays unanswered, which doesn't hold up `stop`.
  await recorder.stop();
});

test('a recording that ends while the meeting is still starting is stopped afterwards', async () => {
  const { recorder, source, choice, log } = setUp();
  const starting = recorder.start(choice);
  // Registered while the start is still under way, so the first change ends the source before the
  // capture exists. The stop waits in the queue behind the start; if it ran at once, it would find
  // nothing running and the recording would go on.
  recorder.listen({ onChange: () => recorder.meeting && source.onEnded?.() });
  await starting;
  await vi.waitFor(() => expect(recorder.meeting).toBeUndefined());
  expect(log).toEqual(['active', 'inactive', 'captured']);
});

test('a meeting that a crash ended is summarised once', async () => {
  const part = (startMs: number) => ({
    startMs,
    lines: [{ speaker: 'Priya', text: 'Yes.', mine: false, atMs: startMs }],
  });
  const event = { title: 'Crash', seriesMasterId: null };
  // Without an end time, this meeting counts as cut short. The other one has an end and owes no
  // summary, so the log must hold a single entry although both have the same title.
  const broken = { id: 'broken' as const, startedAt: 0, parts: [part(0), part(1000)], event };
  const { recorder, log, saved } = setUp({
    kept: [broken, { ...broken, id: 'over', endedAt: 9 }],
    // The crash came between storing the last text and removing its audio.
    waiting: new Map([['broken', [1000]]]),
  });
  await recorder.writeRest();
  await recorder.writeRest();
  expect(log).toEqual(['summary of Crash']);
  // The end is taken from the start of the last part, here 1000.
  expect(saved[0]).toMatchObject({ id: 'broken', endedAt: 1000 });
});

test('a meeting that waited for its last part is summarised once the model refuses that after a restart', async () => {
  const lines = [{ speaker: 'Priya', text: 'Yes.', mine: false, atMs: 0 }];
  const event = { title: 'Before', seriesMasterId: null };
  const kept = [
    { id: 'over' as const, startedAt: 0, endedAt: 9, parts: [{ startMs: 0, lines }], event },
  ];
  const { recorder, log, pictures, answerAll } = setUp({ kept, waiting: new Map([['over', [5]]]) });
  for (const count of [1, 2]) {
    // Has to be asked for, because a refused part isn't sent again otherwise. The second round
    // would wait for a request in vain.
    const trying = recorder.writeRest(true);
    await vi.waitFor(() => expect(pictures).toHaveLength(count));
    answerAll('REFUSED');
    await trying;
  }
  await recorder.dropRest(kept[0]!);
  // Two refusals and the dropping each ask for a summary, but only one is written.
  expect(log).toEqual(['summary of Before']);
});

/**
 * Shared by several tests, which clone it because the recorder adds parts to the meeting and marks
 * it in place.
 */
const OVER: Meeting = {
  id: 'over',
  startedAt: 0,
  endedAt: 9000,
  parts: [{ startMs: 0, lines: [{ speaker: 'Priya', text: 'Yes.', mine: false, atMs: 0 }] }],
  event: { title: 'Before', seriesMasterId: null },
};
const starts = [1000, 2000, 3000, 4000, 5000, 6000, 7000];

test.each(['RATE_LIMIT', 'NETWORK', 'TIMEOUT', 'OVERLOADED', 'SERVER'])(
  'after a restart, all parts follow in spite of %s, which comes back, and then one summary',
  async (failure) => {
    holdTimers();
    let left = 0;
    const { recorder, log, saved, sent } = setUp({
      kept: [structuredClone(OVER)],
      waiting: new Map([['over', starts]]),
      // The limit allows three requests, and the next ones fail.
      failureAt: () => (left-- > 0 ? undefined : failure),
    });
    await recorder.writeRest();
    expect(log).toEqual([]);
    // Seven parts at three per round need at least three rounds. A part that gets its text also
    // resets the wait to two minutes, so the next attempts fall within these ten-minute steps.
    for (let time = 0; time < 10; time++) {
      left = 3;
      await vi.advanceTimersByTimeAsync(10 * 60_000);
    }
    expect(saved.at(-1)?.parts.map(({ startMs }) => startMs)).toEqual([0, ...starts]);
    expect(log).toEqual(['summary of Before']);
    expect(sent.length).toBeLessThan(30);
  },
);

test.each(['OVERLOADED', 'SERVER', 'TIMEOUT', 'ERROR', 'REFUSED'])(
  'a part that always fails with %s holds up neither the others nor the summary, and isn’t sent forever',
  async (failure) => {
    holdTimers();
    // The failing part comes first, then there are two in a row, and then it is the last one,
    // after which no other part can show that the model answers.
    for (const failing of [[1000], [1000, 2000], [7000]]) {
      const { recorder, log, saved, sent } = setUp({
        kept: [structuredClone(OVER)],
        waiting: new Map([['over', starts]]),
        failureAt: (startMs) => (failing.includes(startMs) ? failure : undefined),
      });
      await recorder.writeRest();
      await vi.advanceTimersByTimeAsync(60 * 60_000);
      const written = starts.filter((startMs) => !failing.includes(startMs));
      expect(saved.at(-1)?.parts.map(({ startMs }) => startMs)).toEqual([0, ...written]);
      expect(log).toEqual(['summary of Before']);
      const { length } = sent;
      await vi.advanceTimersByTimeAsync(24 * 60 * 60_000);
      // The wait doubles up to four hours, at which a part goes out six times a day. If all that
      // is left was refused, no timer is set.
      expect(sent.length - length).toBeLessThan(30);
    }
  },
);

test('a summary that is owed waits until the next meeting is over', async () => {
  const { recorder, choice, log } = setUp({
    kept: [{ ...structuredClone(OVER), owed: { since: 1 } }],
    failureAt: () => undefined,
  });
  await recorder.start(choice);
  // This asks for the owed summary while the meeting is on. If it weren't held back, its entry
  // would come before 'captured'.
  await recorder.writeRest();
  await recorder.stop();
  await vi.waitFor(() => expect(log).toContain('summary of Before'));
  expect(log.indexOf('summary of Before')).toBeGreaterThan(log.indexOf('captured'));
});

test('text that arrives while a summary is being written gets into one more', async () => {
  const content = { isRefused: true };
  let finish = (): void => undefined;
  const { recorder, log, saved } = setUp({
    kept: [structuredClone(OVER)],
    waiting: new Map([['over', starts]]),
    failureAt: () => (content.isRefused ? 'REFUSED' : undefined),
    // Each summary replaces `finish`, so calling it ends the one that began last.
    writes: () => new Promise((resolve) => (finish = resolve)),
  });
  const writing = recorder.writeRest();
  await vi.waitFor(() => expect(log).toHaveLength(1));
  content.isRefused = false;
  await recorder.writeRest(true);
  // All seven parts have their text by now, but the second summary doesn't start beside the first.
  expect(log).toHaveLength(1);
  finish();
  await vi.waitFor(() => expect(log).toHaveLength(2));
  finish();
  await writing;
  await recorder.writeRest();
  // Nothing was added since the second summary, so another attempt doesn't lead to a third.
  expect(log).toHaveLength(2);
  expect(saved.at(-1)?.parts).toHaveLength(1 + starts.length);
});

test('a screen that isn’t shared any more isn’t looked at until it is shared again', async () => {
  const { recorder, source, choice, log } = setUp();
  let again = () => Promise.resolve();
  recorder.listen({ onFarEndLost: (shareAgain) => void (again = shareAgain) });
  // With this method, an ended source is reported to the listeners instead of stopping the
  // meeting.
  source.shareAgain = () => Promise.resolve();
  await recorder.start(choice);
  source.onEnded?.();
  await again();
  await recorder.stop();
  // The engineer was still choosing what to share.
  await again();
  // In order: the start, the lost screen, sharing again, and the two entries of the stop. The last
  // call to `again` adds nothing, because the meeting's signal is aborted by then.
  expect(log).toEqual(['active', 'active none', 'active', 'inactive', 'captured']);
});

test('without a capture, the source is released and nothing is recorded', async () => {
  const { recorder, choice, log } = setUp({ captureFails: true });
  await expect(recorder.start(choice)).rejects.toThrow('No sound');
  expect(recorder.meeting).toBeUndefined();
  // There is no 'active' entry, because the screen is only looked at once the capture runs.
  expect(log).toEqual(['let go']);
});

test('audio that had to wait goes without its picture after a stop', async () => {
  const { recorder, choice, pictures, hear, answerAll } = setUp();
  await recorder.start(choice);
  hear(1000);
  await vi.waitFor(() => expect(pictures).toEqual(['picture']));
  answerAll('NETWORK');
  await recorder.stop();
  await vi.waitFor(() => expect(pictures).toHaveLength(2));
  answerAll();
  await vi.waitFor(() => expect(pictures).toHaveLength(3));
  // The stop aborts the meeting's signal before the capture delivers its last window, so that one
  // gets no picture. Only two windows were heard, so the third request is another attempt.
  expect(pictures).toEqual(['picture', undefined, undefined]);
  answerAll();
});

test('a meeting is summarised without what the model refuses, and again only if there is more text', async () => {
  const { recorder, choice, log, hear, pictures, answerAll } = setUp();
  await recorder.start(choice);
  const meeting = recorder.meeting!;
  // `count` is the number of requests since the start of the test, not since the last answer.
  const answerNext = async (count: number, failure?: string) => {
    await vi.waitFor(() => expect(pictures).toHaveLength(count));
    answerAll(failure);
  };
  const summaries = () => log.filter((entry) => entry === 'summary of Sync').length;
  hear(1000);
  await answerNext(1);
  await recorder.stop();
  await answerNext(2, 'NETWORK');
  // This request comes from the end of the meeting, which tries what is waiting once more without
  // the two-minute timer.
  await answerNext(3, 'REFUSED');
  await vi.waitFor(() => expect(summaries()).toBe(1));
  const again = recorder.writeRest(true);
  await answerNext(4, 'REFUSED');
  await again;
  await recorder.dropRest(meeting);
  expect(summaries()).toBe(1);
});

test('parts without a usable answer are tried once more before the summary, not right after it', async () => {
  // Each attempt uses up one entry, and an empty list means success. The fourth attempt at either
  // part therefore gets text.
  const failures = new Map([
    [500, ['ERROR', 'ERROR', 'ERROR']],
    [700, ['ERROR', 'ERROR', 'ERROR']],
  ]);
  const { recorder, choice, log, hear, sent } = setUp({
    failureAt: (startMs) => failures.get(startMs)?.shift(),
  });
  await recorder.start(choice);
  // `all` lists every request that the window must cause, in order. Clearing `sent` in place keeps
  // it the array that the fake bridge writes to.
  const hearAndSend = async (startMs: number, ...all: number[]) => {
    hear(startMs);
    await vi.waitFor(() => expect(sent).toEqual(all));
    sent.length = 0;
  };
  await hearAndSend(500, 500);
  await hearAndSend(600, 600, 500);
  await hearAndSend(700, 700);
  // Window 800 gets text, so both waiting parts follow: the third attempt for 500 and the second
  // for 700. After 900, only 700 follows, because 500 has had its three. The stop then tries each
  // once more.
  await hearAndSend(800, 800, 500, 700);
  await hearAndSend(900, 900, 700);
  await recorder.stop();
  await vi.waitFor(() => expect(sent).toEqual([2000, 500, 700]));
  await recorder.writeRest();
  expect(log.filter((entry) => entry.startsWith('summary'))).toEqual(['summary of Sync']);
});

test('the summary waits for a last part that had no usable answer twice', async () => {
  holdTimers();
  // The first failure meets the window when the meeting stops, the second the attempt that follows
  // directly. The third attempt is left to the timer and succeeds.
  const failures = ['ERROR', 'ERROR'];
  const { recorder, choice, log, hear } = setUp({
    failureAt: (startMs) => (startMs === 2000 ? failures.shift() : undefined),
  });
  await recorder.start(choice);
  hear(1000);
  await recorder.stop();
  // Resolves although the last part still has no text, so the missing summary below isn't just
  // late.
  await recorder.written();
  expect(log).not.toContain('summary of Sync');
  await vi.advanceTimersByTimeAsync(10 * 60_000);
  expect(log.filter((entry) => entry.startsWith('summary'))).toEqual(['summary of Sync']);
});
