import { expect, test, vi } from 'vitest';

import { createTokenHolder } from './tokenHolder.ts';

test('each token is told to every listener in turn, and none to nobody', () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  const holder = createTokenHolder('from-the-environment');
  expect(holder.getToken()).toBe('from-the-environment');
  const heard: string[] = [];
  holder.addListener(() => heard.push(`first ${holder.getToken()}`));
  holder.addListener(() => {
    throw new Error('down');
  });
  holder.addListener(() => heard.push('last'));

  holder.setToken('t1');
  holder.setToken('t1');
  expect(heard).toEqual(['first t1', 'last', 'first t1', 'last']);
  expect(error.mock.calls[0]).toEqual(['[KELVO Desktop] auth-token listener failed:', 'down']);

  holder.setToken('');
  expect(holder.getToken()).toBeUndefined();
  expect(heard).toHaveLength(4);
  error.mockRestore();
});
