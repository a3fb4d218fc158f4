/*
 * Tests that one run keeps the turn through several requests until it ends, and that ending a
 * waiting run releases it too.
 */
import { expect, test, vi } from 'vitest';

import { holdTimers } from '../../../shared/testTimers.ts';
import { createLaterRun, noteRateLimit } from './laterRuns.ts';

test('once the vendor limits requests, runs for later take turns and leave room for the meeting', async () => {
  holdTimers();
  const [first, second, third] = Array.from({ length: 3 }, () => createLaterRun('openai'));
  const sent: string[] = [];
  const send = async (name: string, run = first) => {
    await run?.turn();
    sent.push(name);
  };
  await Promise.all([send('1a'), send('2a', second)]);
  noteRateLimit('openai');

  // The limit covers 12 s of `Date.now()`, while the waits follow the timers. The order below
  // needs that clock to stay within the limit.
  const later = [send('1b'), send('2b', second), send('3a', third)];
  await vi.advanceTimersByTimeAsync(30_000);
  void send('1c');
  await vi.advanceTimersByTimeAsync(30_000);
  expect(sent).toEqual(['1a', '2a', '1b', '1c']);

  // Frees the turn: the third run takes it at its next check, within a second, and sends 12 s
  // later.
  first?.end();
  // It failed while it was waiting.
  second?.end();
  await vi.advanceTimersByTimeAsync(30_000);
  await Promise.all(later);
  expect(sent.slice(4).toSorted()).toEqual(['2b', '3a']);
  third?.end();
});
