import { MODELS, type PriceRow } from './modelTable.ts';

/** Maps providers to model ids to prices. */
export type PriceTable = Readonly<Record<string, Readonly<Record<string, PriceRow>>>>;

const pricesOf = (models: Readonly<Record<string, { readonly price: PriceRow }>>) =>
  Object.fromEntries(Object.entries(models).map(([id, { price }]) => [id, price]));

/** The built-in prices. Local models cost nothing. */
export const PRICING: PriceTable = {
  anthropic: pricesOf(MODELS.anthropic),
  openai: pricesOf(MODELS.openai),
  google: pricesOf(MODELS.google),
};

let overlay: PriceTable | undefined;

/** Makes the prices of the signed configuration override the built-in ones. Undefined removes them. */
export function setPricingOverlay(prices: PriceTable | undefined): void {
  overlay = prices;
}

/** Returns whether the built-in table has a price for the model. */
export function hasCompiledPricing(provider: string, model: string): boolean {
  return priceIn(PRICING, provider, model) !== undefined;
}

/** Returns whether `estimateCostUsd` knows the price of the model. */
export function hasPrice(provider: string, model: string): boolean {
  return estimateCostUsd(provider, model, { inputTokens: 0, outputTokens: 0 }) !== undefined;
}

/** The token usage of a call or a run, from which costs are calculated. */
export interface ToolLoopUsage {
  /** Input billed at the normal rate, without tokens read from a cache. */
  inputTokens: number;
  /** Output without the tokens counted as reasoning. */
  outputTokens: number;
  cacheReadInputTokens?: number;
  /** Only for Anthropic. */
  cacheCreationInputTokens?: number;
  /** Gemini's thinking, which is billed as output. Missing if 0. */
  reasoningTokens?: number;
  /** The part of `inputTokens` that was audio. Missing if 0. */
  audioInputTokens?: number;
}

/** Returns the sum of two requests or runs. `one` is undefined before the first. */
export function sumOfUsage(one: ToolLoopUsage | undefined, other: ToolLoopUsage): ToolLoopUsage {
  const sum = { ...other };
  for (const [field, tokens] of Object.entries(one ?? {}) as [keyof ToolLoopUsage, number][]) {
    sum[field] = (sum[field] ?? 0) + tokens;
  }
  return sum;
}

const M = 1_000_000;
const ANTHROPIC_CACHE_WRITE_FACTOR = 1.25;

/**
 * Returns the cost in US dollars, rounded to six decimals, or undefined for a model without a price.
 * Never guesses.
 */
export function estimateCostUsd(
  provider: string,
  model: string,
  usage: ToolLoopUsage,
): number | undefined {
  const price = priceIn(overlay, provider, model) ?? priceIn(PRICING, provider, model);
  if (!price) return undefined;
  const { inputTokens, outputTokens } = usage;
  const cacheReads = usage.cacheReadInputTokens ?? 0;
  const isLarge = inputTokens + cacheReads > (price.largePromptThresholdTok ?? Infinity);
  const rates = (isLarge ? price.largePrompt : undefined) ?? price;
  const audioRate = price.audioInputPerMTok;
  const audio = audioRate === undefined ? 0 : Math.min(usage.audioInputTokens ?? 0, inputTokens);
  // Sums of fractions depend on their order, and stored estimates were calculated in this one.
  let cost = (audio / M) * (audioRate ?? 0);
  cost += ((inputTokens - audio) / M) * rates.inputPerMTok;
  cost += (outputTokens / M) * rates.outputPerMTok;
  cost += ((usage.reasoningTokens ?? 0) / M) * rates.outputPerMTok;
  cost += (cacheReads / M) * (rates.cachedInputPerMTok ?? rates.inputPerMTok);
  if (provider === 'anthropic') {
    const cacheWrites = usage.cacheCreationInputTokens ?? 0;
    cost += (cacheWrites / M) * rates.inputPerMTok * ANTHROPIC_CACHE_WRITE_FACTOR;
  }
  return Math.round(cost * M) / M;
}

function priceIn(
  table: PriceTable | undefined,
  provider: string,
  model: string,
): PriceRow | undefined {
  const models = table && Object.hasOwn(table, provider) ? table[provider] : undefined;
  return models && Object.hasOwn(models, model) ? models[model] : undefined;
}
