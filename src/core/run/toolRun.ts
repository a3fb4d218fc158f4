/** What every run of a model with tools has in common, on any surface and any provider. */
import type { ReasoningEffort } from '../../models/modelTable.ts';
import type { ToolLoopUsage } from '../../models/pricing.ts';
import type { ProviderId } from '../../models/providerIds.ts';
import type { ModelRole } from '../../models/roleModels.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { AgentChunk, GateFn } from '../providers/contracts.ts';
import type { GoogleModelsClient } from '../providers/google/client.ts';
import type { KelvoTool } from '../tools/toolTypes.ts';

/**
 * What a run uses. It is resolved again for each run, so that a changed setting applies from the next
 * one.
 */
export interface Engine {
  readonly provider: ProviderId;
  readonly model: string;
  /** The role's built-in model, tried once if the provider doesn't know `model`. */
  readonly fallbackModel: string;
  /** The key for exactly this provider. Only "local" needs none. */
  readonly apiKey: string;
  /** The agent SDK's program. If missing, the SDK uses the one that it was installed with. */
  readonly cliPath?: string | undefined;
  /** How long OpenAI's models think. If missing, they decide. */
  readonly reasoningEffort?: ReasoningEffort | undefined;
  /** Replaces Google's own client, so that callers can count what is spent. */
  readonly googleClient?: GoogleModelsClient | undefined;
}

export interface ToolRun {
  readonly engine: Engine;
  readonly role: ModelRole;
  /** Links the run's events to those of its surface. */
  readonly runId: string;
  readonly systemPrompt: string;
  /** With `cachedContent`, only what follows the cached part. */
  readonly userPrompt: string;
  /** An image for the first user turn, in base64. */
  readonly frame?: { readonly mediaType: string; readonly base64: string } | undefined;
  /** The tools on offer, made by `bindTools`. */
  readonly tools: readonly KelvoTool[];
  /**
   * Short name of the tool through which the run delivers. The run ends once this tool accepts its
   * arguments, and a model that would finish earlier is forced to call it. On Anthropic, only the
   * prompt asks for that.
   */
  readonly terminalTool?: string | undefined;
  /** What a model answers if it has nothing to deliver. It isn't forced to in that case. */
  readonly nothingToDeliver?: string | undefined;
  /** On OpenAI, the vendor's web search replaces the run's own. */
  readonly webSearch?: boolean | undefined;
  /**
   * For Gemini: the handle of a cache that holds the system prompt, the tools and the unchanging start
   * of the prompt.
   */
  readonly cachedContent?: string | undefined;
  readonly maxTurns: number;
  /**
   * How long the run may take, not counting the time in which `gate` waits for a person. Defaults to
   * three minutes, or to no limit for a local model.
   */
  readonly timeLimitMs?: number | undefined;
  /** Asked before a gated tool runs: by its full name on Anthropic, otherwise by its short one. */
  readonly gate: GateFn;
  /**
   * Called before each of the model's turns. By then it has received the results of the previous calls.
   */
  readonly onTurn?: (() => void) | undefined;
  readonly telemetry?: TelemetrySink | undefined;
  readonly onChunk?: ((chunk: AgentChunk) => void) | undefined;
}

export interface ToolRunResult {
  /** The model's last text, or an empty string. */
  readonly text: string;
  /** The model that answered, which may be the fallback. */
  readonly model: string;
  readonly numTurns: number;
  readonly usage: ToolLoopUsage;
  /**
   * The run used all its turns before the model had finished. Callers that use a tool's delivery have
   * lost nothing, but callers that use the text have no answer.
   */
  readonly hitTurnLimit: boolean;
  /** What ended the run after its delivery, which counts anyway. Only for telemetry. */
  readonly errorCode?: string | undefined;
}

/**
 * Runs the model with its tools to the end. If it fails before it has delivered through `terminalTool`,
 * rejects with a masked error, whose class `failureCode` returns.
 */
export type RunTools = (run: ToolRun) => Promise<ToolRunResult>;
