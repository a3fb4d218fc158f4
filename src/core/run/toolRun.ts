import type { ToolLoopUsage } from '../../models/pricing.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { ModelRole } from '../../models/roleModels.ts';
/**
 * What every run of a model with tools has in common, whichever surface asks for it and whichever
 * provider serves it.
 */
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { AgentChunk, GateFn, ReasoningEffort } from '../providers/contracts.ts';
import type { GoogleModelsClient } from '../providers/google/client.ts';
import type { KelvoTool } from '../tools/toolTypes.ts';

/** What a run goes by: resolved anew for each, so that a changed setting holds from the next one on. */
export interface Engine {
  readonly provider: ProviderId;
  readonly model: string;
  /** The role's built-in model, tried once when the provider doesn't know `model`. */
  readonly fallbackModel: string;
  /** Of this very provider; only "local" does without. */
  readonly apiKey: string;
  /** The agent SDK's program; without it the SDK looks for the one that it was installed with. */
  readonly cliPath?: string | undefined;
  /** How long OpenAI's models think; as they like unless given. */
  readonly reasoningEffort?: ReasoningEffort | undefined;
  /** In place of Google's own client: for those who count what is spent. */
  readonly googleClient?: GoogleModelsClient | undefined;
}

export interface ToolRun {
  readonly engine: Engine;
  readonly role: ModelRole;
  /** Joins the run's events to those of its surface. */
  readonly runId: string;
  readonly systemPrompt: string;
  /** With `cachedContent` only what follows the cached part. */
  readonly userPrompt: string;
  /** A picture for the first user turn, in base64. */
  readonly frame?: { readonly mediaType: string; readonly base64: string } | undefined;
  /** The tools on offer, made by `makeBelt`. */
  readonly belt: readonly KelvoTool[];
  /**
   * Short name of the tool through which the run delivers. The run ends once it takes what it is given,
   * and a model that would end before is made to call it; on Anthropic's models only the prompt asks
   * for that.
   */
  readonly terminalTool?: string | undefined;
  /** What a model answers that has nothing to deliver: it isn't made to then. */
  readonly nothingToDeliver?: string | undefined;
  /** On OpenAI's models the vendor's web search takes the place of the belt's. */
  readonly webSearch?: boolean | undefined;
  /** Gemini: handle of a cache that holds the system prompt, the tools and the prompt's stable head. */
  readonly cachedContent?: string | undefined;
  readonly maxTurns: number;
  /**
   * How long the run may take, without the time in which `gate` waits for a person. Three minutes
   * unless given; a local model has no limit then.
   */
  readonly timeLimitMs?: number | undefined;
  /** Asked before a gated tool runs: by its full name on Anthropic's models, else by the short one. */
  readonly gate: GateFn;
  /** Told before each turn of the model's: by then it has read what the calls of the last one gave. */
  readonly onTurn?: (() => void) | undefined;
  readonly telemetry?: TelemetrySink | undefined;
  readonly onChunk?: ((chunk: AgentChunk) => void) | undefined;
}

export interface ToolRunResult {
  /** The model's last prose; empty when there was none. */
  readonly text: string;
  /** The model that answered: the fallback after a fallback. */
  readonly model: string;
  readonly numTurns: number;
  readonly usage: ToolLoopUsage;
  /**
   * The turns ran out before the model came to an end. Whoever takes a tool's delivery has lost
   * nothing by it; whoever takes the text has no answer.
   */
  readonly hitTurnLimit: boolean;
  /** The time was up after the delivery, before the run had come to its end. */
  readonly timedOut: boolean;
}

/**
 * Runs the model with its tools to the end. Rejects with one masked error, whose class `failureCode`
 * tells; what tools delivered before that stands.
 */
export type RunTools = (run: ToolRun) => Promise<ToolRunResult>;
