/*
 * Gathers what one card chat run does and, when it ends, turns that into a telemetry event and an
 * interaction record. The hooks are handed to the tools of the run and fill two collections, which
 * `end` reads to derive the grounding status and the question category. The report therefore has
 * to exist before the run starts, and `end` belongs after it, once per run. A run that never
 * reached a model gets a short event and no record.
 */
import type { ToolHooks, FinishedCall } from '../../core/run/bindTools.ts';
import {
  buildInteractionRecord,
  countGroundingHits,
  deriveGroundingStatus,
} from '../../core/run/interactionRecord.ts';
import { deriveMobileQuestionCategory } from '../../core/run/questionCategory.ts';
import type { ToolRunResult } from '../../core/run/toolRun.ts';
import { pointsOf } from '../../data/memory/cardContents.ts';
import { estimateCostUsd } from '../../models/pricing.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import type { CardChatDeps, CardChatErrorCode, CardChatRequest } from './cardChat.ts';
import type { CardReplyPayload } from './normalizeReply.ts';

/** How a run ended: with a reply, or with an error code. */
type Ending = {
  /** Set if the model's run finished. */
  readonly run?: ToolRunResult | undefined;
} & (
  | { readonly reply: CardReplyPayload; readonly errorCode?: undefined }
  | { readonly reply?: undefined; readonly errorCode: CardChatErrorCode }
);

/** These end a run before it reaches a model. */
const NOT_STARTED: readonly (CardChatErrorCode | undefined)[] = ['NO_KEY', 'SDK_LOAD_FAILED'];

/**
 * Records what a run does, and reports it at the end: one event without content, and one record with
 * it.
 */
export function createCardChatReport(
  request: CardChatRequest,
  userPrompt: string,
  deps: CardChatDeps,
): { readonly hooks: ToolHooks; end(ending: Ending): Promise<void> } {
  const { engine, runId, telemetry, interactions } = deps;
  const { mode } = request;
  // Taken when the report is created, so the latency covers everything up to `end`, not just the
  // model's time.
  const startedAt = Date.now();
  // Filled when a call starts, so a tool that never finishes still counts towards the question
  // category, while the trace below holds finished calls only.
  const called = new Set<string>();
  const toolTrace: FinishedCall[] = [];
  return {
    hooks: { onStart: (tool) => called.add(tool), onEnd: (call) => toolTrace.push(call) },
    async end({ reply, errorCode, run }) {
      const ok = errorCode === undefined;
      const latencyMs = Date.now() - startedAt;
      const event = { kind: 'card_chat', runId, mode, ok, durationMs: latencyMs } as const;
      if (NOT_STARTED.includes(errorCode)) {
        await telemetry.emit({ ...event, errorCode });
        return;
      }
      const groundingStatus = deriveGroundingStatus({
        timedOut: errorCode === 'TIMEOUT',
        groundingHits: countGroundingHits(toolTrace),
      });
      const questionCategory = deriveMobileQuestionCategory(called);
      // Without a `run` the spread adds nothing, so a run that threw is reported without turns and
      // tokens. One that finished without a reply reports its tokens but no cost. Since the code
      // falls back to the run's own, an event with `ok: true` can still carry an `errorCode`.
      await telemetry.emit({
        ...event,
        ...(run && usageFields(run)),
        estimatedCostUsd:
          ok && run ? estimateCostUsd(engine.provider, engine.model, run.usage) : undefined,
        groundingStatus,
        questionCategory,
        errorCode: errorCode ?? run?.errorCode,
      });
      const record = buildInteractionRecord({
        surface: mode === 'thread' ? 'card_thread' : 'card_detail',
        runId,
        meetingId: deps.meetingId,
        questionText: questionOf(request),
        answerText: reply ? textOf(reply) : '',
        groundingStatus,
        latencyMs,
        systemPrompt: deps.systemPrompt,
        userPrompt,
        // A call that outlives its run must not change the record while it is being written.
        toolTrace: [...toolTrace],
        questionCategory,
        ok,
        errorCode,
        model: engine.model,
        provider: engine.provider,
        corpusManifest: { warm: { compactRepoMap: Boolean(deps.sources.compactRepoMap) } },
      });
      // Not awaited: the reply needn't wait for the record, and a failed write doesn't turn an
      // answer into an error.
      interactions.append(record).catch(() => undefined);
    },
  };
}

function questionOf({ mode, userMessage = '', card }: CardChatRequest): string {
  return mode === 'thread' ? userMessage : (card.requestedQuery ?? card.title);
}

/**
 * Uses `||` so that empty text, too, falls back to the points of the sections, one per line.
 */
function textOf(reply: CardReplyPayload): string {
  return reply.content || pointsOf(reply).join('\n');
}

function usageFields({ numTurns, usage }: ToolRunResult): Partial<TelemetryEvent<'card_chat'>> {
  return {
    numTurns,
    inputTokens: usage.inputTokens,
    outputTokens: usage.outputTokens,
    cacheReadTokens: usage.cacheReadInputTokens,
    cacheCreationTokens: usage.cacheCreationInputTokens,
  };
}
