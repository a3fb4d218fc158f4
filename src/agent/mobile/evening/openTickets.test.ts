/*
 * Runs the fetcher from `openTickets.ts` against a fake tracker, with a fixed clock and a very
 * short timeout. The `fetcher` helper wires the fakes together and hands back the search mock too,
 * so that a test can check whether the tracker was asked at all. One test covers the shape of a
 * good result, the other the ways to end up with `undefined`.
 */
import { expect, test, vi } from 'vitest';

import type { JiraService } from '../../../core/connectors/clients/jira.ts';
import { createMyOpenTicketsFetcher } from './openTickets.ts';

const CREDS = JSON.stringify({ apiKey: 'k', serviceUrl: 'shop', serviceEmail: 'mira@shop' });
const NOW = new Date('2026-07-02T00:00:00.000Z');

type Tickets = Awaited<ReturnType<JiraService['searchTickets']>>['tickets'];

/**
 * Passing null for `stored` plays an account without saved credentials. The short timeout lets the
 * hanging case end after about 20 ms instead of the default 8 seconds.
 */
function fetcher(search: () => Promise<Tickets>, stored: string | null = CREDS) {
  const searchTickets = vi.fn(async () => ({ total: 0, tickets: await search() }));
  const fetch = createMyOpenTicketsFetcher({
    jira: { searchTickets },
    keyStore: { get: () => stored },
    timeoutMs: 20,
    now: () => NOW,
  });
  return { searchTickets, fetch };
}

const ticket = (key: string, updatedAt?: string) => ({
  key,
  summary: 's',
  status: 'Open',
  url: `https://shop.example/browse/${key}`,
  assignee: null,
  updatedAt,
});

test('the first fifteen tickets are listed with their last change in UTC', async () => {
  const times = [
    '2026-07-01T10:20:30.000+1000',
    '2026-07-01T10:20:30.000Z',
    'some time',
    undefined,
  ];
  // Indexes from 4 up read past the end of `times`, so those tickets have no date either.
  const tickets = Array.from({ length: 20 }, (_, index) => ticket(`T-${index}`, times[index]));
  const found = await fetcher(async () => tickets).fetch();
  expect(found?.map(({ key }) => key)).toEqual(tickets.slice(0, 15).map(({ key }) => key));
  expect(found?.slice(0, 4).map(({ updatedAt }) => updatedAt)).toEqual([
    '2026-07-01T00:20:30.000Z',
    '2026-07-01T10:20:30.000Z',
    NOW.toISOString(),
    NOW.toISOString(),
  ]);
});

test('a tracker that fails, hangs or isn’t connected returns none', async () => {
  const failing = fetcher(() => Promise.reject(new Error('JIRA API error: 500')));
  const hanging = fetcher(() => new Promise(() => undefined));
  const unconnected = fetcher(async () => [ticket('T-1')], null);
  for (const { fetch } of [failing, hanging, unconnected]) expect(await fetch()).toBeUndefined();
  expect(unconnected.searchTickets).not.toHaveBeenCalled();
});
