/**
 * The day's briefings as a page receives them, on every provider. Vendors and work tools are stand-ins.
 */
import { afterAll, beforeEach, expect, test, vi } from 'vitest';

import {
  anthropicAnswer,
  anthropicFailures,
  anthropicStream,
} from '../../../standins/models/anthropic.ts';
import { geminiAnswer } from '../../../standins/models/gemini.ts';
import { openaiAnswer } from '../../../standins/models/openai.ts';
import { MODEL_KEYS, startTestModels } from '../../../standins/models/testModels.ts';
import { briefingAnswers } from '../../../standins/sampleMeeting/briefingAnswers.ts';
import { fetchFrom } from '../../../standins/services/sampleConnectors.ts';
import { SAMPLE_KEYS } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { createTestRouter } from '../../bridge/testRouter.ts';
import { createConnectorClients } from '../../core/connectors/connectors.ts';
import { newTestContext } from '../../core/context/testContext.ts';
import { newTestArchive } from '../../core/meetings/testArchive.ts';
import type { MemoryManager } from '../../data/memory/memoryManager.ts';
import { toCalendarEvent } from '../../data/outlookBridge/calendarEvent.ts';
import { PROVIDER_IDS, type ProviderId } from '../../models/providerIds.ts';
import type { UserId } from '../../shared/ids.ts';
import { localMidnight } from '../../shared/localTime.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { holdTimers } from '../../shared/testTimers.ts';
import { TestPage } from '../../shell/testPage.ts';
import { registerBriefingIpc } from './channels.ts';
import type { BriefingFeedEvent } from './feed.ts';

const models = await startTestModels(briefingAnswers);
const services = await startServiceStandins();
afterAll(() => services.close());
vi.spyOn(console, 'error').mockImplementation(() => undefined);

// Which day is briefed depends on the hour.
beforeEach(() => void vi.setSystemTime(new Date(2026, 5, 2, 9)));

/**
 * Each test gets its own archive, folder, context and router, so nothing that one test stores
 * reaches the next. Requests go through the handler that registerBriefingIpc installs.
 */
function openPage(provider: ProviderId, titles = ['Order service', 'One-to-one with Henrik']) {
  const archive = newTestArchive();
  // Knows only the archive's user. The rejection for anybody else has to come back as the reply's
  // error.
  const manager = {
    async forUser(userId: UserId) {
      if (userId !== archive.deps.userId) throw new Error(`no user ${userId}`);
      return archive.deps;
    },
  } as unknown as MemoryManager;
  // The context gets this very object, so a test can still take a key away after the page is open.
  const keys: Partial<typeof MODEL_KEYS> = { ...MODEL_KEYS, ...SAMPLE_KEYS };
  const { context, events } = newTestContext(newTestFolder(), provider, keys, {
    connectorClients: createConnectorClients(fetchFrom(services.url)),
    calendar: {
      async listRange(from, to) {
        // A meeting lasts from midnight of the first day asked for to midnight of the last. With a
        // range of 0 to 1, at nine o'clock it isn't over yet, and it starts exactly where the day
        // does, so it isn't taken for an earlier one either.
        const [start, end] = [localMidnight(new Date(), from), localMidnight(new Date(), to)];
        // Every meeting belongs to a series, but a last meeting is found only if the test has
        // archived one.
        const series = { isAllDay: false, seriesMasterId: 'series', body: 'Last night first.' };
        return titles.map((title) => toCalendarEvent({ id: title, title, start, end, ...series }));
      },
      listToday: async () => [],
      attendeeNamesForEvent: async () => [],
    },
  });
  const page = new TestPage();
  const router = createTestRouter(page.shellPage);
  registerBriefingIpc(router, context, manager);
  return {
    archive,
    events,
    keys,
    page,
    run: (request: object = { userId: 'mira', requestId: 'r1' }) =>
      router.request('briefing:run', request),
    feedEvents: () =>
      page.pushed.map(({ payload }) => (payload as { event: BriefingFeedEvent }).event),
  };
}

/**
 * Maps each meeting's id, here its title, to its sections. A failed briefing leaves its key with
 * the value undefined, which toEqual treats as absent.
 */
const briefingsIn = (feedEvents: readonly BriefingFeedEvent[]) =>
  Object.fromEntries(
    feedEvents.flatMap((event) =>
      event.type === 'briefing' ? [[event.eventId, event.briefing?.bullets]] : [],
    ),
  );

test.each(PROVIDER_IDS)(
  'on %s, a briefing includes what the last meeting left open, and what the tools find',
  async (provider) => {
    const { archive, run, feedEvents, page, events } = openPage(provider);
    await archive.inSeries('m1', 'Order service', '2026-06-01T10:00:00.000Z');
    // The second action has an owner but no text, and must not show up among the open points.
    await archive.analyse('m1', {
      decisions: [{ decision: 'Each order gets a key' }],
      actions: [{ action: 'Count the duplicates', owner: 'Mira' }, { owner: 'Nobody' }],
    });
    expect(await run()).toEqual({ ok: true });

    expect(feedEvents()[0]).toMatchObject({
      events: [{ priorInstance: { title: 'Order service' } }, {}],
    });
    // The sections have a fixed order: context, recent activity, key items, open threads,
    // heads-up. The first is skipped here.
    const [, recent, items, open, ahead] = briefingsIn(feedEvents())['Order service'] ?? [];
    expect(recent).toEqual(['Each order gets a key']);
    expect(items?.[0]).toMatch(/^ORD-\d+: /);
    expect(open).toEqual(['Count the duplicates (Mira)']);
    expect(ahead).toEqual(['Left from last time: Count the duplicates (Mira)']);
    expect(new Set(page.pushed.map(({ channel }) => channel))).toEqual(new Set(['briefing:event']));
    // There is one report per meeting. It says how the run went, but must not carry any text of
    // the meeting.
    const reports = events.filter(({ kind }) => kind === 'briefing');
    expect(reports).toHaveLength(2);
    expect(reports[0]).toMatchObject({ ok: true, hadBullets: true, numTurns: expect.any(Number) });
    expect(JSON.stringify(events)).not.toMatch(/duplicates|Order service/);

    // The first run has stored both briefings, so the second must send them with the list and ask
    // no model.
    const asked = models[provider].requests.length;
    page.pushed.length = 0;
    expect(await run()).toEqual({ ok: true });
    expect(feedEvents().map(({ type }) => type)).toEqual(['events', 'complete']);
    expect(models[provider].requests).toHaveLength(asked);
  },
);

test('two requests at the same time pay for a briefing once', async () => {
  const { run, events } = openPage('google', ['One-to-one with Henrik']);
  // Each request builds a feed and a cache object of its own. What they share are the attempts
  // that belong to the user's database.
  await Promise.all([run(), run({ userId: 'mira', requestId: 'r2' })]);
  expect(events.filter(({ kind }) => kind === 'briefing')).toHaveLength(1);
});

test('what was delivered before a failure counts, and the failure is reported', async () => {
  const { run, feedEvents, events } = openPage('anthropic', ['One-to-one with Henrik']);
  const none = { context: [], recentActivity: [], keyItems: [], openThreads: [] };
  const args = { ...none, headsUp: ['Bring the numbers.'] };
  // The first answer delivers the briefing through the tool, and the next request fails. So the
  // run is reported as ok and with an error code at the same time.
  models.anthropic.script(
    anthropicStream(anthropicAnswer({ calls: [{ name: 'mcp__kelvo__emit_briefing', args }] })),
    anthropicFailures.outOfCredits(),
  );
  await run();
  expect(briefingsIn(feedEvents())['One-to-one with Henrik']?.[4]).toEqual(['Bring the numbers.']);
  expect(events.at(-1)).toMatchObject({ kind: 'briefing', ok: true, errorCode: 'CREDITS' });
});

test.each([
  ['google', 50_000, geminiAnswer],
  ['openai', 190_000, openaiAnswer],
] as const)('a slow model on %s has time to finish', async (provider, tookMs, answer) => {
  holdTimers();
  const { run, feedEvents } = openPage(provider, ['One-to-one with Henrik']);
  const look = { name: 'get_upcoming_meetings', args: {} };
  const emit = { name: 'emit_briefing', args: { headsUp: ['Bring the numbers.'] } };
  // Each answer moves the held clock before it returns, so a time limit that falls due meanwhile
  // fires during the request. Three answers take 150 seconds on google and 570 on openai.
  models[provider].script(
    ...[look, look, emit].map((call) => () => {
      vi.advanceTimersByTime(tookMs);
      return answer({ calls: [call] });
    }),
  );
  await run();
  expect(briefingsIn(feedEvents())['One-to-one with Henrik']?.[4]).toEqual(['Bring the numbers.']);
});

test('a model that delivers an empty briefing gets it back, and delivers a better one', async () => {
  const { run, feedEvents } = openPage('google', ['One-to-one with Henrik']);
  // Only the first answer is scripted; the later ones come from briefingAnswers. A briefing
  // without bullets would fail the length check below.
  models.google.script(geminiAnswer({ calls: [{ name: 'emit_briefing', args: { context: [] } }] }));
  await run();
  expect(briefingsIn(feedEvents())['One-to-one with Henrik']).toHaveLength(5);
});

test('without a key or a user, no model is asked', async () => {
  const { run, feedEvents, events, keys } = openPage('google');
  keys.google = '';
  // Both requests are refused before the feed starts, this one by the handler and the next by the
  // manager, so nothing is pushed.
  expect(await run({ requestId: 'r' })).toEqual({ ok: false, error: 'userId required' });
  expect(await run({ requestId: 'r', userId: 'tomas' })).toEqual({
    ok: false,
    error: 'no user tomas',
  });
  expect(feedEvents()).toEqual([]);
  // A missing key doesn't fail the request: the list is still sent, no meeting gets any bullets,
  // and the reason is found in the reports.
  expect(await run()).toEqual({ ok: true });
  expect(briefingsIn(feedEvents())).toEqual({});
  expect(events).toMatchObject([{ errorCode: 'NO_KEY' }, { errorCode: 'NO_KEY' }]);
  expect(models.google.requests).toEqual([]);
});
