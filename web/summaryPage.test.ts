/*
 * Follows one meeting from its first words to its summary, through the ways in which writing that
 * summary can fail. The handler for memory:enrichMeeting leaves its request open until the test
 * calls answer, so the test decides when and how an attempt ends. After each ending, the length of
 * asked shows whether the page tried again by itself, waited for a button or left it alone. The
 * numbers build on one another, so a step can't be moved or removed without changing those after
 * it. The other variables stand for what the program has stored and may change while a request is
 * open.
 */
import { expect, test, vi } from 'vitest';

import type { EnrichmentDiag } from '../src/agent/enrichment/runEnrichment.ts';
import type { UnknownRecord } from '../src/shared/input.ts';
import { startWebServer } from './server.ts';
import { OPEN_TONE, openTestWindow } from './testWindow.ts';

test('a finished meeting is summarised once, under its calendar title, and a failure can be fixed', async () => {
  const server = await startWebServer({ port: 0 });
  const asked: UnknownRecord[] = [];
  const added: UnknownRecord[] = [];
  // Replaced by each new request, so it always ends the latest one. Until there is one it does
  // nothing, which lets the cleanup at the end call it in any case.
  let answer = (_diag: Partial<EnrichmentDiag>): void => undefined;
  let meetings: object[] = [];
  let analysis: object | null = null;
  let isUnlearnt = false;
  // The meeting was due two minutes ago, so its scheduled time can be told from the moment of
  // pressing Start.
  const scheduledAt = new Date(Date.now() - 120_000).toISOString();
  const window = await openTestWindow(server, (router) => {
    // Short windows bring the first words after half a second of sound.
    router.handle('asr-config:get', () => ({ windowMs: 500 }));
    router.handle('provider:get', () => ({ provider: 'openai' }));
    router.handle('meetings:list', () => ({ ok: true, meetings }));
    router.handle('meetings:getAnalysis', () => ({ ok: true, analysis, isUnlearnt }));
    router.handle('live-asr:window', (_event, { windowStartMs: tsMs }) => ({
      ok: true,
      utterances: [{ speaker: 'Priya', text: 'Hello.', isZarn: false, tsMs }],
    }));
    router.handle('briefing:run', ({ sender }, { requestId }) => {
      // The id joins the series and the date. From “17::” and the time, the page is expected to
      // send “17” as seriesMasterId.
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
        // A missing key makes the whole reply fail. Other failures come inside a reply that says
        // ok, so the page has to look into diag to notice them.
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
    // Only a delay of exactly 120,000 ms is replaced, by nextTryMs. At 0 the next attempt follows
    // at once, and at 120,000 it doesn't happen during the test. Other timers keep their delay.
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
    // “Writing the summary” is on the screen, so the request has been made, and made once.
    expect(asked).toHaveLength(1);
    expect(asked[0]).toMatchObject({
      localUserName: 'Mira Solberg',
      title: 'Stand-up',
      seriesMasterId: '17',
      startedAt: scheduledAt,
    });

    // The bar can contain hidden links as well, so the first visible one is what the engineer can
    // press.
    const read = `[...document.querySelectorAll('.live .bar a')].find((each) => each.checkVisibility())`;
    expect(await evaluate(`${read}?.innerText`)).toBe('Read the summary');

    // Other places show that it is being written, even after a reload.
    await evaluate(`location.hash = 'meetings'`);
    await says('meetings', 'Writing the summary');
    // The computer slept in the meantime.
    answer({ stage: 'analysis', errorCode: 'TIMEOUT', errorClass: 'TIMEOUT' });
    // Nobody pressed anything: after a timeout the page tries again by itself, here without the
    // usual delay.
    await vi.waitFor(() => expect(asked).toHaveLength(2));
    // Trying again wouldn't empty a disk, so this failure is shown with its cause, and the third
    // request comes from the button.
    answer({ stage: 'write', errorCode: 'WRITE', error: 'database or disk is full' });
    await says('meetings', 'no summary yet. It can’t be saved: database or disk is full');
    expect(await evaluate(`document.querySelector('.live .bar .main').hidden`)).toBe(true);
    await evaluate(`document.querySelector('.meetings .remedies button').click()`);
    await vi.waitFor(() => expect(asked).toHaveLength(3));
    // The program's memory was damaged, but this page still has the words.
    answer({ stage: 'empty_transcript' });
    // The page first hands over its own transcript and then asks again, both without a click.
    await vi.waitFor(() => expect(asked).toHaveLength(4));
    const { meetingId } = asked[0]!;
    const hello = expect.objectContaining({ speaker: 'Priya', text: 'Hello.', isFinal: true });
    // Exactly one batch was handed over, under the id of the first request.
    expect(added).toMatchObject([{ meetingId, segments: expect.arrayContaining([hello]) }]);
    // This answer has an errorCode but no errorClass, and still gets its own explanation.
    answer({ stage: 'analysis', errorCode: 'RATE_LIMIT' });
    await says('meetings', 'OpenAI is rate-limiting requests. Try again shortly.');
    await evaluate(`document.querySelector('.meetings .remedies button').click()`);
    await vi.waitFor(() => expect(asked).toHaveLength(5));
    const comeBack = async () => {
      await evaluate(`location.hash = 'settings'`);
      await until(`document.querySelector('.settings').checkVisibility()`);
      await evaluate(`location.hash = 'meetings'`);
    };
    // The summary is there, and only what the project memory learns from it would cost anything.
    analysis = {};
    answer({ stage: 'enrichment', errorClass: 'CREDITS' });
    await says('meetings', 'Write the summary');
    // Coming back from the settings is taken as a sign that the credits may have been topped up,
    // so one new attempt is made.
    await comeBack();
    await vi.waitFor(() => expect(asked).toHaveLength(6));
    answer({ stage: 'enrichment', errorCode: 'ERROR' });
    // Only the engineer decides whether to pay again after any other failure.
    for (let time = 0; time < 3; time++) {
      await says('meetings', 'Write the summary');
      await comeBack();
    }
    // Three returns have caused no request after the general error.
    expect(asked).toHaveLength(6);
    analysis = null;
    // The page may be about to be drawn again.
    await until(`(() => {
      const button = document.querySelector('.meetings .read-on .main');
      button?.click();
      return button !== null;
    })()`);
    await vi.waitFor(() => expect(asked).toHaveLength(7));
    // There is no network, and then there is.
    await evaluate(`globalThis.nextTryMs = 120_000`);
    // The delay is at its full length now, so the request that follows can only come from the
    // online event, not from the timer.
    answer({ stage: 'analysis', errorClass: 'NETWORK' });
    await says('meetings', 'OpenAI can’t be reached.');
    expect(asked).toHaveLength(7);
    await evaluate(`dispatchEvent(new Event('online'))`);
    await vi.waitFor(() => expect(asked).toHaveLength(8));
    await evaluate(`globalThis.nextTryMs = 0`);
    // Each time, the engineer fixes it in the settings.
    for (const [errorClass, reason] of [
      ['AUTH', 'OpenAI rejected your key.'],
      ['NO_KEY', 'Kelvo has no key for OpenAI yet.'],
    ] as const) {
      // The loop runs twice, so the number is taken anew: from 8 to 9 for the rejected key, then
      // to 10 for the missing one.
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
    // The closed page took its timer with it. The new one makes up for the attempt as soon as it
    // is loaded. Loading also removes the replaced setTimeout, so delays are real from here on.
    await vi.waitFor(() => expect(asked).toHaveLength(11));
    // The program gives both pages the same answer.
    await window.load();
    await vi.waitFor(() => expect(asked).toHaveLength(12));
    // The twelfth request equals the first in every field, although several pages and failures lie
    // between them.
    expect(asked[11]).toEqual(asked[0]);
    await evaluate(`location.hash = 'meetings'`);
    await says('meetings', 'Writing the summary');

    // The summary can be read while the project memory learns from it.
    const shortSummary = 'Retries stay.';
    const lists = { decisions: [], actions: [], topics: [], openQuestions: [], nextSteps: [] };
    const summary = { summary: 'Retries stay as they are.', ...lists };
    // The list and the analysis get the same time. The second call, further down, stores a later
    // one.
    const write = () => {
      const createdAt = new Date().toISOString();
      meetings = [{ meetingId, createdAt, shortSummary, decisions: 0, actions: 0 }];
      analysis = { meetingId, createdAt, analysis: summary };
    };
    write();
    isUnlearnt = true;
    // The twelfth request is still open, so the page must have found the summary by itself rather
    // than in an answer.
    await until(`!document.body.innerText.includes('Writing the summary')`);
    await says('meetings', summary.summary);
    // Whoever reads the transcript isn't disturbed when that is over.
    const transcript = `document.querySelector('.meetings .log')`;
    await evaluate(`document.querySelector('.meetings .read header .button').click()`);
    await until(
      `${transcript}.ariaLabel === 'Transcript' && ${transcript}.innerText.includes('Hello.')`,
    );
    // At this height the transcript has to scroll. Drawing it again would lose the position of 10,
    // which is how a disturbance would be noticed.
    await evaluate(`${transcript}.style.maxHeight = '20px'`);
    await evaluate(`${transcript}.scrollTop = 10`);
    answer({ stage: 'enrichment', errorCode: 'TIMEOUT', errorClass: 'TIMEOUT' });
    await until(`document.querySelector('.meetings .read-on .problem')`);
    expect(await evaluate(`${transcript}.scrollTop`)).toBe(10);

    // The program ended before it had learnt.
    await window.load();
    await until(`document.querySelector('.window')`);
    // The summary exists, but isUnlearnt still says that the memory hasn't learnt from it, so the
    // new page asks for that. It does so quietly, without announcing a summary that is already
    // there.
    await vi.waitFor(() => expect(asked).toHaveLength(13));
    await comeBack();
    await says('meetings', shortSummary);
    expect(await evaluate(`document.body.innerText`)).not.toContain('Writing the summary');

    // It is finished while no page is open.
    write();
    // Now nothing is left to do. The number of requests must stay at 13 after the next load.
    isUnlearnt = false;
    await window.load();
    await until(`document.querySelector('.window')`);
    await comeBack();
    await says('meetings', shortSummary);
    await says('meetings', summary.summary);
    expect(asked).toHaveLength(13);

    // An earlier version of the page requested it an hour ago, and there is still none. Since then, there
    // have been so many meetings that this one isn't in memory any more.
    meetings = [];
    analysis = null;
    // The page's own storage keeps a mark under this name for a summary that was requested. It
    // ends in the id of the meeting.
    const mark = `kelvo.summary.mira-solberg.${String(meetingId)}`;
    await evaluate(`new Promise((resolve) => {
      const opening = indexedDB.open('kelvo.transcripts.mira-solberg');
      opening.onsuccess = () => {
        const stores = opening.result.transaction(['meetings', 'earlier'], 'readwrite');
        const reading = stores.objectStore('meetings').get('${String(meetingId)}');
        reading.onsuccess = () => {
          const { parts, ...outline } = reading.result;
          const earlier = { ...outline, firstWords: '', others: [] };
          stores.objectStore('earlier').put(earlier, outline.id);
        };
        stores.oncomplete = () => resolve(opening.result.close());
      };
    })`);
    // 3,600,000 ms are one hour, so the mark is old but still present. It must lead to a new
    // request.
    await evaluate(`localStorage.setItem('${mark}', Date.now() - 3_600_000)`);
    await window.load();
    await vi.waitFor(() => expect(asked).toHaveLength(14));
    // getItem returns null for a name that doesn't exist: the mark was taken away, not just
    // renewed.
    expect(await evaluate(`localStorage.getItem('${mark}')`)).toBe(null);
  } finally {
    // The last request is still open. It is answered before the window and the server are closed,
    // and answering a finished one again has no effect.
    answer({ stage: 'ok' });
    await window.close();
    await server.close();
  }
});
