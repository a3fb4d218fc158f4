/**
 * The two ways in which the program calls a model, the same for every provider: a single completion,
 * and a limited run with tools.
 */
import type { ReasoningEffort } from '../../models/modelTable.ts';
import type { ToolLoopUsage } from '../../models/pricing.ts';
import type { ModelRole } from '../../models/roleModels.ts';
import type { UnknownRecord } from '../../shared/input.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { KelvoTool } from '../tools/toolTypes.ts';
import type { Patience } from './askUntilAnswered.ts';

export interface CompletionCall {
  /** System instructions. An empty string sends none. */
  system?: string | undefined;
  prompt: string;
  /** The limit for output tokens. Defaults to 4000. `Infinity` means none. */
  maxTokens?: number | undefined;
  /** How much of the reply is used. The rest may be missing. */
  usedChars?: number | undefined;
  /** Defaults to 0.1. Never sent to Anthropic, whose models reject it. */
  temperature?: number | undefined;
  /** How long the call may wait if the vendor refuses it for now. Defaults to seconds. */
  patience?: Patience | undefined;
  /** Makes the reply the JSON text of a value that matches the schema. */
  jsonSchema?: { name: string; schema: UnknownRecord } | undefined;
}

/**
 * Makes one call without tools and resolves to the text of the reply. The client and the model are
 * already bound.
 */
export type LlmComplete = (call: CompletionCall) => Promise<string>;

export type CompletionFn = LlmComplete;

export const DEFAULT_COMPLETION_MAX_TOKENS = 4000;
export const DEFAULT_COMPLETION_TEMPERATURE = 0.1;

/** What a model may need for its thinking, which Google and OpenAI count towards the limit. */
export const THINKING_TOKENS = 25_000;

/** Called with the tokens of each request. A completion may take two. */
export type OnUsage = (usage: ToolLoopUsage) => void;

export type GateVerdict =
  | { behavior: 'allow'; updatedInput: UnknownRecord }
  /** The model receives the message instead of the tool's output. */
  | { behavior: 'deny'; message: string };

/**
 * Decides about one call of a gated tool. Several calls in a turn may ask at the same time. If a gate
 * throws, the run ends, so it must turn its own problems into a denial.
 */
export type GateFn = (toolName: string, input: UnknownRecord) => Promise<GateVerdict>;

/** One update on a run's progress. */
export interface AgentChunk {
  kind: 'status' | 'tool' | 'assistant' | 'result' | 'error';
  text: string;
}

export interface ToolLoopRequest {
  systemPrompt: string;
  /** The first user turn. With `cachedContent`, only what follows the cached part. */
  userPrompt: string;
  /** Already bound to their context, so `execute` is called only with the arguments. */
  tools: readonly KelvoTool[];
  model: string;
  /** Anything other than a finite number above 0 means 4. */
  maxTurns: number;
  gate: GateFn;
  /**
   * Called before each of the model's turns. By then it has received the results of the previous calls.
   */
  onTurn?: (() => void) | undefined;
  /** Called without waiting for it. Must not throw. */
  onChunk?: ((chunk: AgentChunk) => void) | undefined;
  telemetry?: TelemetrySink | undefined;
  /**
   * Short name of the tool through which the run must deliver. If the model finishes without calling
   * it, the call is forced.
   */
  forcedTerminalTool?: string | undefined;
  /**
   * The word with which the model says that there is nothing to deliver. In that case, nothing is
   * forced.
   */
  nothingToDeliver?: string | undefined;
  /** An image for the first user turn. */
  frame?: { mediaType: string; base64: string } | undefined;
  /** Tried once if the provider doesn't know `model`. */
  fallbackModel?: string | undefined;
  role?: ModelRole | undefined;
  /** Shared by all events of the run. Generated if missing. */
  runId?: string | undefined;
  googleApiKey?: string | undefined;
  openaiApiKey?: string | undefined;
  /** Used if the provider's own field is missing. */
  apiKey?: string | undefined;
  /**
   * For Gemini: the handle of a cache that holds the system prompt, the tools and the unchanging start
   * of the prompt.
   */
  cachedContent?: string | undefined;
  /**
   * The deadline for the whole run, not counting the time in which the gate waits for a person.
   * Defaults to three minutes, or to none for a local model.
   */
  hardTimeoutMs?: number | undefined;
  /** How long each request may wait if the vendor refuses it for now. The default depends on the role. */
  patience?: Patience | undefined;
  /** Only for OpenAI. */
  reasoningEffort?: ReasoningEffort | undefined;
  /** Only for OpenAI: turns on the hosted web search. */
  webSearch?: { contextSize?: 'low' | 'medium' | 'high' | undefined } | undefined;
  /** Set by the local provider, which uses the OpenAI loop. */
  providerLabel?: 'openai' | 'local' | undefined;
}

export interface ToolLoopResult {
  /** The model's last text, or an empty string. */
  text: string;
  /** The sum over all calls of the run. */
  usage: ToolLoopUsage;
  /** How many model calls were made. A repeated call counts once. */
  numTurns: number;
  /** The model in use at the end. */
  model?: string;
  /** The run used all its turns, and the last one contained neither a delivery nor any text. */
  hitTurnLimit?: boolean;
  /** What ended the run after its delivery, which counts anyway. */
  errorCode?: string | undefined;
}

/**
 * Runs the model with tools until it finishes, delivers, or reaches its turn limit. `client` replaces
 * the client that would be made from the request's key. Pass the result through `normalizeLoopResult`.
 */
export type RunToolLoopFn<Client = never> = (
  request: ToolLoopRequest,
  client?: Client,
) => Promise<ToolLoopResult | string>;

export function normalizeLoopResult(value: ToolLoopResult | string): ToolLoopResult {
  if (typeof value !== 'string') return value;
  return { text: value, usage: { inputTokens: 0, outputTokens: 0 }, numTurns: 0 };
}

/** The fields that every tool loop reads, for checks at run time. */
export const TOOL_LOOP_REQUEST_FIELDS = [
  'systemPrompt',
  'userPrompt',
  'tools',
  'model',
  'maxTurns',
  'gate',
  'onChunk',
  'telemetry',
] as const satisfies readonly (keyof ToolLoopRequest)[];

/** The parameters of a completion, including the bound model. */
export const COMPLETION_FN_PARAMS = [
  'system',
  'prompt',
  'maxTokens',
  'temperature',
  'model',
] as const;

/**
 * Returns whether an untyped value has the structure of a request. Doesn't check the tools themselves.
 */
export function validateToolLoopRequest(value: unknown): value is ToolLoopRequest {
  if (typeof value !== 'object' || value === null) return false;
  const request = value as Partial<Record<keyof ToolLoopRequest, unknown>>;
  return (
    typeof request.systemPrompt === 'string' &&
    typeof request.userPrompt === 'string' &&
    Array.isArray(request.tools) &&
    typeof request.model === 'string' &&
    typeof request.maxTurns === 'number' &&
    typeof request.gate === 'function' &&
    (request.onChunk === undefined || typeof request.onChunk === 'function')
  );
}
