/*
 * Checks cost estimates against exact dollar amounts, first from the built-in prices, then with an
 * overlay pushed over them. The overlay is state of the pricing module that each estimate reads
 * first, so it is cleared after each test.
 */
import { afterEach, expect, test } from 'vitest';

import {
  type ToolLoopUsage,
  estimateCostUsd,
  hasCompiledPricing,
  setPricingOverlay,
} from './pricing.ts';

afterEach(() => setPricingOverlay(undefined));

const usage = (inputTokens: number, outputTokens = 0, more: Partial<ToolLoopUsage> = {}) => ({
  inputTokens,
  outputTokens,
  ...more,
});

// Cached tokens count towards the size of a prompt: 150,000 fresh and 60,000 cached make 210,000,
// above the threshold of 200,000, so both parts take the large rates: 0.6 + 0.024 = 0.624. Audio
// is capped at the input, so 12,000 audio tokens of 10,000 cost 0.01.
test.each<[string, string, ToolLoopUsage, number | undefined]>([
  ['anthropic', 'claude-haiku-4-5', usage(1000, 500), 0.0035],
  ['anthropic', 'claude-haiku-4-5', usage(1, 1), 0.000006],
  ['anthropic', 'claude-haiku-4-5', usage(0, 0, { cacheReadInputTokens: 1000 }), 0.0001],
  ['anthropic', 'claude-sonnet-4-6', usage(0, 0, { cacheCreationInputTokens: 1000 }), 0.00375],
  ['openai', 'gpt-5.4', usage(0, 0, { cacheCreationInputTokens: 1000 }), 0],
  ['openai', 'gpt-5.4', usage(2000, 1000, { cacheReadInputTokens: 500 }), 0.020125],
  [
    'google',
    'gemini-2.5-flash-native-audio-preview-12-2025',
    usage(0, 0, { cacheReadInputTokens: 1000 }),
    0.001,
  ],
  ['google', 'gemini-3.7-flash', usage(0, 100, { reasoningTokens: 2900 }), 0.01125],
  ['google', 'gemini-3-flash-preview', usage(10_000, 0, { audioInputTokens: 8000 }), 0.009],
  ['google', 'gemini-3-flash-preview', usage(10_000, 0, { audioInputTokens: 12_000 }), 0.01],
  ['google', 'gemini-3.6-flash', usage(10_000, 0, { audioInputTokens: 8000 }), 0.0075],
  ['google', 'gemini-3.1-pro-preview', usage(200_000), 0.4],
  ['google', 'gemini-3.1-pro-preview', usage(200_001), 0.800004],
  ['google', 'gemini-3.1-pro-preview', usage(150_000, 0, { cacheReadInputTokens: 60_000 }), 0.624],
  ['google', 'gemini-99-ultra', usage(1), undefined],
  ['local', 'gemma-4-12b', usage(1), undefined],
  ['toString', 'length', usage(1), undefined],
])('%s %s %j costs %d', (provider, model, used, expected) => {
  expect(estimateCostUsd(provider, model, used)).toBe(expected);
});

test('a pushed price replaces the whole built-in row', () => {
  setPricingOverlay({
    google: {
      'gemini-3.5-flash': { inputPerMTok: 3, outputPerMTok: 10 },
      'gemini-3.1-pro-preview': { inputPerMTok: 2.5, outputPerMTok: 15 },
      'gemini-new': { inputPerMTok: 1, outputPerMTok: 1 },
    },
  });
  expect(estimateCostUsd('google', 'gemini-3.5-flash', usage(1000, 200))).toBe(0.005);
  // The pushed row has no cached rate, so cache reads cost its input rate of 3, not the built-in
  // 0.15.
  expect(
    estimateCostUsd('google', 'gemini-3.5-flash', usage(0, 0, { cacheReadInputTokens: 1000 })),
  ).toBe(0.003);
  // The built-in threshold is gone with its row: a million tokens cost 2.5, not the large rate of
  // 4.
  expect(estimateCostUsd('google', 'gemini-3.1-pro-preview', usage(1_000_000))).toBe(2.5);
  expect(estimateCostUsd('google', 'gemini-new', usage(1_000_000))).toBe(1);
  expect(hasCompiledPricing('google', 'gemini-new')).toBe(false);
  setPricingOverlay({});
  // An overlay without the model falls back to the built-in row: 0.0015 + 0.0018.
  expect(estimateCostUsd('google', 'gemini-3.5-flash', usage(1000, 200))).toBe(0.0033);
});
