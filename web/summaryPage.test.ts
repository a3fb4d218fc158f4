import { expect, test, vi } from 'vitest';

import type { EnrichmentDiag } from '../src/agent/enrichment/runEnrichment.ts';
import type { UnknownRecord } from '../src/shared/input.ts';
import { startWebServer } from './server.ts';
import { OPEN_TONE, openTestWindow } from './testWindow.ts';

test('a finished meeting is summarised once, under its calendar title, and a failure can be fixed', async () => {
  const server = await startWebServer({ port: 0 });
  const asked: UnknownRecord[] = [];
  const added: UnknownRecord[] = [];
  let answer = (_diag: Partial<EnrichmentDiag>): void => undefined;
  let looks = 0;
  let meetings: object[] = [];
  let analysis: object | null = null;
  const scheduledAt = new Date(Date.now() - 120_000).toISOString();
  const window = await openTestWindow(server, (router) => {
    router.handle('asr-config:get', () => ({ windowMs: 500 }));
    router.handle('provider:get', () => ({ provider: 'openai' }));
    router.handle('meetings:list', () => {
      looks += 1;
      return { ok: true, meetings };
    });
    router.handle('meetings:getAnalysis', () => ({ ok: true, analysis }));
    router.handle('live-asr:window', (_event, { windowStartMs: tsMs }) => ({
      ok: true,
      utterances: [{ speaker: 'Priya', text: 'Hello.', isZarn: false, tsMs }],
    }));
    router.handle('briefing:run', ({ sender }, { requestId }) => {
      const event = { id: `17::${scheduledAt}`, title: 'Stand-up', scheduledAt, joinUrl: null };
      sender.send('briefing:event', { requestId, event: { type: 'events', events: [event] } });
      return { ok: true };
    });
    router.handle('transcript:append', (_event, request) => {
      added.push(request);
      return { ok: true };
    });
    router.handle('memory:enrichMeeting', (_event, request) => {
      asked.push(request);
      return new Promise((resolve) => {
        answer = (diag) =>
          resolve(
            diag.errorClass === 'NO_KEY'
              ? { ok: false, error: 'no openai key', errorClass: 'NO_KEY', provider: 'openai' }
              : { ok: true, entriesAdded: 0, diag },
          );
      });
    });
  });
  const { evaluate, until } = window;
  const says = (place: string, words: string) =>
    until(`document.querySelector('.${place}').innerText.includes(${JSON.stringify(words)})`);
  try {
    await window.signIn();
    await until(`document.querySelector('.start input[value=room]')`);
    await evaluate(`(() => {
      const wait = setTimeout;
      globalThis.nextTryMs = 0;
      globalThis.setTimeout = (task, ms) => wait(task, ms === 120_000 ? nextTryMs : ms);
      navigator.mediaDevices.getUserMedia = ${OPEN_TONE};
      document.querySelector('.start input[value=room]').click();
      document.querySelector('.start').requestSubmit();
    })()`);
    await until(`document.querySelector('.live h1').innerText === 'Stand-up'`);
    await says('live', 'Hello.');
    await evaluate(`document.querySelector('.live .stop').click()`);
    await says('live', 'Writing the summary');
    expect(asked).toHaveLength(1);
    expect(asked[0]).toMatchObject({
      localUserName: 'Mira Solberg',
      title: 'Stand-up',
      seriesMasterId: '17',
      startedAt: scheduledAt,
    });

    const read = `[...document.querySelectorAll('.live .bar a')].find((each) => each.checkVisibility())`;
    expect(await evaluate(`${read}?.innerText`)).toBe('Read the summary');

    // Other places show that it is being written, even after a reload.
    await evaluate(`location.hash = 'meetings'`);
    await says('meetings', 'Writing the summary');
    // The computer slept in the meantime.
    answer({ stage: 'analysis', errorCode: 'TIMEOUT', errorClass: 'TIMEOUT' });
    await vi.waitFor(() => expect(asked).toHaveLength(2));
    answer({ stage: 'write', errorCode: 'WRITE', error: 'database or disk is full' });
    await says('meetings', 'no summary yet. It can’t be saved: database or disk is full');
    expect(await evaluate(`document.querySelector('.live .bar .main').hidden`)).toBe(true);
    await evaluate(`document.querySelector('.meetings .remedies button').click()`);
    await vi.waitFor(() => expect(asked).toHaveLength(3));
    // The program's memory was damaged, but this page still has the words.
    answer({ stage: 'empty_transcript' });
    await vi.waitFor(() => expect(asked).toHaveLength(4));
    const { meetingId } = asked[0]!;
    const hello = expect.objectContaining({ speaker: 'Priya', text: 'Hello.', isFinal: true });
    expect(added).toMatchObject([{ meetingId, segments: expect.arrayContaining([hello]) }]);
    answer({ stage: 'analysis', errorCode: 'RATE_LIMIT' });
    await says('meetings', 'OpenAI is rate-limiting requests. Try again shortly.');
    await evaluate(`document.querySelector('.meetings .remedies button').click()`);
    await vi.waitFor(() => expect(asked).toHaveLength(5));
    const comeBack = async () => {
      await evaluate(`location.hash = 'settings'`);
      await until(`document.querySelector('.settings').checkVisibility()`);
      await evaluate(`location.hash = 'meetings'`);
    };
    // Only the engineer decides whether to pay for a summary that is already there.
    analysis = {};
    answer({ stage: 'enrichment', errorClass: 'CREDITS' });
    for (let time = 0; time < 3; time++) {
      await says('meetings', 'Write the summary');
      await comeBack();
    }
    expect(asked).toHaveLength(5);
    analysis = null;
    // The page may be about to be drawn again.
    await until(`(() => {
      const button = document.querySelector('.meetings .read-on .main');
      button?.click();
      return button !== null;
    })()`);
    await vi.waitFor(() => expect(asked).toHaveLength(6));
    // Each time, the engineer fixes it in the settings.
    for (const [errorClass, reason] of [
      ['AUTH', 'OpenAI rejected your key.'],
      ['NO_KEY', 'Kelvo has no key for OpenAI yet.'],
    ] as const) {
      const before = asked.length;
      answer({ stage: 'analysis', errorClass });
      await says('meetings', reason);
      await comeBack();
      await vi.waitFor(() => expect(asked).toHaveLength(before + 1));
    }
    // The window is closed before the next attempt.
    await evaluate(`globalThis.nextTryMs = 120_000`);
    answer({ stage: 'analysis', errorCode: 'TIMEOUT', errorClass: 'TIMEOUT' });
    await says('meetings', 'This meeting has no summary yet.');
    await window.load();
    await vi.waitFor(() => expect(asked).toHaveLength(9));
    await window.load();
    await until(`document.querySelector('.window')`);
    // It checks every three seconds, and in this test whenever the test says so.
    await evaluate(`(() => {
      const wait = setTimeout;
      globalThis.looks = [];
      globalThis.setTimeout = (task, ms) => ms === 3000 ? looks.push(task) : wait(task, ms);
      location.hash = 'meetings';
    })()`);
    await says('meetings', 'Writing the summary');
    expect(asked).toHaveLength(9);
    expect(asked[8]).toEqual(asked[0]);
    const lookAgain = async () => {
      await until(`looks.length > 0`);
      const before = looks;
      const count = await evaluate(`looks.splice(0).map((look) => look()).length`);
      await vi.waitFor(() => expect(looks).toBeGreaterThan(before));
      return count;
    };
    // However often it is drawn, it checks only once each time.
    for (let time = 0; time < 5; time++) expect(await lookAgain()).toBe(1);
    const shortSummary = 'Retries stay.';
    const row = { meetingId, createdAt: new Date().toISOString(), shortSummary };
    meetings = [{ ...row, decisions: 0, actions: 0 }];
    await lookAgain();
    await says('meetings', shortSummary);

    // The run failed while somebody else was signed in, and an hour later there is still no summary.
    meetings = [];
    await evaluate(`localStorage.setItem(
      Object.keys(localStorage).find((key) => key.endsWith('${String(meetingId)}')),
      Date.now() - 3_600_000,
    )`);
    await window.load();
    await vi.waitFor(() => expect(asked).toHaveLength(10));
  } finally {
    answer({ stage: 'ok' });
    await window.close();
    await server.close();
  }
});
