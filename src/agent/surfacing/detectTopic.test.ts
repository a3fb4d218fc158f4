/*
 * Feeds made-up model answers to `detectSurfacingTopic` through a fake `complete`, so no model is
 * called. The table covers how an answer turns into a verdict, and the next test captures the
 * calls themselves to check what they ask for. The last table covers the thinking budget, where a
 * tunable stands behind the environment value.
 */
import { afterEach, expect, test } from 'vitest';

import type { CompletionCall } from '../../core/providers/contracts.ts';
import { setTunablesOverlay } from '../../data/config/tunables.ts';
import { resolveDetectThinkingBudget } from './detectComplete.ts';
import { detectSurfacingTopic } from './detectTopic.ts';

// The overlay outlives the test that sets it, so the 900 tokens or the budget of 64 would
// otherwise still apply to whatever runs next.
afterEach(() => setTunablesOverlay(undefined));

/**
 * The spaces around the topic show that it gets trimmed, and the absent materiality shows the
 * default, "medium".
 */
const found = { detected: true, topic: ' JWKS caching ', type: 'context', triggerPhrase: 'cache' };
const nothing = { detected: false };

test.each<[string, unknown, object]>([
  [
    'fields that weren’t judged are left out',
    found,
    { ...found, topic: 'JWKS caching', materiality: 'medium' },
  ],
  [
    'fields of the wrong type are left out',
    {
      detected: true,
      topic: 'a',
      type: 'x',
      materiality: 'HIGH',
      affectsUser: 'yes',
      directedQuestion: ' ',
    },
    { detected: true, topic: 'a', materiality: 'medium' },
  ],
  [
    'a question alone isn’t a topic',
    { detected: false, topic: 'a', materiality: 'high', directedQuestion: 'Can we ship?' },
    { detected: false, topic: 'a' },
  ],
  ['a blank topic doesn’t count', { ...found, topic: ' ' }, nothing],
  ['"true" isn’t true', { ...found, detected: 'true' }, { ...nothing, topic: 'JWKS caching' }],
  ['prose', 'I see a topic here.', nothing],
  ['a fenced answer', `\`\`\`json\n${JSON.stringify(found)}\n\`\`\``, nothing],
  ['a list', [found], nothing],
])('%s', async (_name, answer, verdict) => {
  // Strings go out unencoded, so the prose and the fenced block reach the parser just as a model
  // would write them.
  const complete = async () => (typeof answer === 'string' ? answer : JSON.stringify(answer));
  expect(await detectSurfacingTopic({ transcriptWindow: '' }, { complete })).toEqual(verdict);
});

test('a long question fits into the answer, and the limit can be raised', async () => {
  const calls: CompletionCall[] = [];
  const complete = async (call: CompletionCall) => (calls.push(call), '{}');
  await detectSurfacingTopic({ transcriptWindow: '' }, { complete });
  setTunablesOverlay({ surfacingDetect: { maxTokens: 900 } });
  await detectSurfacingTopic({ transcriptWindow: '' }, { complete, systemPrompt: '' });
  // An empty system prompt has to arrive as it is: only undefined selects the built-in text.
  expect(calls).toMatchObject([{ maxTokens: 600 }, { maxTokens: 900, system: '' }]);
});

// Undefined and blank values fall back to the tunable's 64. Other text counts by its leading
// number, so "12abc" gives 12, and "on", which has none, gives 0 instead of 64.
test.each([
  [undefined, 64],
  [' ', 64],
  ['-1', -1],
  ['12abc', 12],
  ['on', 0],
])('reads the thinking budget %j as %i', (value, budget) => {
  setTunablesOverlay({ surfacingDetect: { thinkingBudget: 64 } });
  expect(resolveDetectThinkingBudget({ KELVO_DETECT_THINKING_BUDGET: value })).toBe(budget);
});
