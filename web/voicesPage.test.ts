/*
 * Checks the voices page in a real browser window: what its answers do to a stored voice, and when
 * the voices of a running meeting appear. The first test forwards the page's requests to the real
 * voiceprint handlers over an in-memory database, which the test also reads and writes through a
 * store. The second replaces the handlers with fixed answers and delays the transcription until it
 * has seen the page waiting.
 */
import { expect, test, vi } from 'vitest';

import { registerVoiceprintIpc } from '../src/agent/speaker/channels.ts';
import { createVoiceprintStore } from '../src/agent/speaker/voiceprintStore.ts';
import { createTestRouter } from '../src/bridge/testRouter.ts';
import { openDatabase } from '../src/data/memory/database.ts';
import { SAMPLE_ACCOUNTS } from '../standins/backEnd/accounts.ts';
import { wavFile } from './page/capture/wav.ts';
import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

test('“No” forgets a voice that two meetings agree on; only “Never” refuses its name permanently', async () => {
  const db = openDatabase(':memory:');
  const store = createVoiceprintStore(db);
  const userId = SAMPLE_ACCOUNTS[0]!.id;
  // Both meetings propose this same vector, so they agree on the voice.
  const vec = new Float32Array(192).fill(1);
  const name = (meetingId: 'a' | 'b') =>
    store.proposeEnrolment({ userId, name: 'Dora Quill', meetingId, vec, seconds: 30 });
  // The order of the calls counts: the first meeting leaves the name pending, and the second one
  // corroborates it and makes it wait for confirmation.
  const nameTwice = () => [name('a'), name('b')];

  const program = createTestRouter();
  // These handlers get the same database as `store`, so a click on the page changes what the next
  // `nameTwice` returns.
  registerVoiceprintIpc(program, {
    dbFor: async () => db,
    voicesFor: () => undefined,
    hasModel: () => false,
  });
  const server = await startWebServer({ port: 0 });
  const { evaluate, until, signIn, close } = await openTestWindow(server, (router) => {
    for (const channel of ['voiceprint:list', 'voiceprint:resolve'] as const) {
      router.handle(channel, (_event, input) => program.request(channel, input));
    }
  });
  const click = async (label: string) => {
    // The whole label must match, so 'No' can't hit a button whose text merely begins with it. The
    // string is page code, used once to wait and once to click.
    const button = `[...document.querySelectorAll('button')].find((each) => each.innerText === ${JSON.stringify(label)})`;
    await until(button);
    await evaluate(`${button}.click()`);
  };
  const open = (place: string) => evaluate(`location.hash = '${place}'`);
  const isEmpty = `document.querySelector('[aria-label="Known voices"]').innerText.includes('Nobody yet.')`;
  try {
    expect(nameTwice()).toEqual(['pending_corroboration', 'awaiting_confirm']);
    await signIn();
    await until(`document.querySelector('.window')`);
    await open('voices');
    await until(`document.querySelector('.voices a[href$=".onnx"]')`);
    await click('No');
    await until(isEmpty);
    // The same two results as at the start show that nothing of the earlier meetings was left. The
    // calls also put the voice back for the second half of the test.
    expect(nameTwice()).toEqual(['pending_corroboration', 'awaiting_confirm']);

    // The voice was written straight to the store, with no message to the page, so the page is
    // left and opened again.
    await open('today');
    await open('voices');
    await click('Never learn this voice');
    await click('Never learn it');
    await until(isEmpty);
    expect(nameTwice()).toEqual(['declined', 'declined']);
  } finally {
    // The database closes last, because the window's requests may use it until the window is gone.
    await close();
    await server.close();
    db.close();
  }
});

test('a meeting’s voices appear once its last words have been transcribed', async () => {
  const server = await startWebServer({
    port: 0,
    sampleMeeting: wavFile(new Int16Array(32_000).fill(900)),
    preparedVendors: () => ['Google'],
  });
  let writeDown: (() => void) | undefined;
  const page = await openTestWindow(server, (router) => {
    router.handle('voiceprint:list', () => ({ ok: true, people: [], pending: [] }));
    // This answer holds a voice from the beginning, so it is up to the page to keep it back until
    // the words are there.
    router.handle('voiceprint:voices', () => ({
      ok: true,
      knownNames: [],
      candidates: {
        attendees: [],
        heard: [],
        known: [{ value: 'Dora', label: 'Dora Quill', continues: true }],
      },
      voices: [{ id: 0, seconds: 9, turns: 2, sample: null, enrollable: true, excerpts: 0 }],
    }));
    // The request stays open until the test calls `writeDown`. The utterance is fixed and does not
    // depend on the sound; it takes its time from the start of the requested window.
    router.handle(
      'live-asr:window',
      (_event, { windowStartMs: tsMs }) =>
        new Promise((answer) => {
          const utterances = [{ speaker: 'Priya', text: 'Hello.', isZarn: false, tsMs }];
          writeDown = () => answer({ ok: true, utterances });
        }),
    );
  });
  const { evaluate, until } = page;
  try {
    await page.signIn();
    await until(`document.querySelector('.start input[value=sample]')?.checked`);
    // Unlike `submit()`, this fires the submit event, so the page's own handler can run.
    await evaluate(`document.querySelector('.start').requestSubmit()`);
    await evaluate(`location.hash = 'voices'`);
    // Once `writeDown` is set, a transcription is known to be under way, and the placeholder
    // checked next really belongs to that state.
    await vi.waitFor(() => expect(writeDown).toBeDefined());
    await until(`document.querySelector('.voices .stage').innerText.includes('After your first')`);
    writeDown?.();
    await until(`document.querySelector('.voices .stage').innerText.includes('9 s in 2 turns')`);
    expect(await evaluate(`document.querySelector('.voices .log').innerText`)).toContain('Hello.');
    // The name that will be stored comes first.
    expect(await evaluate(`document.querySelector('option[value="Dora"]').textContent`)).toBe(
      'Dora (Dora Quill)',
    );
  } finally {
    await page.close();
    await server.close();
  }
});
