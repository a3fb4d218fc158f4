/*
 * Tests how a vendor's refusals slow runs for later, on a clock that only `pass` moves. `send`
 * notes a request once `turn` lets it through, so `sent` shows the order of release. Accounts
 * outlive a test, so each test needs its own provider.
 */
import { beforeEach, expect, test, vi } from 'vitest';

import type { ProviderId } from '../../../models/providerIds.ts';
import { holdTimers } from '../../../shared/testTimers.ts';
import { createLaterRun, noteAnswer, noteRateLimit } from './laterRuns.ts';

let now = Date.now();
beforeEach(() => {
  holdTimers();
  vi.spyOn(Date, 'now').mockImplementation(() => now);
});

/**
 * Moves clock and timers together by single seconds, so that a run checking the limit after a wait
 * sees the matching time.
 */
async function pass(seconds: number): Promise<void> {
  for (let second = 0; second < seconds; second += 1) {
    now += 1000;
    await vi.advanceTimersByTimeAsync(1000);
  }
}

function startRuns(provider: ProviderId) {
  const sent: string[] = [];
  const runs = Array.from({ length: 3 }, () => createLaterRun(provider));
  const send = async (name: string) => {
    await runs[Number(name[0])]?.turn();
    sent.push(name);
  };
  return { sent, runs, send };
}

test('once the vendor goes on refusing, runs for later take turns and leave room for the meeting', async () => {
  const { sent, runs, send } = startRuns('openai');
  await Promise.all([send('0a'), send('1a')]);
  noteRateLimit('openai');
  await pass(13);
  noteRateLimit('openai');

  // Run 0 takes the turn: 0b leaves after 12 s, and 0c, requested at 14 s, leaves at 26 s, ahead
  // of the waiting runs.
  const later = [send('0b'), send('1b'), send('2a')];
  await pass(14);
  void send('0c');
  await pass(60);
  expect(sent).toEqual(['0a', '1a', '0b', '0c']);

  runs[0]?.end();
  // It failed while it was waiting.
  runs[1]?.end();
  await pass(14);
  await Promise.all(later);
  expect(sent.slice(4).toSorted()).toEqual(['1b', '2a']);
  runs[2]?.end();
});

test('after a single refusal, all runs go on in a moment', async () => {
  const { sent, send } = startRuns('google');
  // These were on their way together.
  noteRateLimit('google');
  // Ignored, as 0 s have passed since the first. If it counted, the limit would last ten minutes
  // instead of 12 s.
  noteRateLimit('google');
  void ['0a', '1a', '2a'].map(send);
  await pass(11);
  expect(sent).toEqual([]);
  await pass(2);
  void ['0b', '1b', '2b'].map(send);
  await pass(1);
  expect(sent).toHaveLength(6);
});

test('an account that allows many requests isn’t treated like one that allows few', async () => {
  const { sent, send } = startRuns('anthropic');
  for (let answer = 0; answer < 50; answer += 1) noteAnswer('anthropic');
  noteRateLimit('anthropic');
  await pass(20);
  noteRateLimit('anthropic');
  // No timer moves here, so this would hang if a run had to wait.
  await Promise.all(['0a', '1a', '2a'].map(send));
  expect(sent).toHaveLength(3);
});
