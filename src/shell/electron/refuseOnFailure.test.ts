/*
 * Checks that a capture request is refused when the handler rejects, and that a successful
 * handler's answer arrives unchanged.
 */
import type { DisplayMediaRequestHandlerHandlerRequest } from 'electron';
import { expect, test, vi } from 'vitest';

import { refuseOnFailure } from './refuseOnFailure.ts';

test('a page that wants to capture the screen gets an answer even if there is none', async () => {
  const request = {} as DisplayMediaRequestHandlerHandlerRequest;
  const answer = vi.fn();
  const failing = vi.fn().mockRejectedValue(new Error('No sources found'));
  refuseOnFailure(failing)?.(request, answer);
  // The refusal follows a rejected promise, so it comes later; the answer below comes during the
  // call.
  await vi.waitFor(() => expect(answer.mock.calls).toEqual([[null]]));

  refuseOnFailure((_request, reply) => reply({ audio: 'loopback' }))?.(request, answer);
  expect(answer).toHaveBeenLastCalledWith({ audio: 'loopback' });
});
