/*
 * Runs the page against a simulated program and follows meetings through it: audio goes out in
 * windows, text comes back, and audio without text has to wait on disk. `openPage` sets the
 * program up. Its handlers look at the mutable `model` and `screen` objects when a request
 * arrives, so a test changes the program's behaviour midway by assigning to them, and reads what
 * reached it from lists such as `sent` and `active`. Several tests reload or restart the page and
 * build on what it stored before, so their steps can't be reordered.
 */
import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import type { MeetingListRow } from '../src/data/memory/analysisStore.ts';
import { registerCorpusRecorderIpc } from '../src/data/recording/channels.ts';
import { NO_SCREEN } from '../src/data/screen/noScreen.ts';
import { loadCorpus } from '../src/devTools/recordings/loadCorpus.ts';
import { meetingIdsIn } from '../src/devTools/voices/corpusFacts.ts';
import type { MeetingId } from '../src/shared/ids.ts';
import type { UnknownRecord } from '../src/shared/input.ts';
import { newTestFolder } from '../src/shared/testFolder.ts';
import { wavFile } from './page/capture/wav.ts';
import { startWebServer, type WebServer } from './server.ts';
import { OPEN_TONE, openTestWindow } from './testWindow.ts';

/**
 * One request for the text of a window. The audio is a WAV file, so tests skip its 44 bytes of
 * header. The picture is absent when there is none to show, and `isAskedAgain` tells a repeated
 * request from a first one.
 */
interface SentWindow {
  audioWavBase64: string;
  frameJpegBase64?: string;
  windowStartMs: number;
  userId: string;
  meetingId: MeetingId;
  isAskedAgain: boolean;
}

/**
 * Replaced before each test, so no test sees the recordings of another one, or the browser data
 * that a restart keeps here.
 */
let folder: string;
beforeEach(() => {
  folder = newTestFolder();
});

/**
 * Opens the page with a program whose windows last a quarter of a second, and which records what it
 * receives.
 */
async function openPage(
  server: WebServer,
  { windowMs = 250, isAway = false, isRestarted = false, summaries = [] as MeetingListRow[] } = {},
) {
  // Holds only the windows that reached the model: the handler returns before recording one while
  // `isAway` is set.
  const sent: SentWindow[] = [];
  const cardRequests: UnknownRecord[] = [];
  // The start of a capture adds its user and the end removes one, so an empty list means that
  // nothing is being captured.
  const active: string[] = [];
  /** What the back end says whenever the program asks about the account. */
  const consents: (boolean | undefined)[] = [];
  // `answersLeft` counts down with each window. At 0, windows are still recorded in `sent`, but
  // their requests stay pending. With `isDeaf`, a request succeeds without any lines.
  const model = {
    isAway,
    /** Why it can't be reached. */
    reason: 'NETWORK',
    isDeaf: false,
    answersLeft: Infinity,
    isMemoryBehind: false,
  };
  // `sourceIds` keeps the source of each capture that was started, even after `active` has
  // forgotten the capture.
  const screen = { mayUseScreen: true, hasWindow: true, sourceIds: [] as unknown[] };
  // Assigned inside the callback below, but needed by `close`, so it is declared out here.
  let recorder: ReturnType<typeof registerCorpusRecorderIpc> = null;
  const window = await openTestWindow(
    server,
    (router) => {
      router.handle('asr-config:get', () => ({ windowMs }));
      router.handle('provider:get', () => ({ provider: null }));
      router.handle('screen-capture:get', () => ({ enabled: screen.mayUseScreen }));
      router.handle('get-sources', () => [{ id: 'window:7', name: 'Call', thumbnail: '' }]);
      // The page is expected to pass on only what follows the comma of this data URL. A `null`
      // means that the window can't be pictured any more.
      router.handle('capture-screenshot', (_event, id) =>
        screen.hasWindow ? `data:image/jpeg;base64,picture of ${id}` : null,
      );
      router.handle('screen-capture:active', (_event, capture) => {
        if (capture.active) {
          active.push(capture.userId);
          screen.sourceIds.push(capture.sourceId);
        } else active.pop();
      });
      // Notes which choice the back end holds at the moment the page hands over a token, so a test
      // can tell whether the choice was saved before that.
      router.handle('set-auth-token', () => {
        consents.push(server.backEnd.questionConsents.get('mira-solberg'));
        return true;
      });
      router.handle('meetings:list', () => ({ ok: true, meetings: summaries }));
      recorder = registerCorpusRecorderIpc(
        router,
        { root: join(folder, 'corpus'), mayUseScreen: () => true },
        {},
      );
      router.handle('keys:status', () => ({ services: ['google'], secure: true }));
      // Saving any key makes the model reachable again, whatever the reason was.
      router.handle('keys:set', () => {
        model.isAway = false;
        return { ok: true };
      });
      router.handle('keys:validate', () => ({ ok: false, error: 'Invalid API key' }));
      router.handle('live-surface:run', (_event, asked: UnknownRecord) => {
        cardRequests.push(asked);
        return { ok: true, topicDetected: false };
      });
      router.handle('live-asr:is-behind', () => ({ isBehind: model.isMemoryBehind }));
      router.handle('live-asr:window', (_event, asked: SentWindow) => {
        // The request itself succeeds and carries the reason beside an empty list. That is how the
        // page can tell an unreachable model from silence, which has no `modelFailure`.
        if (model.isAway) return { ok: true, utterances: [], modelFailure: model.reason };
        sent.push(asked);
        if (model.answersLeft === 0) return new Promise(() => undefined);
        model.answersLeft -= 1;
        if (model.isDeaf) return { ok: true, utterances: [] };
        // The number is that of arrival, not of the window's place in the meeting. Two windows
        // that overtake each other swap their numbers.
        const text = `Part ${sent.length}`;
        const line = { speaker: 'Priya', text, isZarn: false, tsMs: asked.windowStartMs };
        return { ok: true, utterances: [line], isMemoryBehind: model.isMemoryBehind };
      });
    },
    isRestarted ? folder : undefined,
  );
  const { evaluate, until, signIn } = window;
  return {
    ...window,
    sent,
    cardRequests,
    active,
    consents,
    model,
    screen,
    // The window goes first, so no more audio arrives while the recorder finishes its files.
    async close() {
      await window.close();
      await recorder?.stop();
    },
    /** Signs in and plays the sample. */
    async startMeeting() {
      // Submitting the form takes whatever is selected, so this waits until the sample is. A
      // visible clock then shows that the meeting is running.
      await signIn();
      await until(`document.querySelector('.start input[value=sample]')?.checked`);
      await evaluate(`document.querySelector('.start').requestSubmit()`);
      await until(`document.querySelector('.clock').checkVisibility()`);
    },
  };
}

test('a meeting reaches the program complete, each sample of both channels once and in order', async () => {
  // No two neighbouring samples are equal, and none is silent.
  const samples = Int16Array.from({ length: 2 * 32_000 }, (_, index) =>
    index % 2 === 0 ? 1 + ((index * 7919) % 30_011) : -1 - ((index * 6007) % 29_989),
  );
  // The 64,000 samples are 32,000 for each channel, or two seconds at 16 kHz. Even positions are
  // positive and odd ones negative, so swapped channels would show up in the comparison.
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(samples),
    preparedVendors: () => ['Google'],
  });
  const page = await openPage(server);
  try {
    const { sent, active, until } = page;
    // On a busy machine, frames take longer than the two seconds after which the page gives up. Here the
    // first one is encoded after the meeting, when others have come and gone.
    await page.evaluate(`(() => {
      const { setTimeout, setInterval } = window;
      window.setTimeout = (run, ms, ...args) => setTimeout(run, ms === 2000 ? 100_000 : ms, ...args);
      window.setInterval = (run, ms, ...args) => setInterval(run, ms === 5000 ? 500 : ms, ...args);
      const { flush } = VideoEncoder.prototype;
      VideoEncoder.prototype.flush = async function () {
        const isLive = () => !document.querySelector('.live .bar').innerText.includes('Ended after');
        while (isLive() || document.querySelector('.live .turns .waiting')) {
          await new Promise((resolve) => setTimeout(resolve, 200));
        }
        return flush.call(this);
      };
    })()`);
    await page.startMeeting();
    await vi.waitFor(() => expect(active).toEqual(['mira-solberg']));
    // The recording has to contain a picture before the page is blocked below.
    await vi.waitFor(async () =>
      expect((await readdir(join(folder, 'corpus'), { recursive: true })).join()).toContain('.jpg'),
    );
    // A page that is busy drawing gets its audio late.
    await page.evaluate(`(() => { for (const end = Date.now() + 1300; Date.now() < end;); })()`);
    // The end of the meeting isn't enough: the last windows may still be waiting for their text,
    // so `sent` is complete only after the next line too.
    await until(`document.querySelector('.live .bar').innerText.includes('Ended after')`);
    await until(`!document.querySelector('.live .turns .waiting')`);

    // Each window waits for its own frame, so one may overtake another.
    sent.sort((one, other) => one.windowStartMs - other.windowStartMs);
    // Behind the header, a full window holds 250 ms × 16 samples × 2 channels × 2 bytes = 16,000
    // bytes.
    const audio = sent.map((window) => Buffer.from(window.audioWavBase64, 'base64').subarray(44));
    // `Uint8Array.from` copies the bytes into a buffer of their own. A `Buffer` may be a slice of
    // a larger pool, and its `.buffer` would then contain foreign bytes and might start at an odd
    // offset.
    const heard = new Int16Array(Uint8Array.from(Buffer.concat(audio)).buffer);
    // Capturing starts before the sample plays, so silence comes first. No sample of the meeting
    // is zero, so the first other value marks its beginning.
    const start = heard.findIndex((sample) => sample !== 0);
    // The channels alternate, so an odd start would mean that they are swapped or that half a pair
    // was lost.
    expect(start % 2).toBe(0);
    // The browser's decoder may be off by one, which is far less than the difference between
    // neighbours.
    const wrong = samples.findIndex((sample, index) => {
      // A sample that is missing at the end becomes `NaN`. Comparisons with it are false, so the
      // condition below is written as a negation, which counts it as wrong; `> 1` would let it
      // pass.
      const difference = (heard[start + index] ?? Number.NaN) - sample;
      return !(Math.abs(difference) <= 1);
    });
    expect(wrong).toBe(-1);
    // What follows the meeting may only be the silence that fills up the rest.
    expect(heard.subarray(start + samples.length).every((sample) => sample === 0)).toBe(true);
    // Every window but the last is full, and none starts before the previous one has ended. On a busy
    // machine the browser's audio sometimes pauses, and then the next window starts later.
    expect(new Set(audio.slice(0, -1).map((part) => part.length))).toEqual(new Set([16_000]));
    const starts = sent.map(({ windowStartMs }) => windowStartMs);
    // `slice(1)` shifts the list by one, so `starts[index]` is the window before `start`. This
    // relies on the sorting above.
    const gaps = starts.slice(1).map((start, index) => start - starts[index]!);
    expect(Math.min(...gaps)).toBeGreaterThanOrEqual(250);
    expect(sent[0]).toMatchObject({ userId: 'mira-solberg' });

    // A development build's recording contains the same audio, with frames.
    const root = join(folder, 'corpus');
    const [recording = ''] = await readdir(root);
    // The replays of voices can find it.
    expect(meetingIdsIn([recording])).toEqual([recording]);
    // The encoder was held back until after the meeting, so the recording may still lack its first
    // frame. Loading is repeated until that frame is there.
    const recorded = await vi.waitFor(async () => {
      const loaded = await loadCorpus(recording, root);
      expect(loaded.frames[0]).toMatchObject({ seq: 0, tsMs: 0 });
      return loaded;
    });
    const audioFile = await readFile(recorded.paths.audioWav);
    // The file has to match the windows byte for byte, in the order of their start and not of
    // their arrival.
    expect(audioFile.subarray(44).equals(Buffer.concat(audio))).toBe(true);
    expect(recorded.meta).toMatchObject({ userId: 'mira-solberg', mic: { healthy: true } });
    // The browser itself judges the video: it has to decode the first picture. The event that
    // resolves the promise is dropped, because only plain values can be returned to the test.
    const video = await readFile(recorded.paths.videoWebm, 'base64');
    await page.evaluate(`new Promise((resolve, reject) => {
      const player = document.createElement('video');
      player.onloadeddata = resolve;
      player.onerror = () => reject(new Error(player.error.message));
      player.src = 'data:video/webm;base64,${video}';
    }).then(() => undefined)`);

    expect(active).toEqual([]);
    const text = (place: string) => `document.querySelector('.${place} .turns').innerText`;
    expect(await page.evaluate(text('live'))).toContain(`Part ${sent.length}`);

    // After a reload, the text can no longer come from the page's memory, only from what it has
    // stored.
    await page.load();
    await until(`document.querySelector('.window')`);
    await page.evaluate(`location.hash = 'meetings'`);
    await until(`document.querySelector('.meetings a[href$=transcript]')`);
    await page.evaluate(`document.querySelector('.meetings a[href$=transcript]').click()`);
    await until(`document.querySelector('.meetings .turns')`);
    expect(await page.evaluate(text('meetings'))).toContain(`Part ${sent.length}`);
  } finally {
    await page.close();
    await server.close();
  }
});

/** Code that returns how many samples are on the page's disk, waiting for their text. */
const SAMPLES_KEPT = `new Promise((done, fail) => {
  const request = indexedDB.open('kelvo.unwritten.mira-solberg');
  request.onerror = fail;
  request.onsuccess = () => {
    const pieces = request.result.transaction('pieces').objectStore('pieces').getAll();
    pieces.onsuccess = () => {
      request.result.close();
      done(pieces.result.reduce((sum, { length }) => sum + length, 0));
    };
  };
})`;

test('audio without text waits for the next start of the program, or for a model that can’t be reached', async () => {
  const server = await startWebServer({
    port: 0,
    // It must not end before the program does.
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  // A window of 60 seconds can't fill up before the program closes, so no request is made and the
  // audio stays on disk. `isRestarted` puts the browser's data into the test's folder, where the
  // second `openPage` finds it.
  const closed = await openPage(server, { windowMs: 60_000, isRestarted: true });
  try {
    await closed.startMeeting();
    // One second.
    await vi.waitFor(async () =>
      expect(await closed.evaluate(SAMPLES_KEPT)).toBeGreaterThan(32_000),
    );
  } finally {
    await closed.close();
  }
  expect(closed.sent).toEqual([]);

  // The model can't be reached at first, so the page has to keep the rest of the interrupted
  // meeting and say that it is waiting, instead of sending it off right away.
  const page = await openPage(server, { isAway: true, isRestarted: true });
  try {
    // The browser stores who is signed in a few seconds later, and may have ended before.
    await page.until(`document.querySelector('.person, .window')`);
    // Does nothing if the browser has remembered who was signed in.
    await page.evaluate(`document.querySelector('.person')?.click()`);
    await page.until(`document.querySelector('.notices')?.innerText.includes('interrupted')`);
    const banner = `document.querySelector('.live-problems > div')`;
    await page.until(`${banner}?.textContent.includes('One part hasn’t been written down yet')`);
    // Silence is an answer too, even from a model that says nothing else about a window.
    Object.assign(page.model, { isAway: false, isDeaf: true });
    await page.evaluate(`${banner}.querySelector('button').click()`);
    await page.until(`!${banner}`);
    // Tries made while the model was away aren't in `sent`, so the whole rest arrived as a single
    // window.
    expect(page.sent).toHaveLength(1);
    const audio = Buffer.from(page.sent[0]!.audioWavBase64, 'base64').subarray(44);
    // One second is 16,000 samples × 2 channels × 2 bytes = 64,000 bytes, so this is more than the
    // second that was on disk before closing.
    expect(audio.length / 64_000).toBeGreaterThan(1);
  } finally {
    await page.close();
    await server.close();
  }
});

test('untranscribed parts of the previous meeting are shown under its name, and wait for the end of the next one', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const page = await openPage(server, { windowMs: 60_000, isAway: true });
  const banner = `document.querySelector('.live-problems').innerText`;
  const click = (label: string) =>
    page.evaluate(
      `[...document.querySelectorAll('.live button')].find((each) => each.innerText === '${label}').click()`,
    );
  const level = `document.querySelector('.meter').style`;
  /** Until then nothing could wait for its text. */
  const hasHeard = () => page.until(`${level}.getPropertyValue('--level') > 0`);
  // With `isAgainOffered`, both the button and the reason have to be there, the reason once.
  // Without it, neither may be, but the waiting part is still named.
  const showsReason = async (isAgainOffered: boolean) => {
    await page.until(`${banner}.includes('Try again') === ${isAgainOffered}`);
    const text = String(await page.evaluate(banner));
    expect(text).toMatch(/Order service \(\d\d:\d\d\): One part hasn’t been written down/);
    // Two meetings are waiting for the same thing at the end.
    expect(text.match(/Google can’t be reached/g) ?? []).toHaveLength(isAgainOffered ? 1 : 0);
  };
  try {
    await page.startMeeting();
    await hasHeard();
    await click('Stop');
    await showsReason(true);
    // A double click on Stop hits what has taken its place.
    await page.evaluate(`[...document.querySelectorAll('.live button')]
      .find((each) => each.innerText === 'New meeting')
      .dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true, cancelable: true }))`);
    expect(await page.evaluate(`document.querySelector('.start').checkVisibility()`)).toBe(false);
    // It counts once, but a click on a button that is unavailable doesn't count.
    const heard = await page.evaluate(`(() => {
      const button = document.createElement('button');
      const heard = [];
      button.onclick = ({ detail }) => heard.push(button.ariaDisabled ? 'too early' : detail);
      document.body.append(button);
      const click = (detail) =>
        button.dispatchEvent(new MouseEvent('click', { detail, bubbles: true, cancelable: true }));
      [1, 2].forEach(click);
      button.ariaDisabled = 'true';
      click(1);
      button.ariaDisabled = null;
      [2, 3].forEach(click);
      button.remove();
      return heard;
    })()`);
    // The first click counts and the second one of the pair is dropped. The click on the
    // unavailable button reaches the handler without counting, so the next one is accepted
    // although its `detail` is already 2, and the one with 3 is dropped again.
    expect(heard).toEqual([1, 'too early', 2]);
    await click('New meeting');
    await page.until(`document.querySelector('.start').checkVisibility()`);
    expect(await page.evaluate(`document.querySelector('.live .bar').innerText`)).toBe('Live');
    // The meter keeps the level of the previous meeting. Without removing it, `hasHeard` could
    // return before the new meeting has any audio.
    await page.evaluate(`${level}.removeProperty('--level')`);
    await page.evaluate(`document.querySelector('.start').requestSubmit()`);
    await page.until(`document.querySelector('.clock').checkVisibility()`);
    await hasHeard();
    // The model is still away, but during a meeting the page doesn't offer to try again. It does
    // so after Stop.
    await showsReason(false);
    await click('Stop');
    await showsReason(true);
    // Both meetings now come from the disk, and the notice has to read as it did before the
    // reload.
    await page.load();
    await page.until(`document.querySelector('.live-problems')?.innerText.includes('Try again')`);
    await showsReason(true);
  } finally {
    await page.close();
    await server.close();
  }
});

test('what the engineer leaves out no longer waits for its text', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const page = await openPage(server, { windowMs: 60_000, isAway: true });
  const transcript = `document.querySelector('.live .turns').innerText`;
  try {
    await page.startMeeting();
    await page.until(`document.querySelector('.meter').style.getPropertyValue('--level') > 0`);
    await page.evaluate(`document.querySelector('.stop').click()`);
    await page.until(`${transcript}.includes('waiting for another try')`);
    // This button gives up the waiting part instead of trying again. Nothing else was written
    // down, so the transcript ends up empty.
    await page.evaluate(`document.querySelector('.live-problems .plain').click()`);
    await page.until(`${transcript} === ''`);
  } finally {
    await page.close();
    await server.close();
  }
});

test('after a key was fixed in the settings, the previous meeting gets its text', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const page = await openPage(server, { windowMs: 60_000, isAway: true });
  const problems = `document.querySelector('.live-problems').innerText`;
  try {
    // Has to be set before the meeting, because the notice takes its wording from the reason of
    // the failed request.
    page.model.reason = 'AUTH';
    await page.startMeeting();
    await page.until(`document.querySelector('.meter').style.getPropertyValue('--level') > 0`);
    await page.evaluate(`document.querySelector('.stop').click()`);
    await page.until(`${problems}.includes('Google rejected your key')`);
    await page.evaluate(`location.hash = 'settings'`);
    await page.until(`document.querySelector('.settings').checkVisibility()`);
    // No key is saved through the page here. The model simply works from now on, and coming back
    // from the settings has to lead to another try without a click.
    page.model.isAway = false;
    await page.evaluate(`location.hash = 'live'`);
    await page.until(`document.querySelector('.live .turns').innerText.includes('Part 1')`);
    // The text has arrived, so the notice about the key has to be gone as well.
    expect(await page.evaluate(problems)).toBe('');
  } finally {
    await page.close();
    await server.close();
  }
});

test('Meetings says which parts are missing until a new key is saved, and only then offers a summary', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  // Short windows let some of the meeting get its text before the model goes away, so the
  // transcript has a gap instead of missing altogether.
  const page = await openPage(server, { windowMs: 400 });
  const { evaluate, until, model } = page;
  const meeting = `document.querySelector('.meetings .read').innerText`;
  try {
    // Has no effect yet: the reason is only sent once `isAway` is set below.
    model.reason = 'CREDITS';
    await page.startMeeting();
    await until(`document.querySelector('.live .turns').innerText.includes('Part 1')`);
    model.isAway = true;
    await until(`document.querySelector('.live-problems').innerText.includes('no credit left')`);
    await evaluate(`document.querySelector('.stop').click()`);
    await evaluate(`location.hash = 'meetings'`);
    await until(`/been written down yet. Your Google account has no credit left/.test(${meeting})`);
    // A summary of an incomplete transcript isn't even mentioned.
    expect(await evaluate(meeting)).not.toContain('summary');

    await evaluate(`location.hash = 'settings/models'`);
    const change = `document.querySelector('.settings [aria-label="Change: Google Gemini"]')`;
    await until(`${change}?.checkVisibility()`);
    // Remembers how many windows have arrived so far. The model is away until the key is saved, so
    // any further one is a result of saving it.
    const { length } = page.sent;
    await evaluate(`{
      ${change}.click();
      const field = document.querySelector('.settings input[type=password]');
      field.value = 'a new key';
      field.form.requestSubmit();
    }`);
    // The settings are still open.
    await vi.waitFor(() => expect(page.sent.length).toBeGreaterThan(length));
    await evaluate(`location.hash = 'meetings'`);
    await until(`${meeting}.includes('no summary yet')`);
    expect(await evaluate(meeting)).not.toContain('written down');
  } finally {
    await page.close();
    await server.close();
  }
});

test('a page that is reloaded asks again for the text that it was waiting for', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const page = await openPage(server, { windowMs: 400 });
  // The first window gets its text. Later ones are recorded but stay unanswered, as if the page
  // were reloaded in the middle of its requests.
  page.model.answersLeft = 1;
  try {
    await page.startMeeting();
    await vi.waitFor(() => expect(page.sent.length).toBeGreaterThan(2));
    // Has to come before the reload, or the repeated requests would remain unanswered too.
    page.model.answersLeft = Infinity;
    // Skips the first window, which has its text. The next two are still waiting.
    const [, first, second] = page.sent;
    await page.load();
    await page.until(`document.querySelector('.window')`);
    const saysSo = `document.querySelector('.notices')?.innerText.includes('interrupted')`;
    await page.until(saysSo);
    const startsAgain = () =>
      page.sent
        .filter(({ isAskedAgain }) => isAskedAgain)
        .map(({ windowStartMs }) => windowStartMs);
    const waiting = [first!.windowStartMs, second!.windowStartMs];
    // More windows may have been sent before the reload, so the list may contain others besides
    // these two.
    await vi.waitFor(() => expect(startsAgain()).toEqual(expect.arrayContaining(waiting)));
    const starts = startsAgain();
    // A window that is asked for twice would appear in the transcript twice, so each start may
    // occur only once.
    expect(new Set(starts).size).toBe(starts.length);

    // Nobody may have seen the message yet.
    await page.load();
    await page.until(saysSo);
    // Only dismissing the message ends it: it was still there after the second reload, and has to
    // be gone after the third.
    await page.evaluate(`document.querySelector('.notices button').click()`);
    await page.load();
    await page.until(`document.querySelector('.window')`);
    await page.evaluate(`location.hash = 'meetings'`);
    await page.until(`document.querySelector('.meetings a[href$=transcript]')`);
    expect(await page.evaluate(saysSo)).toBeFalsy();
  } finally {
    await page.close();
    await server.close();
  }
});

test('what is said while the disk is full is stored once there is room', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const page = await openPage(server);
  // Reads the page's database directly, because the page shows text whether or not it has been
  // stored.
  const stored = () =>
    page.evaluate(`new Promise((done, fail) => {
      const request = indexedDB.open('kelvo.transcripts.mira-solberg');
      request.onerror = fail;
      request.onsuccess = () => {
        const meetings = request.result.transaction('meetings').objectStore('meetings').getAll();
        meetings.onsuccess = () => done(JSON.stringify(meetings.result));
      };
    })`);
  try {
    // Only transactions that write fail, so `stored` can still read. Waiting times shrink to a
    // fiftieth, so a pause of 5000 ms before another try takes 100 ms. `later` keeps the original
    // function, or the replacement would call itself.
    await page.evaluate(`{
      const { transaction } = IDBDatabase.prototype;
      const later = setTimeout;
      window.setTimeout = (task, ms) => later(task, ms / 50);
      window.isFull = true;
      IDBDatabase.prototype.transaction = function (stores, mode) {
        if (window.isFull && mode === 'readwrite') throw new Error('The disk is full');
        return transaction.call(this, stores, mode);
      };
    }`);
    page.model.isMemoryBehind = true;
    await page.startMeeting();
    await page.until(`document.querySelector('.live')?.innerText.includes('Ended after')`);
    // The sample has 16,000 samples for each channel, which is one second, or four windows of 250
    // ms.
    await page.until(`document.querySelector('.turns')?.innerText.includes('Part 4')`);
    // The text is visible although nothing has been stored yet.
    expect(await stored()).toBe('[]');
    const warning = `document.querySelector('.live-problems').innerText.includes('Is the disk full?')`;
    await page.until(warning);
    // The warning disappears once the program has caught up, while the page's own database still
    // refuses to write.
    page.model.isMemoryBehind = false;
    await page.until(`!${warning}`);
    // Nothing tells the page that there is room again. It has to find out by trying.
    await page.evaluate(`window.isFull = false`);
    await vi.waitFor(async () => expect(await stored()).toContain('Part 4'));
  } finally {
    await page.close();
    await server.close();
  }
});

test('a page that starts on a full disk finds earlier meetings, and writes down their rest, once there is room', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  const counts = { decisions: 0, actions: 0, topics: 0, openQuestions: 0 };
  // The handler returns this same array, so a summary that is added later appears in the next
  // list.
  const summaries: MeetingListRow[] = [];
  const page = await openPage(server, { windowMs: 400, summaries });
  page.model.answersLeft = 1;
  try {
    await page.startMeeting();
    await vi.waitFor(() => expect(page.sent.length).toBeGreaterThan(2));
    // The first window has its text and names the meeting. The second one is unanswered, and its
    // start is what the test looks for at the end.
    const [{ meetingId }, { windowStartMs }] = page.sent as [SentWindow, SentWindow];
    summaries.push({ meetingId, shortSummary: 'Keys', createdAt: '2026-12-30', ...counts });
    // Without a remembered account, the reloaded page stops at the choice of a person. That leaves
    // time to replace `open` before the databases of that person are needed.
    await page.evaluate(`localStorage.removeItem('kelvo.account')`);
    await page.load();
    await page.until(`document.querySelector('.person')`);
    await page.evaluate(`{
      const later = setTimeout;
      window.setTimeout = (task, ms) => later(task, ms / 50);
      const { open } = IDBFactory.prototype;
      window.isFull = true;
      // Fails later, as on a full disk, because there is a newer version.
      IDBFactory.prototype.open = function (name, version) {
        return open.call(this, name, window.isFull ? 1 : version);
      };
    }`);
    page.model.answersLeft = Infinity;
    // Everything from this position on was sent after the reload, so the checks below leave out
    // the earlier requests.
    const { length } = page.sent;
    await page.signIn();
    await page.until(`document.querySelector('.window')`);
    const asksForSpace = `document.querySelector('.meetings').innerText.includes('Is the disk full?')`;
    await page.evaluate(`location.hash = 'meetings/${meetingId}'`);
    await page.until(asksForSpace);

    // A new meeting isn't taken for an earlier one.
    await page.evaluate(`location.hash = 'live'`);
    await page.until(`document.querySelector('.start input[value=sample]')?.checked`);
    await page.evaluate(`document.querySelector('.start').requestSubmit()`);
    await page.until(`document.querySelector('.live .turns').innerText.includes('Part')`);
    await page.evaluate(`location.hash = 'meetings/${meetingId}'`);
    // The running meeting has text on the page, but the earlier one can't be read yet and still
    // has to say why.
    await page.until(asksForSpace);
    await page.evaluate(`window.isFull = false`);
    await page.until(`!${asksForSpace}`);
    await page.evaluate(`document.querySelector('.stop').click()`);
    // The unanswered window of the earlier meeting is asked for again, once the databases open and
    // the new meeting has ended.
    await vi.waitFor(() =>
      expect(page.sent.slice(length).map((sent) => sent.windowStartMs)).toContain(windowStartMs),
    );
    const starts = page.sent.slice(length).map((sent) => sent.windowStartMs);
    expect(new Set(starts).size).toBe(starts.length);
    await page.evaluate(`location.hash = 'meetings/${meetingId}/transcript'`);
    // This text was stored before the disk was full, so it has to be found again and not be
    // replaced by what came later.
    await page.until(`document.querySelector('.meetings .turns')?.innerText.includes('Part 1')`);
  } finally {
    await page.close();
    await server.close();
  }
});

test('while recording, every place shows it, a wrong key is reported immediately, and signing out asks first', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(60 * 32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  // No window fills up within this test, so the wrong key can only be noticed by checking it,
  // which `keys:validate` answers with an error.
  const page = await openPage(server, { windowMs: 60_000 });
  try {
    await page.startMeeting();
    await page.until(
      `document.querySelector('.live-problems').innerText.includes('Invalid API key')`,
    );
    // The live page shows the meeting itself, so the small clock is needed only in the other
    // places.
    expect(await page.evaluate(`document.querySelector('.running').checkVisibility()`)).toBe(false);
    for (const place of ['meetings', 'project', 'voices', 'settings']) {
      await page.evaluate(`location.hash = '${place}'`);
      await page.until(`document.querySelector('.${place}').checkVisibility()`);
      expect(await page.evaluate(`document.querySelector('.running').innerText`)).toMatch(
        /^0:\d\d$/,
      );
    }

    // The next person to sign in here must not get her words.
    const databases = (await page.evaluate(
      `indexedDB.databases().then((all) => all.map(({ name }) => name))`,
    )) as string[];
    // Makes sure that the audio really is in one of the listed databases, since the next check
    // would also pass for an empty list.
    expect(databases).toContain('kelvo.unwritten.mira-solberg');
    expect(databases.filter((name) => !name.endsWith('.mira-solberg'))).toEqual([]);

    // An empty answer closes the dialog and leaves the meeting running. Only 'yes' signs out.
    const signOut = async (answer: string) => {
      await page.evaluate(`document.querySelector('.account button').click()`);
      await page.evaluate(`document.querySelector('dialog button[value="${answer}"]').click()`);
    };
    await signOut('');
    await page.until(`!document.querySelector('dialog')`);
    expect(page.active).toEqual(['mira-solberg']);
    expect(page.sent).toEqual([]);
    await signOut('yes');
    // The page reloads, and requests to the old one fail.
    await vi.waitFor(async () =>
      expect(await page.evaluate(`!!document.querySelector('.person')`)).toBe(true),
    );
    expect(page.active).toEqual([]);
    // The window was far from full, so signing out had to send what there was of it before the
    // page reloaded.
    expect(page.sent).toHaveLength(1);
    await page.signIn();
    await page.until(`document.querySelector('.window')`);
    await page.evaluate(`location.hash = 'meetings'`);
    // The same person finds the meeting again, with the text that arrived while signing out.
    await page.until(`document.querySelector('.meetings').innerText.includes('with Priya')`);
  } finally {
    await page.close();
    await server.close();
  }
});

test('a meeting whose transcript only the program still has says so', async () => {
  const server = await startWebServer({ port: 0 });
  const counts = { decisions: 0, actions: 0, topics: 0, openQuestions: 0 };
  // The program knows a summary, but the new browser has never stored a transcript for this
  // meeting.
  const summary = {
    meetingId: 'm' as const,
    shortSummary: 'Keys',
    createdAt: '2026-12-30',
    ...counts,
  };
  const page = await openPage(server, { summaries: [summary] });
  try {
    await page.signIn();
    await page.until(`document.querySelector('.window')`);
    await page.evaluate(`location.hash = 'meetings'`);
    await page.until(
      `document.querySelector('.meetings')?.innerText.includes('lost the transcript')`,
    );
  } finally {
    await page.close();
    await server.close();
  }
});

test('whether others may read questions is the engineer’s own choice', async () => {
  const server = await startWebServer({ port: 0 });
  const { questionConsents } = server.backEnd;
  const page = await openPage(server);
  try {
    await page.signIn();
    await page.until(`document.querySelector('.start')`);
    await page.evaluate(`location.hash = 'settings/account'`);
    // Page code that finds the checkbox anew each time, as the first child of its label. It yields
    // `undefined` while the label is hidden or missing, so the conditions below keep waiting.
    const box = `[...document.querySelectorAll('label')]
      .find((label) => label.textContent.includes('questions I ask') && label.checkVisibility())
      ?.firstChild`;
    await page.until(`${box}?.checked === false`);
    for (const wanted of [true, false]) {
      await page.evaluate(`${box}.click()`);
      await vi.waitFor(() => expect(questionConsents.get('mira-solberg')).toBe(wanted));
      // The box is unavailable while the choice is being saved. By the time it can be used again,
      // the page must have handed over a token after the back end had the new value, which is what
      // `consents` shows.
      await page.until(`${box}?.disabled === false`);
      // Even if the next change follows immediately.
      expect(page.consents.at(-1)).toBe(wanted);
    }
  } finally {
    await page.close();
    await server.close();
  }
});

test('a lost microphone is replaced by the next one, and an ended share can be started again', async () => {
  const server = await startWebServer({ port: 0 });
  const page = await openPage(server);
  try {
    await page.signIn();
    await page.until(`document.querySelector('.start input[value=shared]')?.checked`);
    // `stop()` alone fires no `ended` event, since the page would be stopping the track itself.
    // `lose` dispatches it, as if the device or the share had gone away. `heard` collects the
    // streams in the order in which they were opened.
    await page.evaluate(`(() => {
      globalThis.heard = [];
      const hear = async () => {
        const stream = await (${OPEN_TONE})();
        heard.push(stream);
        return stream;
      };
      navigator.mediaDevices.getUserMedia = hear;
      navigator.mediaDevices.getDisplayMedia = hear;
      globalThis.lose = (stream) => {
        const [track] = stream.getTracks();
        track.stop();
        track.dispatchEvent(new Event('ended'));
      };
      document.querySelector('.start').requestSubmit();
    })()`);
    // The first meter belongs to the others and the second to the microphone, the reverse of the
    // order in `heard`.
    const levels = `[...document.querySelectorAll('.meter')].map((meter) =>
      Number(meter.style.getPropertyValue('--level')) > 0).join()`;
    await page.until(`${levels} === 'true,true'`);

    const [microphone, share] = ['heard[0]', 'heard[1]'];
    await page.evaluate(`lose(${microphone})`);
    // A third stream without any click means that the page has opened the next microphone by
    // itself.
    await page.until(`heard.length === 3 && ${levels} === 'true,true'`);
    // The share ends while another place is open, so its loss has to be reported there too, and
    // not only on the live page.
    await page.evaluate(`location.hash = 'meetings'`);
    await page.until(`document.querySelector('.meetings').checkVisibility()`);
    await page.evaluate(`lose(${share})`);
    await page.until(`${levels} === 'false,true'`);
    await page.until(
      `document.querySelector('.toasts')?.innerText.startsWith('Kelvo can’t hear the others')`,
    );
    // The button is on the live page, which is not the place that is open now, but a click from
    // code reaches it anyway.
    await page.evaluate(`document.querySelector('.live-problems button').click()`);
    await page.until(
      `${levels} === 'true,true' && !document.querySelector('.live-problems > div')`,
    );
  } finally {
    await page.close();
    await server.close();
  }
});

test('without a microphone, the others can be heard, and the engineer once they plug one in', async () => {
  const server = await startWebServer({ port: 0 });
  const page = await openPage(server);
  try {
    await page.signIn();
    await page.until(`document.querySelector('.start input[value=shared]')?.checked`);
    // Asking for a microphone fails with the error that browsers give when there is none. `plugIn`
    // first makes the request succeed and then announces the change, so a page that reacts at once
    // already finds the microphone.
    await page.evaluate(`{
      const { mediaDevices } = navigator;
      const hear = ${OPEN_TONE};
      mediaDevices.getDisplayMedia = hear;
      mediaDevices.getUserMedia = async () => { throw new DOMException('', 'NotFoundError'); };
      globalThis.plugIn = () => {
        mediaDevices.getUserMedia = hear;
        mediaDevices.dispatchEvent(new Event('devicechange'));
      };
      document.querySelector('.start').requestSubmit();
    }`);
    const levels = `[...document.querySelectorAll('.meter')].map((meter) =>
      Number(meter.style.getPropertyValue('--level')) > 0).join()`;
    // The share works and the microphone doesn't, so a meeting has to start with only one of the
    // two.
    await page.until(`${levels} === 'true,false'`);
    await page.until(
      `document.querySelector('.live-problems').innerText.includes('Kelvo can’t hear you.')`,
    );
    await page.evaluate('plugIn()');
    await page.until(`${levels} === 'true,true'`);
    await page.until(`!document.querySelector('.live-problems').innerText.includes('hear you')`);
  } finally {
    await page.close();
    await server.close();
  }
});

test('a window’s picture shows only what the engineer has chosen, and never holds back the sound', async () => {
  const server = await startWebServer({ port: 0 });
  const page = await openPage(server);
  const { evaluate, until, sent, screen } = page;
  const click = (label: string) =>
    evaluate(
      `[...document.querySelectorAll('.live button')].find((each) => each.innerText === '${label}').click()`,
    );
  const start = (windowId: string) =>
    evaluate(`{
      document.querySelector('.start select').value = '${windowId}';
      document.querySelector('.start').requestSubmit();
    }`);
  /** Windows that are on their way already may show what was chosen before. */
  const nextPicture = async () => {
    // With 5 windows sent, `next` is 7: the two at positions 5 and 6 are passed over, and the
    // eighth one is looked at.
    const next = sent.length + 2;
    await vi.waitFor(() => expect(sent.length).toBeGreaterThan(next));
    return sent[next]?.frameJpegBase64;
  };
  try {
    await page.signIn();
    await until(`document.querySelector('.start input[value=shared]')?.checked`);
    // The streams are silent. Here it matters only that windows keep coming, although the shared
    // video has nothing to show.
    await evaluate(`{
      const hear = () => new MediaStreamAudioDestinationNode(new AudioContext()).stream;
      const devices = navigator.mediaDevices;
      devices.getUserMedia = async () => hear();
      // Its video never delivers a picture.
      devices.getDisplayMedia = async () => new MediaStream([
        ...hear().getTracks(),
        new MediaStreamTrackGenerator({ kind: 'video' }),
      ]);
    }`);
    await until(`document.querySelector('.start select')?.checkVisibility()`);
    await start('window:7');
    expect(await nextPicture()).toBe('picture of window:7');
    // The permission can be withdrawn in the middle of a meeting. The chosen window stays the
    // same, so pictures return once it is granted again.
    screen.mayUseScreen = false;
    expect(await nextPicture()).toBeUndefined();
    screen.mayUseScreen = true;
    expect(await nextPicture()).toBe('picture of window:7');
    // The picture is now `null`, and the window of audio has to arrive without one.
    screen.hasWindow = false;
    expect(await nextPicture()).toBeUndefined();

    await click('Stop');
    await until(`document.querySelector('.live').innerText.includes('New meeting')`);
    // Without pictures, there is nothing to choose.
    screen.mayUseScreen = false;
    await click('New meeting');
    const isOffered = `document.querySelector('.start select').checkVisibility()`;
    await until(`document.querySelector('.start').checkVisibility() && !${isOffered}`);
    screen.mayUseScreen = true;
    // Leaving the live page and coming back has to be enough for the page to learn that pictures
    // are allowed again.
    await evaluate(`location.hash = 'today'`);
    await until(`document.querySelector('.today').checkVisibility()`);
    await evaluate(`location.hash = 'live'`);
    await until(isOffered);
    await start('');
    expect(await nextPicture()).toBeUndefined();
    // One entry for each meeting: the second one began without a chosen window, so it names no
    // source.
    expect(screen.sourceIds).toEqual(['window:7', undefined]);
  } finally {
    await page.close();
    await server.close();
  }
});

test('the single microphone of a room isn’t the engineer’s channel, even if its audio had to wait', async () => {
  const server = await startWebServer({ port: 0 });
  const page = await openPage(server, { isAway: true });
  try {
    await page.evaluate(`location.hash = 'today'`);
    await page.signIn();
    // The worklet's code has to be loaded while the server can still be reached, because the
    // meeting below starts without a connection.
    await page.until(
      `performance.getEntriesByType('resource').some(({ name }) => name.includes('recorderWorklet'))`,
    );
    // The connection is lost just before the meeting.
    server.availability = 'unreachable';
    await page.evaluate(`location.hash = 'live'`);
    await page.until(`document.querySelector('.start input[value=room]')`);
    // The `room` choice uses one microphone for everybody, so there is no shared sound to open.
    await page.evaluate(`(() => {
      navigator.mediaDevices.getUserMedia = ${OPEN_TONE};
      document.querySelector('.start input[value=room]').click();
      document.querySelector('.start').requestSubmit();
    })()`);
    await page.until(
      `document.querySelector('.live-problems').innerText.includes('been written down yet')`,
    );
    page.model.isAway = false;
    const heard = (isAgain: boolean) =>
      page.sent
        .filter(({ isAskedAgain }) => isAskedAgain === isAgain)
        .map(({ audioWavBase64 }) => Buffer.from(audioWavBase64, 'base64'));
    // Windows that are sent for the first time and those that had to wait take different paths, so
    // both are checked. A byte above zero shows that the audio isn't just silence.
    for (const isAgain of [false, true]) {
      await vi.waitFor(() =>
        expect(heard(isAgain).some((wav) => wav.subarray(44).some((byte) => byte > 0))).toBe(true),
      );
      // Bytes 22 and 23 of a WAV header hold the number of channels, so 1 means a single channel.
      expect(new Set(heard(isAgain).map((wav) => wav.readUInt16LE(22)))).toEqual(new Set([1]));
    }
    // Nothing is shared there, so there is nothing to see.
    expect(page.screen.sourceIds).toEqual([NO_SCREEN]);
    // Without a real calendar, the first card could only be about the sample meeting.
    await vi.waitFor(() => expect(page.cardRequests).not.toEqual([]));
    const hasInvitation = page.cardRequests.some((asked) => asked['captureStartBrief'] === true);
    // Node calls macOS `darwin`, and only there is a card asked for at the start of the capture.
    expect(hasInvitation).toBe(process.platform === 'darwin');
    // A recording has a channel for the far end anyway.
    const root = join(folder, 'corpus');
    const [recording = ''] = await readdir(root);
    const file = await readFile(join(root, recording, 'audio.wav'));
    // The same header field as above, here with 2 channels, although the model was sent only one.
    expect(file.readUInt16LE(22)).toBe(2);
  } finally {
    await page.close();
    await server.close();
  }
});

test('without anybody at the window, the sample meeting plays and its transcript is reported', async () => {
  const printed: string[] = [];
  // The promise sets this at once when it is created, so it is ready before the server can report
  // anything.
  let hasEnded = (): void => undefined;
  const ended = new Promise<void>((resolve) => (hasEnded = resolve));
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(16_000).fill(900)),
    onTranscript(text) {
      printed.push(text);
      if (text.includes('ended')) hasEnded();
    },
  });
  // Unlike in the other tests, nobody signs in or submits the form: a server with `onTranscript`
  // has to be enough for the meeting to begin.
  const page = await openPage(server);
  try {
    await ended;
    const [said, end] = printed;
    expect(said).toMatch(/^\d+:\d\d {2}Priya: Part \d/);
    // Several windows are on their way at the same time, and any of them may arrive first.
    const parts = page.sent.map((_, index) => `Part ${index + 1}`);
    // Half a second of sample gives only a few windows. Both lists are sorted the same way, so
    // this checks that each part is reported once, without expecting an order.
    expect(said?.match(/Part \d+/g)?.toSorted()).toEqual(parts.toSorted());
    expect(end).toBe('The meeting has ended.\n');
  } finally {
    await page.close();
    await server.close();
  }
});

test('neither page turns text into markup, loads images or sends requests to another server', async () => {
  const server = await startWebServer({ port: 0 });
  const window = await openPage(server);
  const { evaluate, until } = window;
  try {
    await until(`document.querySelector('.person')`);
    for (const page of ['dashboard', 'phone']) {
      const address = `${server.url}/${page}`;
      // Navigates only if the page isn't there already. `void` keeps the new address from becoming
      // the result.
      await evaluate(`location.href === '${address}' || void (location.href = '${address}')`);
      // Questions to a page that is being left get no answer.
      await vi.waitFor(async () => expect(await evaluate('location.href')).toBe(address));
      await until(`document.readyState === 'complete'`);
      // Each of the three attempts violates another directive: markup from a string, an image, and
      // a request to another port. The loop waits for three different names because the events
      // arrive later, so a page that allowed one of them would run into the timeout.
      const refused = await evaluate(`(async () => {
        const seen = new Set();
        addEventListener('securitypolicyviolation', (event) => seen.add(event.effectiveDirective));
        try { document.body.innerHTML = '<i onclick="alert()">'; } catch {}
        new Image().src = '/picture.png';
        await fetch('http://127.0.0.1:1').catch(() => undefined);
        while (seen.size < 3) await new Promise((resolve) => setTimeout(resolve, 5));
        return [...seen].sort();
      })()`);
      expect(refused).toEqual(['connect-src', 'img-src', 'require-trusted-types-for']);
    }
  } finally {
    await window.close();
    await server.close();
  }
});
