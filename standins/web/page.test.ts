import { expect, test } from 'vitest';

import { wavBase64 } from './page/capture/wav.ts';
import { openDrivenPage } from './pageDriver.ts';
import { startWebStandin } from './server.ts';

/** A program that has windows of a quarter second and takes notes of what the page sends. */
const PROGRAM = `
  const absent = () => Promise.reject(new Error("No handler registered for 'it'"));
  const group = (members) => new Proxy(members, { get: (_, name) => members[name] ?? absent });
  globalThis.sent = [];
  globalThis.active = [];
  globalThis.kelvoDesktop = new Proxy(
    {
      isDesktop: true,
      platform: 'linux',
      appVersion: '1.0.0',
      asrConfig: group({ get: async () => ({ windowMs: 250 }) }),
      screenCapture: group({
        setActive: async (active, userId) => { active ? globalThis.active.push(userId) : globalThis.active.pop(); },
      }),
      liveAsr: group({
        window: async (_, payload) => {
          sent.push(payload);
          const line = { speaker: 'Priya', text: 'Part ' + sent.length, isZarn: false, tsMs: payload.windowStartMs };
          return { ok: true, utterances: [line] };
        },
      }),
    },
    { get: (lent, name) => lent[name] ?? group(absent) },
  );
`;

interface SentWindow {
  audioWavBase64: string;
  windowStartMs: number;
  userId: string;
}

test('a meeting reaches the program whole, each sample of both channels once and in order', async () => {
  // No two neighbouring samples are alike, and none is silent.
  const samples = Int16Array.from({ length: 2 * 16_000 }, (_, index) =>
    index % 2 === 0 ? 1 + ((index * 7919) % 30_011) : -1 - ((index * 6007) % 29_989),
  );
  // The 32,000 samples are one second of two interleaved channels, so about four windows of 250
  // ms.
  const standin = await startWebStandin({
    port: 0,
    sampleMeeting: Buffer.from(wavBase64(samples), 'base64'),
    preparedVendors: () => ['Google'],
  });
  const page = await openDrivenPage(`${standin.url}/dashboard`, PROGRAM);
  try {
    // Looks every 20 ms inside the page. The condition is pasted in as source text, so it must be
    // a single expression; one that never holds leaves the promise pending.
    const until = (condition: string): Promise<unknown> =>
      page.evaluate(`new Promise((done) => {
        const look = () => (${condition}) ? done() : setTimeout(look, 20);
        look();
      })`);
    await until(`document.querySelector('.person')`);
    await page.evaluate(`document.querySelector('.person').click()`);
    await until(`document.querySelector('.live input[value=sample]')?.checked`);
    await page.evaluate(`document.querySelector('#live-toggle').click()`);
    await until(`document.querySelector('.recording')`);
    expect(await page.evaluate('active')).toEqual(['mira-solberg']);
    // Nothing here clicks to stop: the recording has to end by itself once the sample is over.
    await until(`!document.querySelector('.recording')`);

    const windows = await page.evaluate<SentWindow[]>('sent');
    // What follows the first 44 bytes of a window is taken as its samples.
    const sound = windows.map((window) =>
      Buffer.from(window.audioWavBase64, 'base64').subarray(44),
    );
    // The copy gives the bytes a buffer of their own. The `buffer` of a Node Buffer can be a
    // larger shared pool, with foreign bytes around these.
    const heard = new Int16Array(Uint8Array.from(Buffer.concat(sound)).buffer);
    // Silence may be recorded before the sample begins. It has to be a whole number of frames, or
    // the two channels would have changed places.
    const start = heard.findIndex((sample) => sample !== 0);
    expect(start % 2).toBe(0);
    // The browser's decoder may be off by one, which is far less than any two neighbours differ.
    const wrong = samples.findIndex((sample, index) => {
      // If the recording ends too early, the difference is NaN, which fails the comparison below
      // and so counts as wrong.
      const difference = (heard[start + index] ?? Number.NaN) - sample;
      return !(Math.abs(difference) <= 1);
    });
    expect(wrong).toBe(-1);
    expect(heard.subarray(start + samples.length).every((sample) => sample === 0)).toBe(true);
    // Every window but the last is full, and each begins where the one before it ended.
    expect(new Set(sound.slice(0, -1).map((part) => part.length))).toEqual(new Set([16_000]));
    const gaps = windows
      .slice(1)
      .map((window, index) => window.windowStartMs - windows[index]!.windowStartMs);
    expect(new Set(gaps.map(Math.round))).toEqual(new Set([250]));
    expect(windows[0]).toMatchObject({ userId: 'mira-solberg' });

    expect(await page.evaluate('active')).toEqual([]);
    const text = `document.querySelector('.live .transcript').innerText`;
    expect(await page.evaluate(text)).toContain(`Part ${windows.length}`);

    // Loading the page anew drops its variables, so the transcript has to come back from somewhere
    // that outlasts them.
    await page.session.send('Page.navigate', { url: `${standin.url}/dashboard` });
    await until(`document.querySelector('.live .transcript')`);
    expect(await page.evaluate(text)).toContain(`Part ${windows.length}`);
  } finally {
    await page.close();
    await standin.close();
  }
});

test('without anybody at the window the sample meeting plays, and its transcript is told', async () => {
  const told: string[] = [];
  let hasEnded = (): void => undefined;
  // The executor runs at once, so `hasEnded` is in place before the server can tell anything.
  const ended = new Promise<void>((resolve) => (hasEnded = resolve));
  const standin = await startWebStandin({
    port: 0,
    sampleMeeting: Buffer.from(wavBase64(new Int16Array(16_000).fill(900)), 'base64'),
    onTranscript(text) {
      told.push(text);
      if (text.includes('ended')) hasEnded();
    },
  });
  const page = await openDrivenPage(`${standin.url}/dashboard`, PROGRAM);
  try {
    await ended;
    const parts = await page.evaluate<SentWindow[]>('sent');
    // One text for each window, and one more that says the meeting has ended.
    expect(told).toHaveLength(parts.length + 1);
    expect(told[0]).toMatch(/ {2}Priya: Part 1$/);
  } finally {
    await page.close();
    await standin.close();
  }
});
