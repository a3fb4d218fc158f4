/*
 * Checks which steps runTodayBriefing sends, in which order, and when it pays for a briefing
 * again. The helper `run` fills in a calendar, a generator, a cache and a clock, and each test
 * replaces the ones it is about. Tests that run the feed several times pass the same cache, and
 * where failures or overlaps matter also the same attempts, because a run without them starts from
 * nothing. The `now` of the feed decides which day is briefed, while the caches read a clock of
 * their own.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { toCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import type { UserId } from '../../shared/ids.ts';
import { createInMemoryBriefingCache, createSQLiteBriefingCache } from './briefingCache.ts';
import { type BriefingFeedDeps, type BriefingFeedEvent, runTodayBriefing } from './feed.ts';

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => undefined));
// Some tests set the system time, which would otherwise carry over into the next one.
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * A Monday morning. The meetings of calendarOf start at ten, so none of them is over.
 */
const NOW = new Date(2026, 5, 1, 9);

const EVENT = { isAllDay: false, seriesMasterId: null, body: '' };

/**
 * The title serves as the id, and the meetings start an hour apart. The range asked for is
 * ignored.
 */
function calendarOf(...titles: string[]): BriefingFeedDeps['calendar'] {
  const event = (title: string, index: number) =>
    toCalendarEvent({
      ...EVENT,
      id: title,
      title,
      start: new Date(2026, 5, 1, 10 + index),
      end: new Date(2026, 5, 1, 11 + index),
    });
  return { listRange: async () => titles.map(event) };
}

/**
 * The stamp is NOW whenever the draft is made, so a test can place a write-up before or after it.
 */
const draft = (point: string): BriefingDraft => ({
  bullets: [[point], [], [], [], []],
  generatedAt: NOW.toISOString(),
});

/**
 * A rejection becomes the outcome's text instead of failing the test, so that the steps sent
 * before it can still be checked. Without a rejection, the outcome is undefined.
 */
async function run(deps: Partial<BriefingFeedDeps>) {
  const sent: BriefingFeedEvent[] = [];
  const outcome = await runTodayBriefing(
    {
      calendar: calendarOf('a'),
      generate: async ({ title }) => draft(title),
      cache: createInMemoryBriefingCache(),
      now: () => NOW,
      ...deps,
    },
    (event) => sent.push(event),
  ).catch((error: Error) => error.message);
  return { sent, outcome, types: sent.map(({ type }) => type).join() };
}

test('the day is sent immediately, each briefing when it is ready, and everything together the next time', async () => {
  const cache = createInMemoryBriefingCache();
  const finish: Record<string, (made: BriefingDraft | null) => void> = {};
  const generate = vi.fn(
    ({ title }: { title: string }) =>
      new Promise<BriefingDraft | null>((resolve) => (finish[title] = resolve)),
  );
  // Not awaited yet, because no briefing can finish before the test resolves it.
  const first = run({ calendar: calendarOf('a', 'b', 'c', 'd'), cache, generate });
  // All four must be in progress at once. If each waited for the one before, the count would stay
  // at one.
  await vi.waitFor(() => expect(generate).toHaveBeenCalledTimes(4));
  const empty = { bullets: null, generatedAt: '' };
  for (const [title, made] of [
    ['b', draft('b')],
    ['a', draft('a')],
    ['d', empty],
    ['c', null],
  ] as const) {
    // They finish as b, a, d, c, and the steps must follow that order, not the order of the day.
    finish[title]?.(made);
    await Promise.resolve();
  }
  const { sent } = await first;
  expect(sent).toMatchObject([
    { type: 'events', events: ['a', 'b', 'c', 'd'].map((id) => ({ id, briefing: null })) },
    { type: 'briefing', eventId: 'b', briefing: draft('b') },
    { type: 'briefing', eventId: 'a', briefing: draft('a') },
    { type: 'briefing', eventId: 'd', briefing: empty },
    { type: 'briefing', eventId: 'c', briefing: null },
    { type: 'complete' },
  ]);

  // Only the failed ones are made again.
  const again = await run({ calendar: calendarOf('a', 'b', 'c', 'd'), cache });
  // The empty objects match anything. The two briefing steps below are for c, which came back as
  // null, and d, which has no bullets: both count as failed.
  expect(again.sent[0]).toMatchObject({ events: [{ briefing: draft('a') }, {}, {}, {}] });
  expect(again.types).toBe('events,briefing,briefing,complete');
});

test('on Friday evening, a single read also finds what comes before Monday', async () => {
  // Days of June 2026, from Friday to Monday. Tonight's meeting starts an hour after `now`, so it
  // isn't over.
  const days = { tonight: 5, saturday: 6, monday: 8 };
  const listRange = vi.fn(async () =>
    Object.entries(days).map(([title, day]) => {
      const [start, end] = [new Date(2026, 5, day, 19), new Date(2026, 5, day, 20)];
      return toCalendarEvent({ ...EVENT, id: title, title, start, end });
    }),
  );
  const now = () => new Date(2026, 5, 5, 18);
  const { sent } = await run({ calendar: { listRange }, now, exceptFailed: true });
  expect(sent[0]).toMatchObject({
    events: [{ id: 'monday' }],
    earlier: [{ id: 'tonight' }, { id: 'saturday' }],
  });
  // Counted from Friday, Monday is day 3 and the end is exclusive, hence 0 to 4. Without
  // exceptFailed, the read starts at Monday itself.
  expect(listRange.mock.calls).toEqual([[0, 4]]);
  await run({ calendar: { listRange }, now });
  expect(listRange).toHaveBeenLastCalledWith(3, 4);
});

test('a briefing is made again once the last meeting of its series has been written up', async () => {
  const cache = createInMemoryBriefingCache();
  const prior = { title: 'a', startedAt: NOW.toISOString() };
  // The minutes count from the stamp of the stored briefing. At -5, the write-up dates from 8:55
  // and changes nothing; at 5, it dates from 9:05 and makes the briefing of 9:00 outdated.
  const runAfter = async (minutes: number | undefined, more: Partial<BriefingFeedDeps> = {}) => {
    const analysedAt = minutes && new Date(+NOW + minutes * 60_000).toISOString();
    const found = { ...prior, ...(analysedAt && { analysedAt }) };
    const { types, sent } = await run({
      cache,
      priorInstanceProvider: { forEvent: async () => found },
      ...more,
    });
    return { types, sent };
  };
  await run({ cache });
  expect((await runAfter(undefined)).types).toBe('events,complete');
  expect((await runAfter(-5)).types).toBe('events,complete');
  // While that fails, the earlier one is shown.
  const withoutModel = await runAfter(5, { generate: async () => null });
  expect(withoutModel.sent[1]).toMatchObject({ type: 'briefing', briefing: draft('a') });
  const regenerated = await runAfter(5, { generate: async () => draft('anew') });
  expect(regenerated.sent[1]).toMatchObject({ type: 'briefing', briefing: draft('anew') });
});

test('a new title or agenda is a reason for another briefing, but not the time in a text', async () => {
  const cache = createInMemoryBriefingCache();
  const generate = vi.fn(async () => draft('a'));
  const link = `https://teams.microsoft.com/l/meetup-join/${'meeting'.repeat(80)}`;
  // Runs the feed four times, with two sync times and each with and without a readable text, and
  // returns how many briefings that cost. Id and start stay the same, so all runs find the same
  // stored briefing, and only the title or the text can make it outdated.
  const runsFor = async (title: string, text: string) => {
    // Only the count starts again. The cache carries over, so each call is compared with what the
    // one before has left.
    generate.mockClear();
    for (const [hour, time] of [
      [9, '9:59 AM'],
      [12, '12:00 PM'],
    ]) {
      const body = `Last synced: ${time}\nAktualisiert: ${hour} Uhr\n${text}`;
      const [start, end] = [new Date(+NOW + 60_000), new Date(+NOW + 120_000)];
      const events = [toCalendarEvent({ ...EVENT, id: 'a', title, start, end, body })];
      await run({ cache, generate, calendar: { listRange: async () => events } });
      // It can't always be read.
      const unread = [{ ...events[0]!, bodyPreview: '' }];
      await run({ cache, generate, calendar: { listRange: async () => unread } });
    }
    return generate.mock.calls.length;
  };
  const agenda = 'Bring the figures.';
  const rules = 'Be on time. '.repeat(30);
  // A 1 means that the change was noticed and the other three runs cost nothing. The order of
  // these lines matters, since each is a change from the one before.
  expect(await runsFor('a', link)).toBe(1);
  expect(await runsFor('The budget', link)).toBe(1);
  expect(await runsFor('The budget', `${agenda}\n${link}`)).toBe(1);
  expect(await runsFor('The budget', rules)).toBe(1);
  // The agenda comes after 360 characters of rules and must still be noticed.
  expect(await runsFor('The budget', `${rules}\n${agenda}`)).toBe(1);
  expect(await runsFor('The budget', 'ORD-412')).toBe(1);
  expect(await runsFor('The budget', 'ORD-413')).toBe(1);
  expect(await runsFor('The budget', '10:00 ORD-413')).toBe(1);
  expect(await runsFor('The budget', '10:15 ORD-414')).toBe(1);
});

test('a briefing is made again, once, if another work tool has been connected', async () => {
  const cache = createInMemoryBriefingCache();
  // The tools are a property of the generator function, so the feed can compare them without
  // calling it.
  const typesWith = async (...workTools: string[]) =>
    (await run({ cache, generate: Object.assign(async () => draft('a'), { workTools }) })).types;
  const [again, kept] = ['events,briefing,complete', 'events,complete'];
  expect(await typesWith('slack')).toBe(again);
  expect(await typesWith('slack', 'jira')).toBe(again);
  expect(await typesWith('slack', 'jira')).toBe(kept);
  // Losing a tool is no reason to pay again.
  expect(await typesWith('jira')).toBe(kept);
});

test('a briefing is made again if the last meeting is written up in the meantime', async () => {
  vi.setSystemTime(NOW);
  const cache = createInMemoryBriefingCache();
  const calendar: BriefingFeedDeps['calendar'] = {
    listRange: async (...days) =>
      (await calendarOf('a').listRange(...days)).map((event) => ({
        ...event,
        seriesMasterId: 's',
      })),
  };
  let analysedAt: string | undefined;
  const priorInstanceProvider = {
    forEvent: async () =>
      analysedAt ? { title: 'a', startedAt: NOW.toISOString(), analysedAt } : null,
  };
  // The write-up arrives 1 ms after NOW, while the briefing is being made, and the briefing is
  // stamped 2 ms after NOW. By these two stamps alone it would seem up to date, although it was
  // made without the write-up.
  const generate = async (): Promise<BriefingDraft> => {
    vi.setSystemTime(+NOW + 1);
    analysedAt = new Date().toISOString();
    vi.setSystemTime(+NOW + 2);
    return { ...draft('without it'), generatedAt: new Date().toISOString() };
  };
  await run({ cache, calendar, priorInstanceProvider, generate });
  expect((await run({ cache, calendar, priorInstanceProvider })).types).toBe(
    'events,briefing,complete',
  );
  // The second briefing is stamped NOW, which is before the write-up. It must be kept all the
  // same, or each further run would pay again.
  expect((await run({ cache, calendar, priorInstanceProvider })).types).toBe('events,complete');
});

test('overlapping feeds make each briefing once, and all of them receive it', async () => {
  // The cache alone wouldn't prevent a second generation, because both feeds look into it before
  // either has stored anything.
  const shared = { cache: createInMemoryBriefingCache(), attempts: new Map() };
  const set = vi.spyOn(shared.cache, 'set');
  const generate = vi.fn(async () => draft('once'));
  const runs = await Promise.all([1, 2].map(() => run({ ...shared, generate })));
  expect(runs.map(({ sent }) => sent[1])).toMatchObject([
    { briefing: draft('once') },
    { briefing: draft('once') },
  ]);
  expect([generate.mock.calls.length, set.mock.calls.length]).toEqual([1, 1]);
  expect(shared.attempts.size).toBe(0);
});

test('a failed briefing is paid for again only if somebody asks, or if there is something new', async () => {
  vi.setSystemTime(NOW);
  const generate = vi.fn(async (): Promise<BriefingDraft | null> => null);
  const shared = { cache: createInMemoryBriefingCache(), attempts: new Map(), generate };
  // Ten minutes pass before each run, and the returned count covers all runs so far. The page is
  // told of the failure even when nothing was tried again.
  const later = async (deps: Partial<BriefingFeedDeps>) => {
    vi.setSystemTime(Date.now() + 600_000);
    const { sent } = await run({ ...shared, ...deps });
    expect(sent[1]).toEqual({ type: 'briefing', eventId: 'a', briefing: null });
    return generate.mock.calls.length;
  };
  expect(await later({ exceptFailed: true })).toBe(1);
  expect(await later({ exceptFailed: true })).toBe(1);
  expect(await later({})).toBe(2);
  const startedAt = NOW.toISOString();
  // Three runs have brought the clock to 9:30, so this write-up is a millisecond newer than the
  // last failed attempt. That allows one more try, not one per run.
  const analysedAt = new Date(Date.now() + 1).toISOString();
  const priorInstanceProvider = { forEvent: async () => ({ title: 'a', startedAt, analysedAt }) };
  expect(await later({ exceptFailed: true, priorInstanceProvider })).toBe(3);
  expect(await later({ exceptFailed: true, priorInstanceProvider })).toBe(3);
});

test('on a full disk, a briefing is paid for once', async () => {
  const generate = vi.fn(async () => draft('once'));
  const set = (): never => {
    throw new Error('disk full');
  };
  // This cache keeps nothing, so the second run can get the briefing only from the shared
  // attempts.
  const shared = { cache: { get: () => null, set }, attempts: new Map(), generate };
  for (const _ of [1, 2]) {
    expect((await run(shared)).sent[1]).toMatchObject({ briefing: draft('once') });
  }
  expect(generate).toHaveBeenCalledOnce();
});

// Each row replaces one dependency and names the expected steps and outcome. Only the failing
// cache makes the feed reject, and then "complete" is missing.
test.each<[string, Partial<BriefingFeedDeps>, string, unknown]>([
  [
    'a calendar that can’t be read',
    { calendar: { listRange: () => Promise.reject(new Error('no Outlook')) } },
    'error,complete',
    undefined,
  ],
  ['an empty day', { calendar: calendarOf() }, 'events,complete', undefined],
  [
    'a generation that fails',
    { generate: () => Promise.reject(new Error('no model')) },
    'events,briefing,complete',
    undefined,
  ],
  [
    'a predecessor that can’t be read',
    { priorInstanceProvider: { forEvent: () => Promise.reject(new Error('damaged')) } },
    'events,briefing,complete',
    undefined,
  ],
  [
    'a cache that fails',
    {
      cache: {
        get: () => null,
        set() {
          throw new Error('disk full');
        },
      },
    },
    // The briefings that were made are still sent.
    'events,briefing',
    'disk full',
  ],
])('%s', async (_name, deps, types, outcome) => {
  expect(await run(deps)).toMatchObject({ types, outcome });
});

test('what is made in the evening is there until the meeting is over', async () => {
  // Twelve hours from 21:00 would end at 9:00, before the meeting at 16:00. Counted from the
  // meeting's start, they last until 4:00 on the day after.
  const evening = +new Date(2026, 5, 1, 21);
  const [event] = await calendarOf('a').listRange(0, 1);
  const start = new Date(2026, 5, 2, 16);
  const end = new Date(2026, 5, 2, 17);
  const listRange = async () => [
    { ...event!, startAt: start.toISOString(), endAt: end.toISOString() },
  ];
  const db = openDatabase(':memory:');
  const generate = vi.fn(async () => draft('once'));
  // Each round opens a new cache on the same database, as after a restart. The last two moments
  // are a millisecond before the start and before the end.
  for (const now of [evening, +start - 1, +end - 1]) {
    const cache = createSQLiteBriefingCache({ db, userId: 'mira', now: () => now });
    await run({ cache, generate, calendar: { listRange }, now: () => new Date(now) });
  }
  expect(generate).toHaveBeenCalledOnce();
});

test('a briefing is kept for a limited time, and only for its user', () => {
  const db = openDatabase(':memory:');
  let now = 1000;
  const cacheOf = (userId: UserId) =>
    createSQLiteBriefingCache({ db, userId, ttlMs: 100, now: () => now });
  const [mira, tomas] = [cacheOf('mira'), cacheOf('tomas')];
  // This start lies before the test's clock, so the time of storing counts instead: 1000 + 100
  // makes 1100 the last valid moment.
  const long = '1969-12-31T12:00:00.000Z';
  mira.set('k', draft('old'), long);
  mira.set('k', draft('new'), long);
  now = 1100;
  expect([mira.get('k'), tomas.get('k')]).toEqual([draft('new'), null]);
  now = 1101;
  // As if the disk were full.
  db.pragma('query_only = 1');
  expect(mira.get('k')).toBeNull();
  db.pragma('query_only = 0');
  expect(mira.get('k')).toBeNull();
  // With the clock turned back, a row that expires at 1100 would count again, so null proves that
  // the previous call has deleted it.
  now = 0;
  expect(mira.get('k')).toBeNull();
});
