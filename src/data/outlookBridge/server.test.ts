/*
 * Runs the bridge on a real loopback port in front of a fake calendar, and checks its replies over
 * HTTP. The fake hands each call's arguments to a function of the test, which either returns them,
 * so that the reply shows which days were asked for, or throws, to show how a failure is answered.
 */
import type { AddressInfo } from 'node:net';

import { afterEach, expect, it, vi } from 'vitest';

import type { CalendarService } from './calendarService.ts';
import { createOutlookBridge } from './server.ts';

afterEach(() => vi.restoreAllMocks());

/** Serves a calendar that answers with the arguments of the call. */
async function serve(read: (...asked: unknown[]) => unknown) {
  // These methods are async, so an error thrown by the test's function arrives as a rejected
  // promise.
  const calendar = {
    listToday: async () => read('today'),
    listRange: async (...days: number[]) => read(...days),
    freeBusy: async (days: number) => read(days),
  } as unknown as CalendarService;
  const server = createOutlookBridge(calendar).create();
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const { port } = server.address() as AddressInfo;
  return {
    stop: () => server.close(),
    async get(path: string, headers: Record<string, string> = {}) {
      const reply = await fetch(`http://127.0.0.1:${port}/api/${path}`, { headers });
      return [reply.status, await reply.json()];
    },
  };
}

it('reads the requested days', async () => {
  const { get, stop } = await serve((...asked) => asked);
  // An end that is not after the start becomes the day after it, so 3 and 2 give 3 and 4. Text
  // after a number is ignored, and "abc" or 0 gives the default of 7.
  for (const [path, json] of [
    ['health', { status: 'ok', service: 'outlook-bridge', platform: process.platform }],
    ['calendar/today', { events: ['today'] }],
    ['calendar/range', { events: [0, 7] }],
    ['calendar/range?startDays=3&endDays=2', { events: [3, 4] }],
    ['calendar/range?startDays=-2x&endDays=abc', { events: [-2, 7] }],
    ['calendar/freebusy?days=0', { busy: [7] }],
    ['calendar/freebusy?days=-1', { busy: [-1] }],
  ] as const) {
    expect(await get(path), path).toEqual([200, json]);
  }
  expect(await get('calendar')).toMatchObject([404, { error: { code: 'NOT_FOUND' } }]);
  const elsewhere = { origin: 'https://elsewhere.example' };
  expect(await get('health', elsewhere)).toMatchObject([403, { error: { code: 'CORS_ERROR' } }]);
  stop();
});

// The first message contains both error codes, and the missing permission has to win. The last
// column is the number of lines logged.
it.each([
  ['not running (-600), Not authorized (-1743)', 403, 'OUTLOOK_PERMISSION_REQUIRED', 0],
  ['Application isn’t running. (-600)', 503, 'OUTLOOK_NOT_RUNNING', 0],
  ['osascript failed (timeout)', 500, 'CALENDAR_ERROR', 1],
])('answers "%s" with status %i', async (message, status, code, lines) => {
  const logged = vi.spyOn(console, 'error').mockReturnValue();
  const { get, stop } = await serve(() => {
    throw new Error(message);
  });
  expect(await get('calendar/today')).toMatchObject([status, { error: { code } }]);
  expect(logged).toHaveBeenCalledTimes(lines);
  stop();
});
