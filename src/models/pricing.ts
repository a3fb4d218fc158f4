/** What one model costs, in US dollars for a million tokens. */
export interface PriceRow {
  /** Input that came from no cache. */
  readonly inputPerMTok: number;
  /** Output, reasoning included. */
  readonly outputPerMTok: number;
  /** Input read from a cache; the input rate when absent. */
  readonly cachedInputPerMTok?: number;
  /** The audio part of the input; the input rate when absent. Large prompts don't change it. */
  readonly audioInputPerMTok?: number;
  /** The prompt size above which `largePrompt` holds. */
  readonly largePromptThresholdTok?: number;
  /** Replaces the three rates above for the whole of a large prompt. */
  readonly largePrompt?: Pick<PriceRow, 'inputPerMTok' | 'outputPerMTok' | 'cachedInputPerMTok'>;
}

/** Provider to model id to price. */
export type PriceTable = Readonly<Record<string, Readonly<Record<string, PriceRow>>>>;

const row = (
  inputPerMTok: number,
  outputPerMTok: number,
  cachedInputPerMTok?: number,
  more: Pick<PriceRow, 'audioInputPerMTok' | 'largePromptThresholdTok' | 'largePrompt'> = {},
): PriceRow => ({
  inputPerMTok,
  outputPerMTok,
  ...(cachedInputPerMTok === undefined ? {} : { cachedInputPerMTok }),
  ...more,
});

/** Input, output and cached input of every model that a run may name. Local models cost nothing. */
export const PRICING: PriceTable = {
  anthropic: {
    'claude-haiku-4-5': row(1, 5, 0.1),
    'claude-sonnet-4-6': row(3, 15, 0.3),
    'claude-opus-4-8': row(5, 25, 0.5),
  },
  openai: {
    'gpt-5.4-nano': row(0.2, 1.25, 0.02),
    'gpt-5.4-mini': row(0.75, 4.5, 0.075),
    'gpt-5.4': row(2.5, 15, 0.25),
    'gpt-5.5': row(5, 30, 0.5),
    'gpt-5.6-luna': row(1, 6, 0.1),
    'gpt-5.6-terra': row(2.5, 15, 0.25),
    'gpt-5.6-sol': row(5, 30, 0.5),
  },
  google: {
    'gemini-3.1-flash-lite': row(0.25, 1.5, 0.025, { audioInputPerMTok: 0.5 }),
    'gemini-3.5-flash': row(1.5, 9, 0.15),
    'gemini-3.6-flash': row(0.75, 3.75, 0.075),
    'gemini-3.5-flash-lite': row(0.3, 2.5, 0.03),
    'gemini-3.7-flash': row(0.75, 3.75, 0.075),
    'gemini-3.8-flash': row(0.75, 3.75, 0.075),
    'gemini-4-argon': row(2, 10, 0.1),
    'gemini-2.5-flash-native-audio-preview-12-2025': row(1, 9),
    'gemini-3.1-flash-live-preview': row(1, 9),
    'gemini-3-flash-preview': row(0.5, 3, 0.05, { audioInputPerMTok: 1 }),
    'gemini-3.1-pro-preview': row(2, 12, 0.2, {
      largePromptThresholdTok: 200_000,
      largePrompt: { inputPerMTok: 4, outputPerMTok: 18, cachedInputPerMTok: 0.4 },
    }),
  },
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
