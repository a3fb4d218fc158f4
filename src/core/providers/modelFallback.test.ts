/*
 * Checks when a run changes to its fallback model and what is reported about it. The attempts are
 * plain functions that resolve or reject, so no provider is involved, and the state object is
 * passed in to show what a run remembers between calls. The last test covers the telemetry event
 * alone.
 */
import { expect, test, vi } from 'vitest';

import type { ProviderId } from '../../models/providerIds.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import {
  callWithModelFallback,
  makeModelFallbackLogger,
  newModelFallbackState,
} from './modelFallback.ts';

const unknownModel = Object.assign(new Error('no such model'), { status: 404 });
const rateLimited = Object.assign(new Error('slow down'), { status: 429 });

test('a run switches to the fallback model once, on whichever call the model is rejected', async () => {
  const state = newModelFallbackState('pushed');
  const onFallback = vi.fn();
  const call = (attempt: (model: string) => Promise<string>) =>
    callWithModelFallback(attempt, {
      state,
      fallbackModel: 'built-in',
      provider: 'google',
      onFallback,
    });
  // A successful call leaves the state alone, so a later call can still switch.
  expect(await call(async (model) => model)).toBe('pushed');
  const refusing = async (model: string) => {
    if (model === 'pushed') throw unknownModel;
    return model;
  };
  expect(await call(refusing)).toBe('built-in');
  expect(state).toEqual({ activeModel: 'built-in', fellBack: true });
  // The run has already switched, so the same failure now goes to the caller, and `onFallback`
  // isn't called again.
  await expect(call(() => Promise.reject(unknownModel))).rejects.toBe(unknownModel);
  expect(onFallback.mock.calls).toEqual([['pushed', 'built-in']]);
});

// Each row breaks one condition for switching: a fallback exists, it differs from the refused
// model, and the failure means an unknown model for that provider.
test.each<[string, ProviderId, Error, string | undefined]>([
  ['no fallback model', 'openai', unknownModel, undefined],
  ['the same fallback model', 'local', unknownModel, 'pushed'],
  ['another failure', 'google', rateLimited, 'built-in'],
  ['a status that only the OpenAI API has', 'anthropic', unknownModel, 'built-in'],
])('with %s, the failure is thrown unchanged', async (_name, provider, failure, fallbackModel) => {
  const state = newModelFallbackState('pushed');
  const attempt = vi.fn(() => Promise.reject(failure));
  await expect(callWithModelFallback(attempt, { state, fallbackModel, provider })).rejects.toBe(
    failure,
  );
  expect(attempt).toHaveBeenCalledTimes(1);
  expect(state).toEqual(newModelFallbackState('pushed'));
});

test('the event names only the models', async () => {
  const events: TelemetryEvent[] = [];
  const telemetry = { emit: async (event: TelemetryEvent) => void events.push(event) };
  // An undefined model stands for the default one and is reported as null.
  await makeModelFallbackLogger({ provider: 'anthropic', telemetry })(undefined, 'built-in');
  expect(events).toEqual([
    { kind: 'model_fallback', provider: 'anthropic', fromModel: null, toModel: 'built-in' },
  ]);
});
