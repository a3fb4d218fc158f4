import { MODELS, type PriceRow } from './modelTable.ts';

/** Provider to model id to price. */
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

/** Puts the prices of the signed configuration above the built-in ones; none removes them. */
export function setPricingOverlay(prices: PriceTable | undefined): void {
  overlay = prices;
}

/** Whether the built-in table alone prices the model. */
export function hasCompiledPricing(provider: string, model: string): boolean {
  return priceIn(PRICING, provider, model) !== undefined;
}

/** Whether `estimateCostUsd` can tell what the model costs. */
export function hasPrice(provider: string, model: string): boolean {
  return estimateCostUsd(provider, model, { inputTokens: 0, outputTokens: 0 }) !== undefined;
}

/** Token usage of one call or one run: what prices are computed from. */
export interface ToolLoopUsage {
  /** Input billed at the plain rate: cache reads are not in it. */
  inputTokens: number;
  /** Output without the tokens counted as reasoning. */
  outputTokens: number;
  cacheReadInputTokens?: number;
  /** Anthropic only. */
  cacheCreationInputTokens?: number;
  /** Gemini's thinking, billed as output. Present only above 0. */
  reasoningTokens?: number;
  /** The part of `inputTokens` that was audio. Present only above 0. */
  audioInputTokens?: number;
}

const M = 1_000_000;
const ANTHROPIC_CACHE_WRITE_FACTOR = 1.25;

/** The usage in US dollars, to six places, or none for a model without a price: never a guess. */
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
  // Sums of fractions depend on their order: this one is what stored estimates were made with.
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
