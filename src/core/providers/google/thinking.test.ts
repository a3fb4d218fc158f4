/*
 * Pins how a numeric budget is translated for each model, and how the environment variable and the
 * pushed value combine.
 */
import { expect, test } from 'vitest';

import { buildThinkingConfig, resolveGatherThinkingBudget } from './thinking.ts';

// For models that take levels, 0 gives the lowest level they allow and any other budget, -1
// included, the next one up: 'low' becomes 'medium' for gemini-3.7-flash.
test.each([
  ['gemini-3.5-flash', 0, { thinkingBudget: 0 }],
  ['gemini-3-flash-preview', -1, { thinkingBudget: -1 }],
  ['gemini-3.8-flash', 0, { thinkingBudget: 0 }],
  ['Gemini-3.6-flash', 0, { thinkingBudget: 0 }],
  ['gemini-3.5-flash-lite', 0, { thinkingLevel: 'minimal' }],
  ['gemini-3.6-flash', 0, { thinkingLevel: 'minimal' }],
  ['gemini-3.6-flash', 1024, { thinkingLevel: 'low' }],
  ['gemini-3.6-flash', -1, { thinkingLevel: 'low' }],
  ['gemini-3.7-flash', 0, { thinkingLevel: 'low' }],
  ['gemini-3.7-flash', 1, { thinkingLevel: 'medium' }],
  ['gemini-3.6-next', 0, { thinkingLevel: 'minimal' }],
  ['gemini-3.7-next', 0, { thinkingLevel: 'low' }],
])('limits the thinking of %s with a budget of %i', (model, budget, setting) => {
  expect(buildThinkingConfig(model, budget)).toEqual(setting);
});

// Blank text counts as unset, so the pushed value applies, even -1. The same -1 in the variable is
// invalid and gives 0.
test.each([
  [undefined, undefined, 0],
  ['  ', 512, 512],
  ['', -1, -1],
  [' Default ', 512, undefined],
  ['0', 512, 0],
  ['2.9', 512, 2],
  ['1e3', undefined, 1000],
  ['-1', 512, 0],
  ['12abc', 512, 0],
  ['Infinity', 512, 0],
])('with the variable %j and the pushed value %j, the budget is %j', (text, pushed, budget) => {
  expect(resolveGatherThinkingBudget({ KELVO_GATHER_THINKING_BUDGET: text }, pushed)).toBe(budget);
});
