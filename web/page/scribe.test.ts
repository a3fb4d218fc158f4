/*
 * Tests in which order the scribe sends windows of audio to the model, which ones it retries or
 * gives up, and what it reports as waiting. `setUp` builds a scribe on a bridge and a window store
 * made of plain objects, and records its requests and callbacks in arrays. `writeRest` works on
 * windows that are already waiting, while `write` hands over a new one. Since the arrays are
 * compared in order, a change to the retry order shows up here even if every window still gets
 * transcribed.
 */
import { expect, test } from 'vitest';

import type { AsrUtterance } from '../../src/agent/asr/types.ts';
import { asMeetingId } from '../../src/shared/ids.ts';
import type { FailureClass } from '../../src/shared/llmErrors.ts';
import { SAMPLE_ACCOUNTS } from '../../standins/backEnd/accounts.ts';
import type { DesktopBridge } from './bridge.ts';
import type { UnwrittenWindows } from './capture/unwrittenWindows.ts';
import { createScribe } from './scribe.ts';
import type { Meeting, Transcripts } from './transcripts.ts';

/** Three windows have been waiting since an earlier run of the program. */
function setUp(
  failureAt: (startMs: number) => FailureClass | undefined,
  {
    stored,
    utterances = [],
    chosen = { provider: null },
    isSilentAt = () => false,
  }: {
    /**
     * Returned for whichever meeting is requested.
     */
    stored?: Meeting;
    /**
     * Every successful reply carries this same list. Empty means that nobody spoke.
     */
    utterances?: AsrUtterance[];
    /**
     * Read again on each request for the provider, so a test can change the choice midway by
     * changing this object.
     */
    chosen?: { provider: string | null };
    isSilentAt?: (startMs: number) => boolean;
  } = {},
) {
  const asked: number[] = [];
  const frames: (string | undefined)[] = [];
  const written: number[] = [];
  // Each entry is the complete list at that moment, not a change to it, so the last entry is the
  // current state. The reason ends in "Open Settings" if the problem can be fixed there.
  const waiting: (readonly (readonly [id: string, parts: number, reason: string])[])[] = [];
  const window = (
    _id: string,
    { windowStartMs, frameJpegBase64 }: { windowStartMs: number; frameJpegBase64?: string },
  ) => {
    asked.push(windowStartMs);
    frames.push(frameJpegBase64);
    // Called exactly once per request. Tests rely on this when they take failures from a queue
    // with `shift` or `pop`: each attempt uses up one.
    const modelFailure = failureAt(windowStartMs);
    // A missing key arrives as a refused call that has only a message. The other failures come as
    // `modelFailure` in a reply that is otherwise `ok`.
    if (modelFailure === 'NO_KEY') {
      const error = 'live-asr:window needs a Gemini (Google) API key.';
      return Promise.resolve({ ok: false, error });
    }
    return Promise.resolve({
      ok: true,
      utterances,
      ...(modelFailure ? { modelFailure } : {}),
      ...(isSilentAt(windowStartMs) && { isSilent: true }),
    });
  };
  const scribe = createScribe({
    session: {
      bridge: {
        liveAsr: { window },
        provider: { get: () => Promise.resolve({ ...chosen }) },
        inferenceMode: { get: () => Promise.resolve({ mode: null, localEnabled: false }) },
      } as unknown as DesktopBridge,
      account: SAMPLE_ACCOUNTS[0]!,
    },
    transcripts: {
      get: () => Promise.resolve(stored),
      save: () => undefined,
    } as unknown as Transcripts,
    unwritten: {
      list: () => Promise.resolve(new Map([['meeting', [1000, 2000, 3000]]])),
      read: (_id: string, startMs: number) =>
        Promise.resolve({ startMs, samples: new Int16Array(2) }),
      // Runs the write and passes on its result, but removes nothing: `list` would still return
      // the same three windows afterwards.
      finish: (_id: string, _startMs: number, write: () => Promise<unknown>) => write(),
      remove: () => Promise.resolve(),
      eventOf: () => Promise.resolve(undefined),
    } as unknown as UnwrittenWindows,
    surfacedTitles: () => [],
    isRecorded: () => true,
    // An attempt that failed has no part, so `written` holds successes only, while `asked` holds
    // all attempts.
    onTried: (_meeting, startMs, part) => part && written.push(startMs),
    onKept: () => undefined,
    onWaiting: (unwritten) =>
      void waiting.push(
        unwritten.map(
          ({ meeting, parts, problem }) =>
            [
              meeting.id,
              parts,
              `${problem?.text ?? ''}${problem?.isInSettings ? ' Open Settings' : ''}`,
            ] as const,
        ),
      ),
  });
  return { scribe, asked, frames, written, waiting };
}

/** The model fails at the first one. */
async function tryRest(failure: FailureClass | undefined) {
  // Only the window at 1000 can fail, so whether 2000 and 3000 are asked for shows whether the
  // failure stopped the pass.
  const tried = setUp((startMs) => (startMs === 1000 ? failure : undefined));
  await tried.scribe.writeRest();
  const { asked, written, waiting } = tried;
  return { asked, written, waiting: waiting.at(-1) };
}

test('windows in which nobody spoke count as transcribed', async () => {
  expect(await tryRest(undefined)).toMatchObject({ written: [1000, 2000, 3000], waiting: [] });
});

test('a window that the model refuses holds up no other, but an outage holds up all', async () => {
  expect(await tryRest('ERROR')).toEqual({
    asked: [1000, 2000, 3000],
    written: [2000, 3000],
    waiting: [['meeting', 1, expect.stringContaining('didn’t answer')]],
  });
  // The pass ends at the first window, and the two that weren't tried are counted as waiting for
  // the same reason: 3 instead of 1.
  expect(await tryRest('NETWORK')).toEqual({
    asked: [1000],
    written: [],
    waiting: [['meeting', 3, expect.stringContaining('reached')]],
  });
});

test('without a key, windows wait, and the engineer learns where to add one', async () => {
  expect(await tryRest('NO_KEY')).toEqual({
    asked: [1000],
    written: [],
    waiting: [['meeting', 3, 'Kelvo has no key for Google yet. Open Settings']],
  });
});

test('while waiting windows are being transcribed, the reason for the wait isn’t shown any more', async () => {
  // Only the first request fails. That ends the first pass with all three windows waiting, and the
  // second pass then succeeds throughout.
  const failures: FailureClass[] = ['CREDITS'];
  const { scribe, waiting } = setUp(() => failures.pop());
  await scribe.writeRest();
  expect(waiting.at(-1)).toEqual([['meeting', 3, expect.stringContaining('no credit left')]]);
  // Emptied in place, because the callback in `setUp` keeps pushing to this same array.
  waiting.length = 0;
  await scribe.writeRest();
  expect(waiting).toEqual([[['meeting', 2, '']], [['meeting', 1, '']], []]);
});

test('a failure is blamed on the vendor that was asked, even if another has been chosen since', async () => {
  const chosen = { provider: 'google' };
  // The choice changes while the request is under way. A scribe that looked up the provider only
  // after the reply would blame OpenAI.
  const fail = (): FailureClass => {
    chosen.provider = 'openai';
    return 'AUTH';
  };
  const { scribe, waiting } = setUp(fail, { chosen });
  await scribe.writeRest();
  expect(waiting.at(-1)).toEqual([['meeting', 3, 'Google rejected your key. Open Settings']]);
});

test('waiting windows follow once the model answers again', async () => {
  const failures = new Map<number, FailureClass[]>([
    [5000, ['OVERLOADED']],
    [6000, ['AUTH']],
    // Also covers a network that answers with its own web page.
    [7000, ['ERROR']],
    [8000, ['ERROR', 'ERROR', 'ERROR']],
  ]);
  const { scribe, asked, written, waiting } = setUp((startMs) => failures.get(startMs)?.shift());
  const meeting: Meeting = { id: 'now', startedAt: 0, parts: [] };
  for (const startMs of [5000, 6000, 7000, 8000, 9000, 10_000]) {
    const window = { startMs, samples: new Int16Array(2) };
    await scribe.write(meeting, window, Promise.resolve(undefined));
  }
  // After three attempts, a window holds up nothing any more.
  const first = [5000, 6000, 7000, 8000];
  // The first four fail, and none of them sets off a retry. The success at 9000 does: 5000, 6000
  // and 7000 now work, but 8000 fails again. The success at 10,000 brings its third and last
  // attempt. The windows from the earlier run aren't touched by `write`.
  expect(asked).toEqual([...first, 9000, ...first, 10_000, 8000]);
  expect(written).toEqual([9000, 5000, 6000, 7000, 10_000]);
  // A window that was given up is still listed as waiting, but no longer keeps the meeting from
  // being whole.
  expect(waiting.at(-1)).toContainEqual(['now', 1, expect.stringContaining('didn’t answer')]);
  expect(scribe.isWhole(meeting)).toBe(true);
});

test('silence doesn’t use up the second attempt of a window that failed', async () => {
  const failures = new Map<number, FailureClass[]>([
    [5000, ['ERROR']],
    [6000, ['NETWORK', 'NETWORK']],
  ]);
  const { scribe, asked } = setUp((startMs) => failures.get(startMs)?.shift(), {
    isSilentAt: (startMs) => startMs === 7000 || startMs === 8000,
  });
  const meeting: Meeting = { id: 'now', startedAt: 0, parts: [] };
  for (const startMs of [5000, 6000, 7000, 8000, 9000]) {
    const window = { startMs, samples: new Int16Array(2) };
    await scribe.write(meeting, window, Promise.resolve(undefined));
  }
  // After the silent window at 7000, only 6000 is retried, which had failed with NETWORK. It fails
  // again and succeeds after the silence at 8000. The one at 5000, which failed with ERROR, has to
  // wait until 9000 is answered without being silent.
  expect(asked).toEqual([5000, 6000, 7000, 6000, 8000, 6000, 9000, 5000]);
  expect(scribe.isWhole(meeting)).toBe(true);
});

test('what the model refuses is sent once more, without its frame, and then only if asked for', async () => {
  const { scribe, asked, frames, waiting } = setUp((startMs) =>
    startMs === 5000 ? 'REFUSED' : undefined,
  );
  const meeting: Meeting = { id: 'now', startedAt: 0, parts: [] };
  for (const startMs of [5000, 6000]) {
    const window = { startMs, samples: new Int16Array(2) };
    await scribe.write(meeting, window, Promise.resolve('frame'));
  }
  // The second request for 5000 follows at once, without the frame. The success at 6000 then leads
  // to no third one.
  expect(asked).toEqual([5000, 5000, 6000]);
  expect(frames).toEqual(['frame', undefined, 'frame']);
  expect(scribe.isWhole(meeting)).toBe(true);
  // Keeps the three windows of the earlier run out of the pass, which would otherwise add to
  // `asked`.
  const ofNow = (each: Meeting) => each === meeting;
  await scribe.writeRest(ofNow);
  expect(asked).toHaveLength(3);
  // The second argument includes refused windows. Without it, the pass above sent nothing.
  await scribe.writeRest(ofNow, true);
  expect(asked.slice(3)).toEqual([5000]);
  expect(waiting.at(-1)).toContainEqual(['now', 1, expect.stringContaining('won’t process')]);
});

test('a refusal isn’t final because of a time-out before it', async () => {
  const failures: FailureClass[] = ['TIMEOUT', 'REFUSED'];
  const { scribe, asked, frames, written } = setUp((startMs) =>
    startMs === 5000 ? failures.shift() : undefined,
  );
  const meeting: Meeting = { id: 'now', startedAt: 0, parts: [] };
  for (const startMs of [5000, 6000]) {
    const window = { startMs, samples: new Int16Array(2) };
    await scribe.write(meeting, window, Promise.resolve('frame'));
  }
  // The time-out leaves the frame in place, so the retry after 6000 still sends it. Only the
  // refusal of that retry leads to a request without the frame, which succeeds.
  expect(asked).toEqual([5000, 6000, 5000, 5000]);
  expect(frames).toEqual(['frame', 'frame', 'frame', undefined]);
  expect(written).toEqual([6000, 5000]);
});

test('a window that was transcribed just before a crash is not transcribed again', async () => {
  // The part at 2000 has no lines, but its start alone marks the window as done.
  const stored: Meeting = { id: 'meeting', startedAt: 0, parts: [{ startMs: 2000, lines: [] }] };
  const { scribe, asked } = setUp(() => undefined, { stored });
  await scribe.writeRest();
  expect(asked).toEqual([1000, 3000]);
});

test('a line is the engineer’s by its channel or by its name', async () => {
  const line = { text: 'Yes', isZarn: false, tsMs: 0 };
  const utterances = [
    { ...line, speaker: 'Priya' },
    { ...line, speaker: SAMPLE_ACCOUNTS[0]!.name },
    { ...line, speaker: '', isZarn: true },
  ];
  const meeting: Meeting = { id: 'now', startedAt: 0, parts: [] };
  const window = { startMs: 0, samples: new Int16Array(2) };
  const { scribe } = setUp(() => undefined, { utterances });
  await scribe.write(meeting, window, Promise.resolve(undefined));
  // In order: another name, the account's own name, and no name but `isZarn` set.
  expect(meeting.parts[0]?.lines.map(({ mine }) => mine)).toEqual([false, true, true]);
});

test('waiting windows are listed and given up by meeting', async () => {
  const { scribe, waiting } = setUp((startMs) => (startMs < 7000 ? 'NETWORK' : undefined));
  const meetings = [5000, 6000].map((startedAt): Meeting => ({
    id: asMeetingId(`at ${startedAt}`),
    startedAt,
    parts: [],
  }));
  for (const meeting of meetings) {
    const window = { startMs: meeting.startedAt, samples: new Int16Array(2) };
    await scribe.write(meeting, window, Promise.resolve(undefined));
  }
  const reached = expect.stringContaining('reached');
  const others = [
    ['meeting', 3, reached],
    ['at 6000', 1, reached],
  ];
  // The expected order is the earlier run's meeting, then 5000, then 6000. `toSpliced` returns a
  // copy, so `others` can be used again below.
  expect(waiting.at(-1)).toEqual(others.toSpliced(1, 0, ['at 5000', 1, reached]));
  await scribe.dropRest(meetings[0]!);
  expect(waiting.at(-1)).toEqual(others);
  // Dropping leaves the first meeting with nothing to wait for, so it counts as whole, while the
  // second still has its window. `isWhole` is passed on its own here, so it must not depend on
  // `this`.
  expect(meetings.map(scribe.isWhole)).toEqual([true, false]);
});
