import { estimateCostUsd, type ToolLoopUsage } from '../../../models/pricing.ts';
import type { ProviderId } from '../../../models/providerIds.ts';
import { envSwitch } from '../../../shared/env.ts';
import { failureText, safeToShow } from '../../../shared/failureText.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { cutText, logText } from '../../../shared/text.ts';
import { newRunId } from '../../telemetry/runId.ts';
import type { ToolLoopRequest } from '../contracts.ts';
import { runTracesOn } from '../runTraces.ts';
import type { ModelTurn, RequestedCall } from './conversation.ts';

export interface ToolCallOutcome {
  readonly ok: boolean;
  readonly errorCode?: string | undefined;
  readonly resultCount?: number | undefined;
}

export interface RunOutcome {
  /** The model's last text, or an empty string. */
  readonly text: string;
  /** The model in use, which may be the fallback. */
  readonly model: string;
  /** How many model calls were made. A repeated call counts once. */
  readonly numTurns: number;
  readonly usage: ToolLoopUsage;
  /** The terminal tool has run, whether or not it accepted its arguments. */
  readonly terminalToolCalled: boolean;
  /** The model was forced to call it. */
  readonly forcedAttempted: boolean;
  /** The run used all its turns. */
  readonly cappedOut: boolean;
}

type EndFields = Omit<TelemetryEvent<'agent_run'>, 'kind'>;

/** What a provider's runs report in addition to the events that all runs have. */
export interface OwnEvents<Turn extends ModelTurn> {
  /** Builds an event for each of the model's turns, except those of the run's last request. */
  turn(
    turn: Turn,
    common: { readonly runId: string; readonly turnIndex: number; readonly durationMs: number },
  ): TelemetryEvent;
  /** Builds the additional fields for the end of a successful run. */
  end(outcome: RunOutcome): EndFields;
}

export type RunReport<Turn extends ModelTurn> = ReturnType<typeof createRunReport<Turn>>;

/**
 * Reports a run: events without content for telemetry, and lines for the developer's console, which is
 * the only place that may show arguments and results.
 */
export function createRunReport<Turn extends ModelTurn>(
  provider: ProviderId,
  request: ToolLoopRequest,
  ownEvents?: OwnEvents<Turn>,
) {
  const runId = request.runId ?? newRunId();
  const { role } = request;
  const startedAt = Date.now();
  const isDebug = (): boolean => envSwitch(process.env, 'KELVO_SURFACE_DEBUG');
  /** Safe for the console: a vendor quotes the key that it rejects. */
  const wordsOf = (failure: unknown): string =>
    logText(safeToShow(failureText(failure), keysOf(request)));
  const trace = (line: string): void => console.log(`[live-surface] ${provider} ${line}`);

  const emit = async (event: TelemetryEvent): Promise<void> => {
    const present = Object.entries(event).filter(([, value]) => value !== undefined);
    await request.telemetry?.emit(Object.fromEntries(present) as unknown as TelemetryEvent);
  };
  const emitEnd = (outcome: EndFields): Promise<void> =>
    emit({ kind: 'agent_run', runId, phase: 'end', provider, role, ...outcome });

  return {
    async emitStart(): Promise<void> {
      const { model } = request;
      await emit({ kind: 'agent_run', runId, phase: 'start', provider, model, role });
    },

    logTurnCap(effectiveMaxTurns: number): void {
      if (isDebug()) trace(`loop maxTurns=${request.maxTurns} (effective ${effectiveMaxTurns})`);
    },

    gatherRetryLog(retry: number, failure: unknown): void {
      if (!isDebug()) return;
      trace(`model call transient error (retry ${retry}): ${cutText(wordsOf(failure), 160)}`);
    },

    async emitModelFallback(from: string | undefined, to: string): Promise<void> {
      if (runTracesOn()) trace(`model '${from}' not found — falling back to built-in '${to}'`);
      await emit({ kind: 'model_fallback', runId, provider, fromModel: from, toModel: to });
    },

    async emitTurnTrace(turnIndex: number, turn: Turn, durationMs: number): Promise<void> {
      const { calls } = turn;
      if (calls.length > 0 && isDebug()) {
        trace(`gather turn ${turnIndex} tool_calls: ${calls.map(({ name }) => name).join(', ')}`);
      }
      if (ownEvents) await emit(ownEvents.turn(turn, { runId, turnIndex, durationMs }));
    },

    logCall({ name, args }: RequestedCall): void {
      if (runTracesOn()) trace(`tool → ${name}(${summarizeToolArgs(args)})`);
    },

    logResult({ name }: RequestedCall, reply: string, outcome: Omit<ToolCallOutcome, 'ok'>): void {
      if (!runTracesOn()) return;
      const { resultCount = '?', errorCode } = outcome;
      const shown = cutText(reply.replace(/\s+/g, ' '), isDebug() ? 2000 : 80);
      trace(`tool ← ${name} [${resultCount} hit(s)${errorCode ? `, ${errorCode}` : ''}]: ${shown}`);
    },

    async emitToolTrace(
      tool: string,
      turnIndex: number,
      durationMs: number,
      { ok, errorCode, resultCount }: ToolCallOutcome,
    ): Promise<void> {
      await emit({
        kind: 'tool_call',
        runId,
        tool,
        ok,
        durationMs,
        turnIndex: ownEvents && turnIndex,
        errorCode: errorCode || undefined,
        resultCount,
      });
    },

    /** `errorCode` says what ended the run after its delivery. */
    async emitSuccess(outcome: RunOutcome, errorCode?: string): Promise<void> {
      const { model, numTurns, usage } = outcome;
      await emitEnd({
        ok: true,
        errorCode,
        model,
        durationMs: Date.now() - startedAt,
        numTurns,
        inputTokens: usage.inputTokens,
        outputTokens: usage.outputTokens,
        ...(provider === 'anthropic'
          ? {
              cacheReadTokens: usage.cacheReadInputTokens,
              cacheCreationTokens: usage.cacheCreationInputTokens,
            }
          : { cacheReadInputTokens: usage.cacheReadInputTokens }),
        estimatedCostUsd: estimateCostUsd(provider, model, usage),
        ...ownEvents?.end(outcome),
      });
    },

    logFailure(failure: unknown, numTurns: number): void {
      const { status = 'n/a', code = 'n/a' } = Object(failure) as Record<string, unknown>;
      const type = failure instanceof Error ? failure.constructor.name : typeof failure;
      console.error(
        `[live-surface] ${provider} loop error: type=${type} status=${String(status)} code=${String(code)} durationMs=${Date.now() - startedAt} turns=${numTurns} msg=${wordsOf(failure)}`,
      );
    },

    emitFailure(errorCode: string): Promise<void> {
      return emitEnd({ ok: false, durationMs: Date.now() - startedAt, errorCode });
    },
  };
}

/** Returns the keys that a report of the run's failure must not quote. */
export function keysOf({ googleApiKey, openaiApiKey, apiKey }: ToolLoopRequest): string[] {
  return [googleApiKey, openaiApiKey, apiKey].filter((key) => key !== undefined);
}

/** Returns `key:value, …` for the console, with long values cut. */
function summarizeToolArgs(args: Readonly<Record<string, unknown>>): string {
  return Object.entries(args)
    .map(([key, value]) => {
      const text = typeof value === 'string' ? value : (JSON.stringify(value) ?? '');
      return `${key}:${text.length > 40 ? `${cutText(text, 40)}…` : text}`;
    })
    .join(', ');
}
