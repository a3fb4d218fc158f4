/**
 * Evenings with two people's memories, a relay and a calendar that may fail, in time zones with clock
 * changes.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import type { BriefingDraft } from '../../../core/tools/deliveries/briefingSections.ts';
import { saveCard } from '../../../data/memory/cardStore.ts';
import { createMemoryManager, type UserMemory } from '../../../data/memory/memoryManager.ts';
import { addProjectMemoryEntry } from '../../../data/memory/projectMemory.ts';
import { saveMeetingSeriesInstance } from '../../../data/memory/seriesStore.ts';
import {
  type BridgeCalendarEvent,
  toCalendarEvent,
} from '../../../data/outlookBridge/calendarEvent.ts';
import { localMidnight } from '../../../shared/localTime.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { createSQLiteBriefingCache } from '../../briefing/briefingCache.ts';
import { runTodayBriefing } from '../../briefing/feed.ts';
import type { GenerateBriefing } from '../../briefing/makeBriefing.ts';
import { createDefaultPublishStateStore } from '../publishState.ts';
import type { MobileBundleV1 } from '../relay/bundle.ts';
import { mira, openTestPhone, type TestPhone, tomas } from '../testPhone.ts';
import { createStoreBoundProviders } from './bundleProviders.ts';
import { registerMobilePublisher } from './channels.ts';
import { createEveningPublishScheduler } from './eveningScheduler.ts';
import { createMobileBundlePublisher, type PublisherDeps } from './publisher.ts';

/**
 * The helpers below read these three variables at the time of each call, so a test can move the
 * clock or change the calendar midway. `events` and `now` aren't reset between tests: each test
 * sets its own before anything reads them.
 */
let phone: TestPhone;
let now: Date;
let events: BridgeCalendarEvent[];
const listRange = vi.fn<(from: number, to: number) => Promise<BridgeCalendarEvent[]>>();
const generate = vi.fn<GenerateBriefing>();
vi.spyOn(console, 'log').mockReturnValue();

/**
 * Fills the first and the fifth of the lists. The blank bullet in the first one must not appear in
 * any rendered briefing.
 */
const draft = (point: string): BriefingDraft => ({
  bullets: [[point, ' '], [], [], [], ['Bring numbers.']],
  generatedAt: '',
});

/**
 * Makes a meeting of half an hour. `more` is spread last, so it can replace any of the defaults,
 * such as `isAllDay`.
 */
const event = (id: string, start: Date, more = {}) =>
  toCalendarEvent({
    id,
    title: `Meeting ${id}`,
    start,
    end: new Date(start.getTime() + 1_800_000),
    isAllDay: false,
    seriesMasterId: null,
    body: '',
    ...more,
  });

// Each test starts with a new phone and with Mira signed in. The mocks are reset as well, because
// some tests give them lasting failures and others count their calls.
beforeEach(async () => {
  phone = await openTestPhone();
  await phone.signIn(mira);
  // Like the calendar's service: whole local days from today's midnight.
  listRange.mockReset().mockImplementation(async (from, to) => {
    // The end is exclusive: from 0 to 4 on a Friday covers Friday up to the midnight at which
    // Tuesday begins.
    const [start, end] = [localMidnight(now, from), localMidnight(now, to)];
    return events.filter(({ startAt }) => {
      const at = new Date(startAt);
      return at >= start && at < end;
    });
  });
  generate.mockReset().mockImplementation(async ({ title }) => draft(`On ${title}`));
});
afterEach(() => vi.unstubAllEnvs());

/**
 * Builds a publisher and a scheduler over the same dependencies. The publish state lies in a new
 * folder, so each evening started here begins with nothing published, even if the phone already
 * has a bundle.
 */
async function startEvening(manager = phone.manager) {
  const state = await createDefaultPublishStateStore(newTestFolder());
  const deps = {
    ...phone,
    manager,
    state,
    now: () => now,
    providersFor: (memory: UserMemory, day: Parameters<PublisherDeps['providersFor']>[1]) =>
      createStoreBoundProviders({
        memory,
        ...day,
        calendar: { listRange },
        digestStore: { load: async () => undefined },
        generateBriefing: generate,
        // Tickets are unavailable in all these evenings. Several of them still end as "published",
        // so missing tickets alone don't hold a bundle back.
        fetchMyOpenTickets: async () => undefined,
      }),
  };
  const publisher = createMobileBundlePublisher(deps);
  const scheduler = createEveningPublishScheduler({ ...deps, publisher });
  return {
    publisher,
    deps,
    // Moves the clock and runs one tick, in place of the repeating timer. A time without an offset
    // is local, so it follows the zone a test has set.
    at: (time: string) => {
      now = new Date(time);
      return scheduler.tick();
    },
  };
}

/**
 * Reads what has arrived at the relay for a user. It is undefined as long as nothing has.
 */
const bundleOf = (user = mira) =>
  phone.web.backEnd.phone.bundleOf(user.id) as unknown as MobileBundleV1 | undefined;
const published = () => phone.events.filter(({ kind }) => kind === 'mobile_bundle_publish');

test.each(['Australia/Sydney', 'America/New_York'])(
  'in %s, Monday’s bundle is published once over the weekend, even if the clocks change',
  async (zone) => {
    vi.stubEnv('TZ', zone);
    // In both, the clocks change between this Friday and the Monday.
    const [friday, monday] =
      zone === 'Australia/Sydney' ? ['2026-10-02', '2026-10-05'] : ['2026-10-30', '2026-11-02'];
    const inSeries = { seriesMasterId: 'series' };
    // Deliberately out of order, and with two events that get no preparation: one lasts all day,
    // and the other is on Friday, before the day of the brief.
    events = [
      event('late', new Date(`${monday}T16:00`)),
      event('early', new Date(`${monday}T09:30`), inSeries),
      event('holiday', new Date(`${monday}T00:00`), { isAllDay: true }),
      event('tonight', new Date(`${friday}T23:30`)),
    ];
    // Gives the series of "early" a previous meeting with a card, and the memory a note about the
    // team. Both should turn up in that meeting's preparation.
    const { db, store } = await phone.manager.forUser(mira.id);
    const earlier = { meetingId: 'm0', title: 'Last time', seriesMasterId: 'series' } as const;
    const startedAt = new Date(`${friday}T09:30`).toISOString();
    await saveMeetingSeriesInstance(store, mira.id, { ...earlier, startedAt });
    const card = { id: 'c1', title: 'Retries', sections: [{ heading: 'Now', items: ['30 s'] }] };
    await saveCard(db, { userId: mira.id, meetingId: 'm0', card });
    await addProjectMemoryEntry(store, mira.id, 'team', { content: 'Callum leads.', reason: '' });

    const evening = await startEvening();
    expect(await evening.at(`${friday}T20:59`)).toBe('before-window');
    expect(await evening.at(`${friday}T21:00`)).toBe('published');
    // Monday is three local days away, and one more day includes it as a whole. A count that cut
    // off the 71 hours of the weekend in Sydney would ask for one day less.
    expect(listRange.mock.calls).toEqual([[0, 4]]);
    const bundle = bundleOf();
    expect(bundle?.brief.markdown).toBe(
      [
        `## Your ${monday} brief\n\n2 meetings on ${monday}:\n`,
        '- 09:30 — Meeting early\n- 16:00 — Meeting late\n',
        '## 09:30 — Meeting early\n',
        '## Context\n- On Meeting early\n\n## Heads up\n- Bring numbers.\n',
        '## 16:00 — Meeting late\n',
        '## Context\n- On Meeting late\n\n## Heads up\n- Bring numbers.',
      ].join('\n'),
    );
    // The calendar keeps Friday's late event, since it is still ahead. The brief above leaves it
    // out because it covers Monday alone.
    expect(bundle?.calendar.map(({ id }) => id)).toEqual(['tonight', 'early', 'late']);
    expect(bundle?.meetingPreps[0]).toMatchObject({
      calendarEventId: 'early',
      attendeeContext: '- Callum leads.',
      relatedCards: [
        {
          cardId: 'c1',
          meetingTitle: 'Last time',
          meetingDate: friday,
          markdown: '### Now\n- 30 s',
        },
      ],
    });
    expect(published()).toMatchObject([{ ok: true, sections: 3, meetingPreps: 2, jiraTickets: 0 }]);

    // Saturday and Sunday, found by local days and not by adding 24 hours, so that 22:00 is on the
    // intended day despite the clock change.
    const days = [1, 2].map((later) => localMidnight(new Date(`${friday}T12:00`), later));
    for (const day of days) {
      expect(await evening.at(new Date(day.setHours(22)).toISOString())).toBe('already-published');
    }

    // What was prepared for the phone is there for the page on Monday, without being paid for again.
    now = new Date(`${friday}T21:10`);
    // Uses the same database and user as the evening did, and therefore finds the briefings stored
    // there.
    await runTodayBriefing(
      {
        calendar: { listRange },
        generate,
        cache: createSQLiteBriefingCache({ userId: mira.id, db }),
        now: () => now,
      },
      () => undefined,
    );
    // One call each for "early" and "late", both made on Friday evening.
    expect(generate).toHaveBeenCalledTimes(2);
  },
);

test('each computer of an account publishes briefings, whichever one has paired the phone', async () => {
  events = [event('a', new Date('2026-06-03T09:00'))];
  const { web, account } = phone;
  // A second computer has its own folder but the same account and server. Its memory manager isn't
  // part of the test phone, so it has to be stopped separately.
  const other = createMemoryManager({ userDataDir: newTestFolder(), webAppUrl: web.url, account });
  onTestFinished(() => other.stopAll());
  for (const manager of [phone.manager, other]) {
    const evening = await startEvening(manager);
    // The second round is published too, because its state knows nothing of the first computer's
    // bundle.
    expect(await evening.at('2026-06-02T21:00')).toBe('published');
    expect(bundleOf()?.brief.markdown).toContain('On Meeting a');
  }
});

test('a phone that is being paired has the day immediately, and keeps what it has', async () => {
  events = [event('a', new Date('2026-06-02T14:00')), event('b', new Date('2026-06-03T09:00'))];
  now = new Date('2026-06-02T09:00');
  const { deps, at } = await startEvening();
  // Registering also starts a repeating timer, so `stop` has to run even if the test fails.
  const { onPairing, stop } = registerMobilePublisher(phone.router, deps);
  onTestFinished(stop);
  onPairing();
  await vi.waitFor(() => expect(published()).toHaveLength(1));
  // Before the evening the brief is for the same day, so it is the meeting on 2 June that the
  // phone receives.
  expect(bundleOf()?.brief.markdown).toContain('On Meeting a');

  expect(await at('2026-06-02T21:00')).toBe('published');
  now = new Date('2026-06-03T08:00');
  listRange.mockClear();
  // On the morning of 3 June the date to brief is the one published the evening before. Pairing
  // again therefore has nothing to send and doesn't even read the calendar.
  onPairing();
  expect(listRange).not.toHaveBeenCalled();
});

// A reply with an error status and a request that gets no reply take different paths and are
// reported with different codes.
test.each([
  ['down', async () => new Response('', { status: 503 }), 'HTTP_503'],
  ['unreachable', () => Promise.reject(new Error('no route')), 'NETWORK'],
])('a relay that is %s all evening costs nothing more', async (_what, fail, errorCode) => {
  events = [event('a', new Date('2026-06-03T09:00')), event('b', new Date('2026-06-03T10:00'))];
  // A failed briefing isn't stored, so each preparation would make it again.
  generate.mockResolvedValue(null);
  const evening = await startEvening();
  // Only the upload of bundles fails. Other requests are still answered, so the preparation itself
  // can go ahead.
  phone.interfere = (route) => (route === 'bundles' ? fail() : undefined);
  for (const time of ['21:00', '21:05', '22:00', '23:50']) {
    expect(await evening.at(`2026-06-02T${time}`)).toBe('publish-failed');
  }
  // One call for each of the two meetings, all at 21:00. The three later ticks send the bundle
  // again without preparing it again.
  expect(generate).toHaveBeenCalledTimes(2);
  phone.interfere = () => undefined;
  // The bundle does arrive this time, as the last event below shows. The tick still isn't a
  // success, because the briefings in that bundle had failed.
  expect(await evening.at('2026-06-02T23:55')).toBe('publish-failed');
  expect(generate).toHaveBeenCalledTimes(2);
  expect(bundleOf()?.meetingPreps[0]?.detailedBriefMarkdown).toMatch(/^_No detailed briefing/);
  const failed = { ok: false, errorCode };
  expect(published()).toMatchObject([failed, failed, failed, failed, { ok: true }]);
});

test('a computer that was offline at nine still delivers the briefings', async () => {
  events = [event('a', new Date('2026-06-03T09:00'))];
  const evening = await startEvening();
  // Here all requests fail, not only the upload. The briefing fails just once, so a later attempt
  // can succeed.
  phone.interfere = () => Promise.reject(new Error('offline'));
  generate.mockResolvedValueOnce(null);
  expect(await evening.at('2026-06-02T21:00')).toBe('publish-failed');
  phone.interfere = () => undefined;
  // What is there goes first.
  expect(await evening.at('2026-06-02T21:05')).toBe('publish-failed');
  // The tick at 21:05 delivered the bundle without its briefing. Only now is the briefing tried
  // again, and this time it is made.
  expect(await evening.at('2026-06-02T21:10')).toBe('published');
  expect(bundleOf()?.meetingPreps[0]?.detailedBriefMarkdown).toContain('On Meeting a');
});

test('failed briefings are tried once more, and the phone has the rest in the meantime', async () => {
  events = [event('a', new Date('2026-06-03T09:00')), event('b', new Date('2026-06-03T10:00'))];
  // Meeting b fails each time it is tried, while a succeeds at once and is stored.
  generate.mockImplementation(async ({ title }) => (title === 'Meeting a' ? draft('Known') : null));
  const evening = await startEvening();
  expect(await evening.at('2026-06-02T21:00')).toBe('publish-failed');
  expect(bundleOf()?.meetingPreps).toHaveLength(2);
  // The second failure of b is accepted, and the evening counts as published. Otherwise a meeting
  // that can't be briefed would be tried at each tick.
  expect(await evening.at('2026-06-02T21:05')).toBe('published');
  expect(await evening.at('2026-06-02T21:10')).toBe('already-published');
  // Two calls at 21:00 and one at 21:05 for b alone, as a comes from the cache. The tick at 21:10
  // adds none.
  expect(generate).toHaveBeenCalledTimes(3);
});

test('an unreadable calendar is reported once, and the meetings follow when it can be read', async () => {
  events = [event('a', new Date('2026-06-03T09:00'))];
  const evening = await startEvening();
  listRange.mockRejectedValue(new Error('Outlook is not running'));
  for (const time of ['21:00', '21:05', '21:10']) {
    expect(await evening.at(`2026-06-02T${time}`)).toBe('publish-failed');
  }
  // Three ticks fail, but only the first sends a bundle. The phone already has the note about the
  // calendar, and sending it again would tell it nothing new.
  expect(published()).toHaveLength(1);
  expect(bundleOf()?.brief.markdown).toMatch(/couldn't be read, so the meetings on 2026-06-03 are/);
  listRange.mockImplementation(async () => events);
  // The earlier bundle doesn't count as the evening's, so the first tick that can read the
  // calendar replaces it.
  expect(await evening.at('2026-06-02T21:15')).toBe('published');
  expect(bundleOf()?.brief.markdown).toContain('1 meeting on 2026-06-03:');
});

test('only the signed-in user’s evening is prepared, from their own memory', async () => {
  events = [event('a', new Date('2026-06-03T09:00'))];
  const evening = await startEvening();
  // Tomas is named as the user but has no token yet. The scheduler then sees no user, and
  // publishing for him directly is refused.
  phone.account.userNamed(tomas.id);
  expect(await evening.at('2026-06-02T21:00')).toBe('no-user');
  expect(await evening.publisher.publishFor(tomas.id, '2026-06-03')).toMatchObject({
    errorCode: 'NO_TOKEN',
  });
  phone.account.setToken(undefined);
  expect(await evening.at('2026-06-02T21:05')).toBe('no-user');
  // Both refusals come before any work: neither the calendar was read nor a briefing made.
  expect([listRange.mock.calls.length, generate.mock.calls.length]).toEqual([0, 0]);

  // Mira's evening couldn't be sent before Tomas signs in.
  await phone.signIn(mira);
  // Leaves Mira with a prepared bundle that couldn't be uploaded. The next tick must not send it
  // once somebody else is signed in.
  phone.interfere = (route) =>
    route === 'bundles' ? new Response('', { status: 503 }) : undefined;
  const { store } = await phone.manager.forUser(mira.id);
  await addProjectMemoryEntry(store, mira.id, 'user', { content: 'Hers alone.', reason: '' });
  expect(await evening.at('2026-06-02T21:10')).toBe('publish-failed');
  phone.interfere = () => undefined;
  await phone.signIn(tomas);
  expect(await evening.at('2026-06-02T21:15')).toBe('published');
  // Nothing arrived for Mira, and the tick after the change of user prepared a bundle from Tomas's
  // own memory.
  expect(bundleOf()).toBeUndefined();
  expect(JSON.stringify(bundleOf(tomas))).not.toContain('Hers alone.');
});
