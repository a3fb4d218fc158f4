/*
 * Checks that the two limits share one count of running children, in which work for later may fill
 * only five slots.
 */
import { expect, test } from 'vitest';

import { takeChildSlot } from './childSlots.ts';

test('work for later waits, but never a run that somebody is waiting for', async () => {
  const started: string[] = [];
  const take = async (name: string, isForLater: boolean) => {
    const releaseSlot = await takeChildSlot(isForLater);
    started.push(name);
    return releaseSlot;
  };
  const briefings = ['b1', 'b2', 'b3', 'b4', 'b5', 'b6', 'b7'].map((name) => take(name, true));
  const endChat = await take('chat', false);
  expect(started).toEqual(['b1', 'b2', 'b3', 'b4', 'b5', 'chat']);
  // Six run, so ending b1 leaves five, which is still b6's limit. Ending the chat leaves four, and
  // b6 may start.
  (await briefings[0])?.();
  await Promise.resolve();
  expect(started).not.toContain('b6');
  endChat();
  for (const briefing of briefings.slice(1)) (await briefing)();
  expect(started).toEqual(['b1', 'b2', 'b3', 'b4', 'b5', 'chat', 'b6', 'b7']);
});
