import { expect, test, vi } from 'vitest';

import { holdTimers } from '../shared/testTimers.ts';
import { createStops } from './stopOrder.ts';

test('parts are stopped once, in order, even if one of them fails', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const stopped: string[] = [];
  const stops = createStops();
  stops.set('updateChecks', () => void stopped.push('updateChecks'));
  stops.set('codingAgent', () => void stopped.push('codingAgent'));
  stops.set('mobilePublisher', () => {
    throw new Error('stuck');
  });
  stops.set('browserExtension', () => void stopped.push('browserExtension'));
  stops.run();
  stops.run();
  expect(stopped).toEqual(['browserExtension', 'codingAgent', 'updateChecks']);
  expect(warn).toHaveBeenCalledTimes(1);
  warn.mockRestore();
});

test('the program waits for what is ending, but not forever', async () => {
  holdTimers();
  const stops = createStops();
  let end = (): void => undefined;
  stops.set('codingAgent', () => new Promise((resolve) => (end = resolve)));
  stops.run();
  stops.run();
  const isOver = vi.fn();
  void stops.ending()?.then(isOver);
  await vi.advanceTimersByTimeAsync(9_000);
  expect(isOver).not.toHaveBeenCalled();
  await vi.advanceTimersByTimeAsync(1_000);
  expect(isOver).toHaveBeenCalled();
  expect(stops.ending()).toBeUndefined();

  stops.set('codingAgent', () => new Promise((resolve) => (end = resolve)));
  stops.run();
  end();
  await stops.ending();
  expect(stops.ending()).toBeUndefined();
});
