/*
 * Checks that three holders for later fill their share while a chat still gets in at once, and
 * that `b4` stays out until the chat has ended too.
 */
import { expect, test } from 'vitest';

import { takeChildSlot } from './childSlots.ts';

test('what is prepared for later waits; whoever waits for an answer does not', async () => {
  const started: string[] = [];
  const take = async (name: string, isForLater: boolean) => {
    const giveBack = await takeChildSlot(isForLater);
    started.push(name);
    return giveBack;
  };
  const briefings = ['b1', 'b2', 'b3', 'b4', 'b5'].map((name) => take(name, true));
  const endChat = await take('chat', false);
  expect(started).toEqual(['b1', 'b2', 'b3', 'chat']);
  (await briefings[0])?.();
  // Gives `b4` a chance to start, so that its absence means something.
  await Promise.resolve();
  expect(started).not.toContain('b4');
  endChat();
  (await briefings[3])?.();
  (await briefings[4])?.();
  expect(started).toEqual(['b1', 'b2', 'b3', 'chat', 'b4', 'b5']);
  (await briefings[1])?.();
  (await briefings[2])?.();
});
