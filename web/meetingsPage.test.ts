/*
 * Follows a search on the meetings page from the field to the marked words, into the transcript
 * and back. The two meetings have different sources: the words of `said` are put into the page's
 * own database, and the summary of `written` comes from the program's handlers. That database has
 * to be filled before signing in. `rows` and `marked` hold page code rather than results, so each
 * `until` looks at the page afresh.
 */
import { expect, test } from 'vitest';

import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

test('a search leads to the line that was said or written, and Escape returns to the results', async () => {
  const server = await startWebServer({ port: 0 });
  const createdAt = new Date().toISOString();
  const nothing = { decisions: [], actions: [], topics: [], openQuestions: [], nextSteps: [] };
  const analysis = {
    ...nothing,
    summary: 'About boxes.',
    shortSummary: '',
    decisions: [{ decision: 'Each order gets an idempotency key' }],
    nextSteps: [{ text: 'Print the labels' }],
  };
  // The handler reads this variable on each request, so changing it later changes what the page is
  // told.
  let unsynced = 1;
  const window = await openTestWindow(server, (router) => {
    router.handle('memory:status', () => ({ ok: true, total: 1, unsynced, repairedAt: null }));
    const row = { shortSummary: '', decisions: 1, actions: 0, topics: 0, openQuestions: 0 };
    const meetings = ['said', 'written'].map((meetingId) => ({ ...row, meetingId, createdAt }));
    router.handle('meetings:list', () => ({ ok: true, meetings }));
    const card = { id: 'card', type: 'context', title: 'Labels', sections: [] };
    router.handle('cards:list', () => ({ ok: true, cards: [{ card }] }));
    router.handle('meetings:getAnalysis', (_event, { meetingId }) => ({
      ok: true,
      analysis: {
        meetingId,
        createdAt,
        analysis: meetingId === 'written' ? analysis : { ...nothing, summary: 'Other things.' },
      },
    }));
  });
  const { evaluate, until } = window;
  // Setting `value` from code fires no event, so the page would not notice the words without this
  // one.
  const find = (words: string) =>
    evaluate(`(() => {
      const field = document.querySelector('.meetings .find');
      field.value = ${JSON.stringify(words)};
      field.dispatchEvent(new Event('input'));
    })()`);
  const rows = `[...document.querySelectorAll('.meetings .entries li')]`;
  // Joins the marked words in page order, so 'idempotency,key' stands for two separate marks.
  const marked = (place: string) =>
    `[...document.querySelectorAll('.meetings ${place} mark')].map((mark) => mark.innerText).join()`;
  try {
    // The connection is closed before the promise resolves, because an open one could block the
    // page if it has to upgrade the database.
    await evaluate(`new Promise((done, fail) => {
      const request = indexedDB.open('kelvo.transcripts.mira-solberg', 3);
      request.onupgradeneeded = () => {
        const startedAt = Date.now() - 3600_000;
        const lines = Array.from({ length: 80 }, (_, index) => ({
          speaker: index % 2 ? 'Priya' : 'Henrik',
          mine: false,
          atMs: startedAt + index * 6000,
          text: index === 60 ? 'The warehouse packed eleven boxes.' : 'We go on with the boxes.',
        }));
        const meeting = { id: 'said', startedAt, endedAt: startedAt, parts: [{ startMs: startedAt, lines }] };
        const store = (name) => request.result.createObjectStore(name);
        store('meetings').put(meeting, meeting.id);
        store('earlier');
        // From an earlier version of the page.
        store('words').put('we go on with the boxes', meeting.id);
      };
      request.onsuccess = () => done(request.result.close());
      request.onerror = fail;
    })`);
    await window.signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'meetings'`);
    await until(`${rows}.length === 2`);
    const says = (text: string) =>
      `document.querySelector('.meetings .bar').innerText.includes('${text}')`;
    await until(says('Not everything is copied'));
    unsynced = 0;

    // The summary says "key", so the plural has to find the singular.
    await find('idempotency keys');
    await until(`${rows}.length === 1 && ${marked('.entries')} === 'idempotency,key'`);
    await until(`${marked('.stage')} === 'idempotency,key'`);

    await find('labels');
    await until(`${rows}.length === 1 && ${marked('.entries')} === 'labels'`);

    // One word matches the speaker's name, the other only the end of "warehouse".
    await find('henrik house');
    await until(`${rows}.length === 1 && ${marked('.entries .quiet')} === 'Henrik,house'`);

    // Other forms of both words match, and the marks follow the order of the line, not of the
    // search.
    await find('box packing');
    await until(`${rows}.length === 1 && ${marked('.entries .quiet')} === 'packed,boxes'`);
    expect(await evaluate(`${rows}[0].innerText`)).toContain('6:00 The warehouse packed');
    // A click from code doesn't move the focus, so the link is focused first. Escape has to bring
    // the focus back to it.
    await evaluate(`(() => {
      const link = ${rows}[0].querySelector('a');
      link.focus();
      link.click();
    })()`);
    await until(`${marked('.turns')}.includes('packed,boxes')`);
    // The mark has to lie wholly inside the window. One that exists but is scrolled out of sight
    // doesn't count.
    const isInView = `(() => {
      const line = [...document.querySelectorAll('.turns mark')].find((mark) => mark.innerText === 'packed');
      const { top, bottom } = line.getBoundingClientRect();
      return top > 0 && bottom < innerHeight;
    })()`;
    await until(isInView);

    await evaluate(`document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }))`);
    await until(`document.activeElement === ${rows}[0]?.querySelector('a')`);
    await find('');
    await until(`${rows}.length === 2 && ${marked('.stage')} === ''`);
    await until(says('Everything is copied'));

    // In a search, Escape first empties the field, and only then closes the card.
    await evaluate(`location.hash = 'meetings/written/card/card'`);
    const opened = `document.querySelector('.meetings .opened')?.checkVisibility()`;
    await until(opened);
    // The event bubbles, as a real key press does, so listeners on the field and further up both
    // get it.
    const escape = `document.querySelector('.meetings .find').dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }),
    )`;
    await find('labels');
    await evaluate(escape);
    expect(await evaluate(`location.hash`)).toBe('#meetings/written/card/card');
    await find('');
    await evaluate(escape);
    await until(`!${opened}`);
  } finally {
    await window.close();
    await server.close();
  }
});
