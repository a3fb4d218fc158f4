import type { ToolLoopUsage } from '../../models/pricing.ts';
import type { ModelRole } from '../../models/roleModels.ts';
/**
 * The two ways in which the program calls a model, the same for every provider: a single completion
 * and a bounded run with tools.
 */
import type { UnknownRecord } from '../../shared/input.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import type { KelvoTool } from '../tools/toolTypes.ts';

export interface CompletionCall {
  /** System instructions; an empty text sends none. */
  system?: string | undefined;
  prompt: string;
  /** Ceiling on output tokens, 4000 unless given. */
  maxTokens?: number | undefined;
  /** 0.1 unless given. Never sent to Anthropic, whose models refuse it. */
  temperature?: number | undefined;
  /** Makes the reply the JSON text of one value of the schema. */
  jsonSchema?: { name: string; schema: UnknownRecord } | undefined;
}

/** One call without tools; resolves to the reply's text. Client and model are already bound. */
export type LlmComplete = (call: CompletionCall) => Promise<string>;

export type CompletionFn = LlmComplete;

export const DEFAULT_COMPLETION_MAX_TOKENS = 4000;
export const DEFAULT_COMPLETION_TEMPERATURE = 0.1;

export type OnUsage = (usage: ToolLoopUsage) => void;

export type GateVerdict =
  | { behavior: 'allow'; updatedInput: UnknownRecord }
  /** The message is answered to the model in place of the tool's output. */
  | { behavior: 'deny'; message: string };

/**
 * Decides on one call of a gated tool. Several calls of one turn may ask at the same time. A gate
 * that throws ends the run: it turns its own trouble into a deny.
 */
export type GateFn = (toolName: string, input: UnknownRecord) => Promise<GateVerdict>;

/** One item of a run's progress. */
export interface AgentChunk {
  kind: 'status' | 'tool' | 'assistant' | 'result' | 'error';
  text: string;
}

export type ReasoningEffort = 'none' | 'minimal' | 'low' | 'medium' | 'high' | 'xhigh';

export interface ToolLoopRequest {
  systemPrompt: string;
  /** The first user turn; with `cachedContent` only what follows the cached part. */
  userPrompt: string;
  /** Their context is already bound: `execute` is called with the arguments alone. */
  tools: readonly KelvoTool[];
  model: string;
  /** Anything but a finite number above 0 means 4. */
  maxTurns: number;
  gate: GateFn;
  /** Told before each turn of the model's: by then it has read what the calls of the last one gave. */
  onTurn?: (() => void) | undefined;
  /** Called without waiting; must not throw. */
  onChunk?: ((chunk: AgentChunk) => void) | undefined;
  telemetry?: TelemetrySink | undefined;
  /** Short name of the tool through which the run must deliver: forced when the model ends without it. */
  forcedTerminalTool?: string | undefined;
  /** The word by which the model says that there is nothing to deliver: nothing is forced then. */
  nothingToDeliver?: string | undefined;
  /** An image for the first user turn. */
  frame?: { mediaType: string; base64: string } | undefined;
  /** Tried once when the provider doesn't know `model`. */
  fallbackModel?: string | undefined;
  role?: ModelRole | undefined;
  /** Shared by every event of the run; a new one is made when absent. */
  runId?: string | undefined;
  googleApiKey?: string | undefined;
  openaiApiKey?: string | undefined;
  /** Used when the provider's own field is absent. */
  apiKey?: string | undefined;
  /** Gemini: handle of a cache that holds the system prompt, the tools and the prompt's stable head. */
  cachedContent?: string | undefined;
  /**
   * Deadline of the whole run, less the time in which the gate waits for a person. Three minutes
   * unless given; on a local model there is none then.
   */
  hardTimeoutMs?: number | undefined;
  /** OpenAI only. */
  reasoningEffort?: ReasoningEffort | undefined;
  /** OpenAI only: turns the hosted web search on. */
  webSearch?: { contextSize?: 'low' | 'medium' | 'high' | undefined } | undefined;
  /** Set by the local provider, which runs on the OpenAI loop. */
  providerLabel?: 'openai' | 'local' | undefined;
}

export interface ToolLoopResult {
  /** The model's last prose; empty when there was none. */
  text: string;
  /** Summed over every call of the run. */
  usage: ToolLoopUsage;
  /** Model calls made; a repeated call counts once. */
  numTurns: number;
  /** The model in use at the end. */
  model?: string;
  /** The turns ran out, and the last one brought neither a delivery nor a word. */
  hitTurnLimit?: boolean;
  /** The time was up after the delivery, before the run had come to its end. */
  timedOut?: boolean;
}

/**
 * Runs the model with tools until it ends, delivers or reaches its turn cap. `client` replaces the
 * client that the run would make from the request's key. Pass what comes out through
 * `normalizeLoopResult`.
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

/** The parameters of a completion, the bound model included. */
export const COMPLETION_FN_PARAMS = [
  'system',
  'prompt',
  'maxTokens',
  'temperature',
  'model',
] as const;

/** Whether a loosely typed value has the shape of a request; the tools themselves aren't looked at. */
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
