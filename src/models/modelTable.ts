/** The price of a model, in US dollars per million tokens. */
export interface PriceRow {
  /** Input that wasn't read from a cache. */
  readonly inputPerMTok: number;
  /** Output, including reasoning. */
  readonly outputPerMTok: number;
  /** Input read from a cache. Defaults to the input rate. */
  readonly cachedInputPerMTok?: number;
  /** The audio part of the input. Defaults to the input rate. Large prompts don't change it. */
  readonly audioInputPerMTok?: number;
  /** The prompt size above which `largePrompt` applies. */
  readonly largePromptThresholdTok?: number;
  /** Replaces the three rates above for an entire large prompt. */
  readonly largePrompt?: Pick<PriceRow, 'inputPerMTok' | 'outputPerMTok' | 'cachedInputPerMTok'>;
}

/** The levels of thinking, cheapest first. */
export const LEVELS = ['minimal', 'low', 'medium', 'high'] as const;

export type ThinkingLevelName = (typeof LEVELS)[number];

interface Model {
  /** Whether it accepts images. */
  readonly seesImages: boolean;
}

/** Every model except the local ones, which cost nothing. */
interface PricedModel extends Model {
  readonly price: PriceRow;
}

/** How long OpenAI's reasoning models think. */
export type ReasoningEffort = 'none' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh';

interface OpenAIModel extends PricedModel {
  /** The lowest one that it accepts. */
  readonly lowestEffort: ReasoningEffort;
}

interface GoogleModel extends PricedModel {
  /**
   * Whether its thinking is limited by a budget of tokens. If not, it takes a level, and this is the
   * lowest.
   */
  readonly thinking: 'budget' | ThinkingLevelName;
}

type Rows<Row> = Readonly<Record<string, Row>>;

const perMTok = (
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

/**
 * Everything that the program knows about each model that a run may name. Prices: input, output, cached
 * input.
 */
export const MODELS = {
  anthropic: {
    'claude-haiku-4-5': { price: perMTok(1, 5, 0.1), seesImages: true },
    'claude-sonnet-4-6': { price: perMTok(3, 15, 0.3), seesImages: true },
    'claude-opus-4-8': { price: perMTok(5, 25, 0.5), seesImages: true },
  },
  openai: {
    'gpt-5.4-nano': { price: perMTok(0.2, 1.25, 0.02), seesImages: true, lowestEffort: 'none' },
    'gpt-5.4-mini': { price: perMTok(0.75, 4.5, 0.075), seesImages: true, lowestEffort: 'none' },
    'gpt-5.4': { price: perMTok(2.5, 15, 0.25), seesImages: true, lowestEffort: 'none' },
    'gpt-5.5': { price: perMTok(5, 30, 0.5), seesImages: true, lowestEffort: 'none' },
    'gpt-5.6-luna': { price: perMTok(1, 6, 0.1), seesImages: true, lowestEffort: 'none' },
    'gpt-5.6-terra': { price: perMTok(2.5, 15, 0.25), seesImages: true, lowestEffort: 'none' },
    'gpt-5.6-sol': { price: perMTok(5, 30, 0.5), seesImages: true, lowestEffort: 'none' },
  },
  google: {
    'gemini-3.1-flash-lite': {
      price: perMTok(0.25, 1.5, 0.025, { audioInputPerMTok: 0.5 }),
      seesImages: true,
      thinking: 'budget',
    },
    'gemini-3.5-flash': { price: perMTok(1.5, 9, 0.15), seesImages: true, thinking: 'budget' },
    'gemini-3.6-flash': {
      price: perMTok(0.75, 3.75, 0.075),
      seesImages: true,
      thinking: 'minimal',
    },
    'gemini-3.5-flash-lite': {
      price: perMTok(0.3, 2.5, 0.03),
      seesImages: true,
      thinking: 'minimal',
    },
    // It accepts a budget too, but ignores it and charges for the thinking.
    'gemini-3.7-flash': { price: perMTok(0.75, 3.75, 0.075), seesImages: true, thinking: 'low' },
    'gemini-3.8-flash': {
      price: perMTok(0.75, 3.75, 0.075),
      seesImages: true,
      thinking: 'budget',
    },
    'gemini-4-argon': { price: perMTok(2, 10, 0.1), seesImages: true, thinking: 'budget' },
    'gemini-2.5-flash-native-audio-preview-12-2025': {
      price: perMTok(1, 9),
      seesImages: true,
      thinking: 'budget',
    },
    'gemini-3.1-flash-live-preview': {
      price: perMTok(1, 9),
      seesImages: true,
      thinking: 'budget',
    },
    'gemini-3-flash-preview': {
      price: perMTok(0.5, 3, 0.05, { audioInputPerMTok: 1 }),
      seesImages: true,
      thinking: 'budget',
    },
    'gemini-3.1-pro-preview': {
      price: perMTok(2, 12, 0.2, {
        largePromptThresholdTok: 200_000,
        largePrompt: { inputPerMTok: 4, outputPerMTok: 18, cachedInputPerMTok: 0.4 },
      }),
      seesImages: true,
      thinking: 'budget',
    },
  },
  local: { 'gemma-4-12b': { seesImages: false } },
} as const satisfies {
  anthropic: Rows<PricedModel>;
  openai: Rows<OpenAIModel>;
  google: Rows<GoogleModel>;
  local: Rows<Model>;
};

/** The models of a provider that have a row. */
export type ModelId<Provider extends keyof typeof MODELS> = keyof (typeof MODELS)[Provider];

/** The price of models that only transcribe speech, in US dollars per minute. */
export const OPENAI_ASR_PER_MIN_USD = {
  'gpt-4o-transcribe-diarize': 0.006,
  'gpt-4o-transcribe': 0.006,
  'gpt-4o-mini-transcribe': 0.003,
};

// Variables and the signed configuration may name a model that has no row. What to expect from it then
// depends on its family, which is how its id begins.

const VISION_FAMILIES = /^(?:claude-|gpt-5|gpt-4o|gpt-4\.1|o\d|gemini-)/;

/** The families that require a level of thinking, with the lowest one that each accepts. */
const LEVEL_ONLY: readonly (readonly [family: string, floor: ThinkingLevelName])[] = [
  ['gemini-3.6-', 'minimal'],
  ['gemini-3.5-flash-lite', 'minimal'],
  ['gemini-3.7-', 'low'],
];

/** Returns whether the model accepts images. An unknown model gets only text. */
export function isVisionCapableModel(model: string): boolean {
  const id = model.trim().toLowerCase();
  for (const rows of Object.values<Rows<Model>>(MODELS)) {
    const row = rowIn(rows, id);
    if (row) return row.seesImages;
  }
  return VISION_FAMILIES.test(id);
}

/**
 * Returns the lowest level of thinking of a Gemini model that takes no budget. Undefined for one that
 * does.
 */
export function levelOnlyFloor(model: string): ThinkingLevelName | undefined {
  const row = rowIn<GoogleModel>(MODELS.google, model);
  if (row) return row.thinking === 'budget' ? undefined : row.thinking;
  return LEVEL_ONLY.find(([family]) => model.startsWith(family))?.[1];
}

/** Returns the effort with which an OpenAI model thinks least, or undefined for an unknown model. */
export function lowestEffort(model: string): ReasoningEffort | undefined {
  return rowIn<OpenAIModel>(MODELS.openai, model)?.lowestEffort;
}

function rowIn<Row>(rows: Rows<Row>, id: string): Row | undefined {
  return Object.hasOwn(rows, id) ? rows[id] : undefined;
}
