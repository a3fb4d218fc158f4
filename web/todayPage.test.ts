/*
 * Drives the today page in a real browser window and checks when it requests briefings, which day
 * it shows and how it updates while results arrive. Each test registers its own 'briefing:run'
 * handler, which reports through 'briefing:event' messages under the page's requestId, so the test
 * decides what the page learns. Two tests replace the page's clock before signing in. The third
 * keeps real time and holds the replies back instead.
 */
import { expect, test, vi } from 'vitest';

import type { BriefingFeedEvent, BriefingFeedItem } from '../src/agent/briefing/feed.ts';
import { startWebServer } from './server.ts';
import { clockFrom, openTestWindow } from './testWindow.ts';

/**
 * The id comes from the title, so titles must differ within one list. Times count from the clock
 * of the test process, which `clockFrom` does not move, and `more` is spread last so that it can
 * replace any default.
 */
function meeting(title: string, hoursFromNow: number, more: Partial<BriefingFeedItem> = {}) {
  return {
    id: `${title}/1`,
    title,
    scheduledAt: new Date(Date.now() + hoursFromNow * 3_600_000).toISOString(),
    source: 'm365-calendar',
    joinUrl: null,
    series: null,
    briefing: null,
    priorInstance: null,
    ...more,
  } satisfies BriefingFeedItem;
}

const draft = (...headsUp: string[]) => ({
  bullets: [['It is about orders.'], ['Nothing notable.'], [], [], headsUp],
  generatedAt: '2026-01-05T12:00:00.000Z',
});

test('briefings are only requested again when somebody wants or sees them', async () => {
  const server = await startWebServer({ port: 0 });
  // One entry per request: true when failed briefings are to be tried again too, false when the
  // page asks to leave them out.
  const asked: boolean[] = [];
  let isOnline = true;
  const { evaluate, until, ...window } = await openTestWindow(server, (router) => {
    router.handle('provider:get', () => ({ provider: 'google' }));
    router.handle('keys:status', () => ({ services: ['google'], secure: true }));
    router.handle('keys:validate', () =>
      isOnline ? { ok: true } : { ok: false, errorClass: 'NETWORK', error: '' },
    );
    // Both briefings come back as null, which counts as failed. That is what makes `exceptFailed`
    // matter in the later requests. The meetings go out first because the briefings refer to their
    // ids, such as `Orders/1`.
    router.handle('briefing:run', ({ sender }, { requestId, exceptFailed }) => {
      asked.push(!exceptFailed);
      const push = (event: BriefingFeedEvent) =>
        sender.send('briefing:event', { requestId, event });
      push({ type: 'events', events: [meeting('Orders', 5), meeting('Refunds', 6)] });
      for (const title of ['Orders', 'Refunds']) {
        push({ type: 'briefing', eventId: `${title}/1`, briefing: null });
      }
      return { ok: true };
    });
  });
  // A new hash does not reload the page, so the replaced clock and its collected tasks survive.
  const go = (hash: string) => evaluate(`location.hash = ${JSON.stringify(hash)}`);
  // The own property hides the browser's getter. It must be configurable, or the second call would
  // throw when it redefines the value. Redefining it fires no event, so the event is sent by hand.
  const setHidden = (isHidden: boolean) =>
    evaluate(`{
      Object.defineProperty(document, 'hidden', { value: ${isHidden}, configurable: true });
      document.dispatchEvent(new Event('visibilitychange', { bubbles: true }));
    }`);
  // The list only grows, so a surplus request can't be waited away: it fails this wait, or the
  // next one if it comes late.
  const waitFor = (requests: boolean[]) => vi.waitFor(() => expect(asked).toEqual(requests));
  try {
    await until(`document.querySelector('.person')`);
    // Inside that code `now` is the browser's own function, so the shift starts at about zero.
    // Intervals that the page set earlier are not collected, hence this comes before signing in.
    await evaluate(clockFrom('now()'));
    await window.signIn();
    await until(`document.querySelector('.window')`);
    await go('today');
    await until(`document.querySelector('.today .stage button')`);
    // Steps of one minute run the page's tasks 25 times; a single `pass(25)` would run them once.
    await evaluate(`for (let minute = 0; minute < 25; minute += 1) pass(1)`);
    await waitFor([true, false, false]);
    await setHidden(true);
    // These 60 hours out of sight and the return to view may add one request between them, not one
    // per interval.
    await evaluate(`for (let hour = 0; hour < 60; hour += 1) pass(60)`);
    await setHidden(false);
    await waitFor([true, false, false, false]);
    await evaluate(`pass(2)`);
    await go('today/Refunds%2F1');
    await waitFor([true, false, false, false, false]);
    // Perhaps the engineer has just fixed the key there.
    await go('settings');
    await go('today');
    await waitFor([true, false, false, false, false, true]);
    await until(`document.querySelector('.today .stage button')`);
    await evaluate(`document.querySelector('.today .stage button').click()`);
    await waitFor([true, false, false, false, false, true, true]);

    // The network may be back only a while after the computer has woken up.
    isOnline = false;
    await go('settings');
    await go('today');
    // Opening the page still makes its request while offline; that is the eighth entry. After the
    // network returns, one more minute must bring the ninth without a click.
    const woken = [true, false, false, false, false, true, true, true];
    await waitFor(woken);
    await until(`document.querySelector('.today .stage').innerText.includes('can’t be reached')`);
    isOnline = true;
    await evaluate(`pass(1)`);
    await waitFor([...woken, true]);
  } finally {
    await window.close();
    await server.close();
  }
});

test('the day above the meetings is theirs, in the evening and on the next morning', async () => {
  const server = await startWebServer({ port: 0 });
  // An empty list is still truthy and is sent as a day without meetings; undefined makes the
  // handler report a failed calendar read.
  let events: BriefingFeedItem[] | undefined = [];
  const { evaluate, until, ...window } = await openTestWindow(server, (router) => {
    router.handle('briefing:run', ({ sender }, { requestId }) => {
      const event: BriefingFeedEvent = events
        ? { type: 'events', events }
        : { type: 'error', errorCode: 'CALENDAR_READ_FAILED' };
      sender.send('briefing:event', { requestId, event });
      return { ok: true };
    });
  });
  const shows = (words: string) =>
    until(`document.querySelector('.today')?.innerText.includes(${JSON.stringify(words)})`);
  try {
    await until(`document.querySelector('.person')`);
    // Months count from zero, so this is 1 June 2026 at 17:58, local time. The two minutes passed
    // below bring the page to 18:00, when it must turn to the next day.
    await evaluate(clockFrom('+new Date(2026, 5, 1, 17, 58)'));
    await window.signIn();
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'today'`);
    await shows('No more meetings today.');
    // Set before time passes, because the handler reads `events` at the moment of the request.
    events = [meeting('Orders', 0, { scheduledAt: new Date(2026, 5, 2, 9).toISOString() })];
    await evaluate(`pass(2)`);
    await shows('Orders');
    await shows('Tuesday, 2 June');
    events = undefined;
    // The page's clock now stands at 18:00 on 2 June. The failed read must be reported without
    // losing the date.
    await evaluate(`pass(24 * 60)`);
    await shows('can’t be read');
    await shows('Tuesday, 2 June');
  } finally {
    await window.close();
    await server.close();
  }
});

test('the day’s meetings appear immediately, their briefings follow, and the keyboard focus stays', async () => {
  const server = await startWebServer({ port: 0 });
  let push = (_event: BriefingFeedEvent): void => undefined;
  let finish = (_reply: object): void => undefined;
  let runs = 0;
  const window = await openTestWindow(server, (router) => {
    // Each run replaces `push` and `finish`, so the test waits for `runs` to rise before it uses
    // them. Otherwise it would answer an earlier request.
    router.handle('briefing:run', ({ sender }, { requestId }) => {
      runs += 1;
      push = (event) => sender.send('briefing:event', { requestId, event });
      return new Promise((resolve) => (finish = resolve));
    });
  });
  const { evaluate, until } = window;
  const text = (selector: string) =>
    evaluate(`document.querySelector('.today ${selector}').innerText`);
  const says = (selector: string, words: string) =>
    until(
      `document.querySelector('.today ${selector}')?.innerText.includes(${JSON.stringify(words)})`,
    );
  const openToday = async () => {
    await until(`document.querySelector('.window')`);
    await evaluate(`location.hash = 'today'`);
  };
  try {
    await window.signIn();
    await openToday();
    await vi.waitFor(() => expect(runs).toBe(1));
    const priorInstance = { id: 'x', title: 'Orders', startedAt: '2026-01-05T10:30:00.000Z' };
    const joinUrl = 'https://meet.google.com/abc';
    // The draft was generated on 5 January at 12:00. The prior meeting of Orders began at 10:30
    // that day, before the draft, but this one began a day later, so only the Refunds briefing is
    // out of date.
    const later = { ...priorInstance, startedAt: '2026-01-06T10:30:00.000Z' };
    const events = [
      meeting('Orders', -0.2, { joinUrl, priorInstance }),
      meeting('Refunds', 1, { briefing: draft('Yes or no?'), priorInstance: later }),
    ];
    push({ type: 'events', events });
    await says('.entries', 'Preparing the briefing');
    expect(await text('.entries')).toContain('Yes or no?');
    // The start lies -0.2 hours away, that is 720,000 ms or 12 minutes ago.
    expect(await text('.stage')).toMatch(/started 12 minutes ago\. Last time: Monday, 5 January/);
    expect(await evaluate(`document.querySelector('.today .row a').href`)).toBe(joinUrl);

    await evaluate(`document.querySelector('.today .entries a').focus()`);
    push({ type: 'briefing', eventId: 'Orders/1', briefing: draft('Forty orders twice.', 'Two.') });
    await says('.entries', 'Forty orders twice.');
    expect(await evaluate(`document.activeElement.innerText`)).toContain('Orders');
    // The heads-up list is the last of the five in the draft, yet the page must show it first.
    expect(await text('.facts')).toMatch(/^Heads up\s+Forty orders twice\.\s+Two\.\s+Context\s/);
    expect(await text('.stage')).not.toContain('from before');

    // When the calendar fails later, the last result stays.
    push({ type: 'error', errorCode: 'CALENDAR_READ_FAILED' });
    // The failure travels as an event; the reply itself is still ok.
    finish({ ok: true });
    await says('.bar', 'can’t be read');
    await evaluate(`document.querySelectorAll('.today .entries a')[1].click()`);
    await says('.facts', 'Yes or no?');
    expect(await text('.stage')).toContain('. This briefing is from before that.');

    // Reloading drops the result that the page had kept, so the same error now fills the stage
    // instead of the bar.
    await window.load();
    await openToday();
    await vi.waitFor(() => expect(runs).toBe(2));
    push({ type: 'error', errorCode: 'CALENDAR_READ_FAILED' });
    finish({ ok: true });
    await says('.stage', 'Open Outlook');
    // The engineer does that, and comes back.
    await evaluate(`dispatchEvent(new Event('focus'))`);
    await vi.waitFor(() => expect(runs).toBe(3));
    push({ type: 'error', errorCode: 'CALENDAR_READ_FAILED' });
    finish({ ok: true });
    await says('.stage', 'Open Outlook');
    await evaluate(`document.querySelector('.today .stage button').click()`);
    await vi.waitFor(() => expect(runs).toBe(4));
    push({ type: 'events', events: [meeting('Orders', 1)] });
    await says('.stage', 'Preparing the briefing');
    // Null inside the list of events means that the briefing is still being prepared; null in a
    // briefing event means that there will be none. This run gets no reply, so the events alone
    // must change the page.
    push({ type: 'briefing', eventId: 'Orders/1', briefing: null });
    await says('.entries', 'No briefing');
    await says('.stage', 'Try again');
  } finally {
    await window.close();
    await server.close();
  }
});
