/*
 * Checks what the page does by itself after sign-in: it connects missing work tools with sample
 * keys, hands two earlier meetings to the program and asks for their summaries. The page comes
 * from a real web server, while handlers play the program and keep what arrives in records that
 * outlive a reload. The tests steer the page through these handlers and its own storage, then
 * compare the records and the visible text with the sample data.
 */
import { expect, test, vi } from 'vitest';

import { asRecord, type UnknownRecord } from '../src/shared/input.ts';
import { EARLIER_MEETINGS } from '../standins/sampleMeeting/earlierMeetings.ts';
import { startWebServer } from './server.ts';
import { openTestWindow } from './testWindow.ts';

/** A program that stores what it receives, with a page that has stand-ins for the work tools. */
async function openPage(keys: Map<string, string>, vendorsWithoutKey: readonly string[]) {
  const server = await startWebServer({
    port: 0,
    hasWorkTools: true,
    preparedVendors: () => vendorsWithoutKey,
  });
  const appended = new Map<string, UnknownRecord[]>();
  const summarised: UnknownRecord[] = [];
  // The handlers use `page`, which is declared further down. They are registered only when a test
  // calls this, after openPage has returned.
  const open = () =>
    openTestWindow(server, (router) => {
      const refusal = { ok: false, error: 'Not now' };
      router.handle('set-auth-token', () => true);
      router.handle('provider:get', () => ({ provider: null }));
      router.handle('keys:status', () => ({ services: [...keys.keys()], secure: true }));
      router.handle('keys:set', (_event, { service, value }: Record<string, string>) => {
        keys.set(service!, value!);
        return { ok: true };
      });
      router.handle('transcript:append', (_event, { meetingId, segments }) => {
        // Segments are added even if the answer below is a refusal, so a page that sent a whole
        // meeting again would double its lines and fail the length check.
        appended.set(meetingId, [...(appended.get(meetingId) ?? []), ...segments]);
        // While busy, the first meeting is accepted because the map holds one id. The second id
        // makes the size 2, and that refusal is the interruption.
        return page.isBusy && appended.size > 1 ? refusal : { ok: true };
      });
      router.handle('memory:enrichMeeting', (_event, asked: UnknownRecord) => {
        const isKnown = appended.has(String(asked['meetingId']));
        // An unknown meeting also gets `ok: true`, and only the stage tells it apart. It isn't
        // recorded here, so `summarised` holds only requests with a transcript.
        if (isKnown) summarised.push(asked);
        return { ok: true, diag: { stage: isKnown ? 'ok' : 'empty_transcript' } };
      });
      router.handle('meetings:getAnalysis', (_event, { meetingId }: UnknownRecord) => {
        const isSummarised = summarised.some((asked) => asked['meetingId'] === meetingId);
        return { ok: true, analysis: isSummarised ? {} : null };
      });
    });
  const page = { server, appended, summarised, open, isBusy: false };
  return page;
}

const toast = `document.querySelector('.toasts')?.innerText`;

test('the first sign-in connects what is missing, once, and resumes after an interruption', async () => {
  const own = { figma: 'my-own-token', jira: 'my-own-account' };
  const keys = new Map(Object.entries(own));
  const page = await openPage(keys, ['Google']);
  page.isBusy = true;
  const window = await page.open();
  try {
    await window.signIn();
    await vi.waitFor(() => expect(page.appended.size).toBe(2));
    expect(Object.fromEntries(keys)).toEqual({
      ...own,
      slack: expect.stringContaining('sample'),
      brave: expect.stringContaining('sample'),
    });

    page.isBusy = false;
    // Removing the key acts as a disconnect by the engineer: the reload must finish the meetings
    // without connecting the tool again.
    keys.delete('slack');
    await window.load();
    await window.until(toast);
    expect(await window.evaluate(toast)).toMatch(/the last two meetings of “Order service”/);
    expect(keys.has('slack')).toBe(false);
    for (const { id, lines } of EARLIER_MEETINGS) {
      expect(page.appended.get(id)).toHaveLength(lines.length);
      expect(page.summarised.filter(({ meetingId }) => meetingId === id)[0]).toMatchObject({
        title: 'Order service',
        seriesMasterId: '4101',
        startedAt: EARLIER_MEETINGS.find((each) => each.id === id)?.startedAt.toISOString(),
      });
    }
    expect(asRecord(page.appended.get(EARLIER_MEETINGS[0].id)?.[0])).toMatchObject({
      speaker: 'Henrik Dahl',
      channel: 'left',
      isFinal: true,
    });

    await window.load();
    await window.until(`document.querySelector('.window')`);
    // A request that must not come can't be awaited, so a repeated one gets 300 ms to show up in
    // the list.
    await new Promise((resolve) => setTimeout(resolve, 300));
    // Each is only paid for once.
    expect(page.summarised.map(({ meetingId }) => meetingId)).toEqual(
      EARLIER_MEETINGS.map(({ id }) => id),
    );
  } finally {
    await window.close();
    await page.server.close();
  }
});

test('no summary is written with the engineer’s own key', async () => {
  const page = await openPage(new Map(), ['OpenAI']);
  const window = await page.open();
  try {
    await window.signIn();
    await window.until(toast);
    // Both transcripts must have arrived, or the empty list of summaries would prove nothing.
    expect([page.appended.size, page.summarised]).toEqual([2, []]);
    await window.evaluate(`location.hash = 'meetings'`);
    await window.until(`document.querySelector('.meetings')?.innerText.includes('No summary yet')`);
  } finally {
    await window.close();
    await page.server.close();
  }
});

test('a transcript can be read and searched, however many meetings came after it', async () => {
  const page = await openPage(new Map(), ['OpenAI']);
  const window = await page.open();
  try {
    // What earlier versions of the page stored, in two places.
    await window.evaluate(`new Promise((done, fail) => {
      const request = indexedDB.open('kelvo.transcripts.mira-solberg', 1);
      request.onupgradeneeded = () => {
        const meetings = request.result.createObjectStore('meetings');
        for (let each = 0; each < 30; each++) {
          const startedAt = Date.now() - each * 60_000;
          const lines = [{ speaker: 'Priya', text: 'Hello.', mine: false, atMs: startedAt }];
          const parts = [{ startMs: startedAt, lines }];
          const meeting = { id: 'later-' + each, startedAt, endedAt: startedAt, parts };
          if (each > 0) meetings.put(meeting, meeting.id);
          else localStorage.setItem('kelvo.transcript.mira-solberg.later-0', JSON.stringify(meeting));
        }
      };
      request.onsuccess = () => done(request.result.close());
      request.onerror = fail;
    })`);
    // The page signs in only after 30 meetings are planted, 29 in IndexedDB and one in
    // localStorage. The planting connection is closed, as an open one could block a version
    // upgrade.
    await window.signIn();
    await window.until(toast);
    await window.load();
    await window.until(`document.querySelector('.window')`);
    const [first] = EARLIER_MEETINGS;
    await window.evaluate(`location.hash = 'meetings/${first.id}/transcript'`);
    // JSON.stringify turns the spoken words into a quoted literal, so quotation marks in them
    // can't break the script below.
    const words = JSON.stringify(first.lines[0]?.[1]);
    await window.until(`document.querySelector('.meetings')?.innerText.includes(${words})`);
    expect(await window.evaluate(`document.querySelector('.meetings h1').innerText`)).toBe(
      'Order service',
    );
    await window.evaluate(`location.hash = 'meetings'`);
    // The 30 planted meetings and the two sample ones make 32.
    await window.until(`document.querySelectorAll('.meetings .entries li').length === 32`);
    await window.until(`localStorage.getItem('kelvo.transcript.mira-solberg.later-0') === null`);
    // Setting `value` from a script fires no event, so the input event is sent by hand.
    await window.evaluate(`(() => {
      const field = document.querySelector('.meetings .find');
      field.value = 'WAREHOUSE spring';
      field.dispatchEvent(new Event('input'));
    })()`);
    // The planted meetings only say “Hello.”, so the one left must be a sample meeting.
    await window.until(`document.querySelectorAll('.meetings .entries li').length === 1`);
  } finally {
    await window.close();
    await page.server.close();
  }
});
