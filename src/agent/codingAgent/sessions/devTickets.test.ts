/*
 * Runs the ticket source against text held in memory, which the test swaps between calls.
 */
import { expect, test } from 'vitest';

import { devTicketSource } from './devTickets.ts';

test('trial tickets are read again each time, and never in a packaged build', async () => {
  let content = '{ "QPX-1": { "summary": "Footer" } }';
  const source = (isPackaged: boolean, path?: string) =>
    devTicketSource(isPackaged, path, () => Promise.resolve(content));
  expect([source(true, '/t.json'), source(false, ''), source(false)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
  const fetchTicket = source(false, '/t.json')!;
  // Fields that the file leaves out come back empty, not undefined.
  const ticket = { key: 'QPX-1', summary: 'Footer', description: '', comments: [] };
  expect(await fetchTicket('QPX-1')).toEqual({ ok: true, ticket });
  // Every object inherits `toString`, so this passes only while the lookup is limited to own keys.
  expect(await fetchTicket('toString')).toMatchObject({
    ok: false,
    error: "Couldn't find toString in the dev ticket file.",
  });
  content = '{';
  await expect(fetchTicket('QPX-1')).rejects.toThrow("isn't JSON");
});
