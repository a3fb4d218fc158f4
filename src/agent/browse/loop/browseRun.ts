import type { BrowserDriver } from '../driver/browserDriver.ts';
import { type BrowseAnswer, parseAnswer } from './answer.ts';
import type { OfferedTab } from './browsePrompt.ts';
import type { CreateInteraction } from './interactions.ts';

/** The page's size in a run, in CSS pixels. */
export const BROWSE_VIEWPORT = { width: 1440, height: 900 } as const;
export const BROWSE_THINKING_LEVEL = 'low';
export const BROWSE_DEFAULT_CAPS = { maxSteps: 30, maxWallMs: 4 * 60_000, maxUsd: 0.5 };

export interface BrowseStep {
  /** 0 for the first look. */
  readonly step: number;
  readonly png: Buffer;
  readonly url?: string;
  readonly name?: string;
  readonly args?: unknown;
  readonly outcome?: string;
  readonly reason?: string;
  readonly note?: string;
}

export interface BrowseLoopOptions {
  readonly model: string;
  readonly question: string;
  /** Today's date, as text. */
  readonly today: string;
  readonly timezone?: string | undefined;
  /** Consent adds to it during the run. */
  readonly allowedHosts: readonly string[];
  readonly driver: BrowserDriver;
  readonly create: CreateInteraction;
  readonly systemPrompt?: string | undefined;
  readonly caps?: Partial<typeof BROWSE_DEFAULT_CAPS>;
  readonly sleep?: (ms: number) => Promise<unknown>;
  /** Cancels the run at any point. */
  readonly signal?: AbortSignal;
  /**
   * Asks the engineer whether the address may be visited. The time for that doesn't count towards the
   * run.
   */
  readonly requestHost?: (url: string) => Promise<boolean>;
  /** Returns the address that the browser left because it isn't allowed, but only once. */
  readonly takeBlockedUrl?: () => string | undefined;
  readonly openTabs?: readonly OfferedTab[];
  readonly onStep?: (step: BrowseStep) => unknown;
  readonly acknowledgeSafetyForGuardTest?: boolean;
}

export interface BrowseRunResult {
  outcome:
    | 'answered'
    | 'forced_answer'
    | 'declined'
    | 'no_answer'
    | 'cancelled'
    | 'api_error'
    | 'page_text';
  text: string;
  parsed: BrowseAnswer;
  /** The number of actions, including refused ones. */
  steps: number;
  readonly actionsByName: Record<string, number>;
  readonly blocksByReason: Record<string, number>;
  readonly retriesByKind: Record<string, number>;
  wallMs: number;
  inputTokens: number;
  outputTokens: number;
  costUsd: number;
  error?: string;
  /** The page's text, if the model's filter wouldn't let it see the page. */
  pageText?: string;
  pageTextCutChars?: number;
}

export const emptyRunResult = (): BrowseRunResult => ({
  outcome: 'no_answer',
  text: '',
  parsed: parseAnswer(''),
  steps: 0,
  actionsByName: {},
  blocksByReason: {},
  retriesByKind: {},
  wallMs: 0,
  inputTokens: 0,
  outputTokens: 0,
  costUsd: 0,
});
