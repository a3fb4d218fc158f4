import { expect, test, vi } from 'vitest';

import { createStops } from './stopOrder.ts';

test('parts are stopped once, in order, even if one of them fails', () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const stopped: string[] = [];
  const stops = createStops();
  stops.set('updateChecks', () => stopped.push('updateChecks'));
  stops.set('codingAgent', () => stopped.push('codingAgent'));
  stops.set('mobilePublisher', () => {
    throw new Error('stuck');
  });
  stops.set('browserExtension', () => stopped.push('browserExtension'));
  stops.run();
  stops.run();
  expect(stopped).toEqual(['browserExtension', 'codingAgent', 'updateChecks']);
  expect(warn).toHaveBeenCalledTimes(1);
  warn.mockRestore();
});
