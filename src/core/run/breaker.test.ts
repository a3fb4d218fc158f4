/*
 * Drives the breaker with fake tools that answer with fixed codes, and checks when a service is
 * switched off and when it is asked again. The first tests use one breaker for a sequence of calls
 * and look only at the tripped services. The later ones go through the slot, which decides whether
 * a call meets the breaker of the calls before it or a fresh one. How often the fake tool ran
 * shows whether a call was blocked.
 */
import { expect, test } from 'vitest';

import { textResult, testTool } from '../connectors/testTool.ts';
import { createCaptureBreakerSlot, createConnectorBreaker } from './breaker.ts';

/**
 * Calls tools one after the other, each answering with the given code, and returns which services are
 * then switched off.
 */
async function trippedAfter(...calls: readonly (readonly [string, string?])[]) {
  const breaker = createConnectorBreaker();
  for (const [name, errorCode] of calls) {
    const result = textResult('', errorCode === undefined ? {} : { errorCode, isError: true });
    // Each call wraps a new tool, so a streak can only build up because the breaker keeps it per
    // service, not per wrapped tool.
    await breaker.wrap(testTool(name, result).tool).execute({});
  }
  return breaker.stats().trippedServices;
}

// Two failures trip a service only if both count and both belong to it. A search's NOT_FOUND
// counts, and a short name and a prefixed one lead to the same service. Jira and Confluence reach
// a streak of one each, and read_file belongs to no service, so it is never wrapped.
test.each([
  [['search_jira', 'NOT_FOUND'], ['mcp__kelvo__get_jira_ticket', 'AUTH_FAILED'], ['jira']],
  [['web_search', 'RATE_LIMITED'], ['web_search', 'RATE_LIMITED'], ['brave']],
  [['search_jira', 'CONNECTOR_ERROR'], ['search_confluence', 'CONNECTOR_ERROR'], []],
  // A ticket that doesn't exist says nothing about the tracker.
  [['get_jira_ticket', 'NOT_FOUND'], ['get_jira_ticket', 'NOT_FOUND'], []],
  [['list_figma_frame_candidates', 'NOT_FOUND'], ['list_figma_frame_candidates', 'NOT_FOUND'], []],
  [['read_file', 'CONNECTOR_ERROR'], ['read_file', 'CONNECTOR_ERROR'], []],
] as const)(
  'after %j and then %j, the services switched off are %j',
  async (first, second, off) => {
    expect(await trippedAfter(first, second)).toEqual(off);
  },
);

test('only consecutive failures count; an unknown item neither counts nor interrupts them', async () => {
  const failed = ['search_jira', 'CONNECTOR_ERROR'] as const;
  // A success or a soft error sets the streak back, so it goes 1, 0, 1 and stays below the limit
  // of two. The ticket's NOT_FOUND leaves it alone: 1, 1, 2.
  expect(await trippedAfter(failed, ['search_jira'], failed)).toEqual([]);
  expect(await trippedAfter(failed, ['search_jira', 'BAD_QUERY'], failed)).toEqual([]);
  expect(await trippedAfter(failed, ['get_jira_ticket', 'NOT_FOUND'], failed)).toEqual(['jira']);
});

test('a service that is switched off is not asked again in that meeting', async () => {
  const slot = createCaptureBreakerSlot();
  const { tool, calls } = testTool('search_jira', textResult('', { errorCode: 'AUTH_FAILED' }));
  const call = () => slot.forMeeting('a').wrap(tool).execute({});
  await call();
  await call();
  expect(await call()).toEqual({
    content: [
      {
        type: 'text',
        text: 'JIRA is UNAVAILABLE for the rest of this meeting — 2 consecutive hard failures (the service is down or unreachable; this is NOT your query being wrong). Do NOT call jira tools again in this meeting; they will fail the same way. Answer from the sources you can still reach, and if something in JIRA matters, say plainly that it could not be reached — never imply it does not exist just because you could not look.',
      },
    ],
    ok: false,
    isError: true,
    errorCode: 'CONNECTOR_UNAVAILABLE',
    resultCount: 0,
  });
  // The third call was refused before it reached the tool.
  expect(calls()).toBe(2);
  expect(slot.forMeeting('a').stats()).toEqual({
    hardFailures: { jira: 2 },
    blocked: { jira: 1 },
    trippedServices: ['jira'],
  });
  // The slot holds a single breaker, so asking for another meeting discards the first one's, and
  // returning to "a" starts afresh.
  slot.forMeeting('b');
  expect(slot.forMeeting('a').stats().trippedServices).toEqual([]);
});

test('a service whose credentials were corrected is asked again in the same meeting', async () => {
  const slot = createCaptureBreakerSlot();
  const { tool, calls } = testTool('search_jira', textResult('', { errorCode: 'AUTH_FAILED' }));
  const callWith = (apiKey: string) => {
    const jira = JSON.stringify({ apiKey, serviceUrl: 'acme', serviceEmail: 'm@x' });
    const get = (service: string) => (service === 'jira' ? jira : null);
    return slot.forMeeting('a', { get }).wrap(tool).execute({});
  };
  // The first two calls trip jira, the third is blocked, and the new key brings a fresh breaker,
  // so the tool runs three times in four calls.
  for (const apiKey of ['expired', 'expired', 'expired', 'new']) await callWith(apiKey);
  expect(calls()).toBe(3);
});
