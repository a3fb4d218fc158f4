import type { FinishedCall } from '../../../core/run/bindTools.ts';
import type { CallBudget } from '../../../core/run/callBudget.ts';
import {
  buildInteractionRecord,
  type CorpusManifest,
  countGroundingHits,
  deriveGroundingStatus,
} from '../../../core/run/interactionRecord.ts';
import { deriveMobileQuestionCategory } from '../../../core/run/questionCategory.ts';
import type { ToolRunResult } from '../../../core/run/toolRun.ts';
import { estimateCostUsd } from '../../../models/pricing.ts';
import { hashString } from '../../../shared/hashString.ts';
import type { WarmedTexts } from '../prompts/userPrompt.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import type { MobileAnswerDeps } from './mobileAnswerDeps.ts';

/** How a run ended. */
interface AnswerEnding {
  readonly ok: boolean;
  readonly errorCode?: string | undefined;
  readonly timedOut?: boolean | undefined;
  /** Set if the model's run finished. */
  readonly run?: ToolRunResult | undefined;
  /** The answer. Empty if there was none. */
  readonly answerText?: string | undefined;
}

/** What a run received. */
export interface AnswerInput {
  readonly systemPrompt: string;
  readonly userPrompt: string;
  readonly toolsOffered: readonly string[];
  readonly corpusManifest: CorpusManifest;
}

/** These end a run before it reaches a model. */
const NOT_STARTED = ['NO_KEY', 'SDK_LOAD_FAILED'];

/**
 * Records what a run does, and reports it at the end: one event without content, and one record with
 * it.
 */
export interface AnswerReport {
  readonly onStart: (tool: string) => void;
  readonly onEnd: (call: FinishedCall) => void;
  /** In the order in which they finished. */
  readonly calls: readonly FinishedCall[];
  /** Without an input, the run never started. */
  end(ending: AnswerEnding, input?: AnswerInput): Promise<void>;
}

export function createAnswerReport(
  { id, question, conversationId }: MobileQuestionV1,
  runId: string,
  searchBudget: CallBudget,
  { engine, telemetry, interactions }: MobileAnswerDeps,
): AnswerReport {
  const startedAt = Date.now();
  const { provider, model } = engine;
  const started: string[] = [];
  const calls: FinishedCall[] = [];
  return {
    onStart: (tool) => void started.push(tool),
    onEnd: (call) => void calls.push(call),
    calls,
    async end({ ok, errorCode, timedOut, run, answerText = '' }, input) {
      const latencyMs = Date.now() - startedAt;
      const common = { dispatchClientId: id, ok, errorCode };
      const event = { kind: 'mobile_answer_run', runId, ...common, durationMs: latencyMs } as const;
      if (!input || NOT_STARTED.includes(errorCode ?? '')) {
        await telemetry.emit(event);
        return;
      }
      const groundingStatus = deriveGroundingStatus({
        timedOut,
        budgetCapped: Object.keys(searchBudget.stats().blocked).length > 0,
        groundingHits: countGroundingHits(calls),
      });
      const questionCategory = deriveMobileQuestionCategory(new Set(started));
      await telemetry.emit({
        ...event,
        turns: run?.numTurns,
        toolCalls: started.length || undefined,
        inputTokens: run?.usage.inputTokens,
        outputTokens: run?.usage.outputTokens,
        cacheReadTokens: run?.usage.cacheReadInputTokens,
        cacheCreationTokens: run?.usage.cacheCreationInputTokens,
        estimatedCostUsd: run && estimateCostUsd(provider, model, run.usage),
        questionCategory,
        groundingStatus,
      });
      const record = buildInteractionRecord({
        ...common,
        ...input,
        surface: 'mobile_voice',
        runId,
        questionText: question,
        answerText,
        conversationId,
        groundingStatus,
        latencyMs,
        // A call that outlives its run must not change the record while it is being written.
        toolTrace: [...calls],
        questionCategory,
        model,
        provider,
      });
      interactions.append(record).catch(() => undefined);
    },
  };
}

const WARM_TEXTS = [
  'memoryHead',
  'repoManifest',
  'calendarSnapshot',
  'pastConsults',
  'recentMeetings',
  'datedNotes',
  'likelyNext',
] as const satisfies readonly (keyof WarmedTexts)[];

/** Returns which of the parts prepared in advance a run had. */
export function corpusManifestOf(
  texts: WarmedTexts & { readonly calendarSnapshotAt?: string | undefined },
  compactRepoMap: string | undefined,
): CorpusManifest {
  const { repoManifest, calendarSnapshotAt } = texts;
  return {
    ...(repoManifest && { repoManifestHash: hashString(repoManifest) }),
    ...(calendarSnapshotAt && { calendarSnapshotAt }),
    warm: {
      ...Object.fromEntries(WARM_TEXTS.map((name) => [name, Boolean(texts[name])])),
      compactRepoMap: Boolean(compactRepoMap),
    },
  };
}
