import { bindTools } from '../../core/run/bindTools.ts';
import { CHAT_TIME_LIMIT_MS } from '../../core/run/chatTimeLimit.ts';
import { lacksKey } from '../../core/run/engine.ts';
import { failureCode, REPORTED_CLASSES } from '../../core/run/failureCode.ts';
import { runTools } from '../../core/run/runTools.ts';
import type { Engine, ToolRun, ToolRunResult } from '../../core/run/toolRun.ts';
import { newRunId } from '../../core/telemetry/runId.ts';
import type { BriefingDraft } from '../../core/tools/deliveries/briefingSections.ts';
import { KELVO_TOOLS, offeredToolNames, type ToolGroup } from '../../core/tools/registry.ts';
import type { RegistryDeps } from '../../core/tools/toolTypes.ts';
import {
  buildBriefingUserPrompt,
  EMIT_BRIEFING_TOOL,
  type PriorInstanceContext,
} from '../../data/prompts/briefingPrompt.ts';
import { estimateCostUsd } from '../../models/pricing.ts';
import { errorText } from '../../shared/errors.ts';
import { createQueue } from '../../shared/queue.ts';
import type { TelemetryEvent, TelemetrySink } from '../../shared/telemetry.ts';
import { logText } from '../../shared/text.ts';
import type { BriefingEvent } from './briefingEvents.ts';

/** The tools that a briefing may call. They only read. */
export const BRIEFING_TOOL_GROUPS = [
  'calendar',
  'meetings',
  'repo',
  'connector',
  'briefing',
] as const satisfies readonly ToolGroup[];

/** Enough for a few lookups and the delivery. */
const MAX_TURNS = 6;

export interface BriefingRunDeps {
  readonly engine: Engine;
  readonly systemPrompt: string;
  /** Empty if the memory has no entries. */
  readonly projectMemoryMarkdown: string;
  /** Where the tools look things up. */
  readonly sources: Pick<RegistryDeps, 'calendar' | 'repoServices' | 'meetings' | 'connectors'>;
  readonly telemetry: TelemetrySink;
}

/**
 * Has the model prepare one meeting. Only what it delivers through its tool counts; any other text is
 * dropped. Resolves to null if the run fails before delivering. Never rejects.
 */
export async function runBriefing(
  event: BriefingEvent,
  priorInstance: PriorInstanceContext | null,
  deps: BriefingRunDeps,
): Promise<BriefingDraft | null> {
  const { engine, systemPrompt, projectMemoryMarkdown, sources, telemetry } = deps;
  const { provider, model } = engine;
  const runId = newRunId();
  const startedAt = Date.now();
  const report = (outcome: Partial<TelemetryEvent<'briefing'>>): Promise<void> =>
    telemetry.emit({
      kind: 'briefing',
      runId,
      ok: false,
      hadBullets: false,
      durationMs: Date.now() - startedAt,
      ...outcome,
    });
  if (lacksKey(engine)) {
    await report({ durationMs: 0, errorCode: 'NO_KEY' });
    return null;
  }

  let bullets: BriefingDraft['bullets'] = null;
  const draft = (): BriefingDraft => ({ bullets, generatedAt: new Date().toISOString() });
  let run: ToolRunResult;
  try {
    run = await runInTurn({
      engine,
      role: 'briefing',
      runId,
      systemPrompt,
      userPrompt: buildBriefingUserPrompt({
        meetingTitle: event.title,
        scheduledAt: event.scheduledAt,
        attendees: event.attendees,
        calendarNotes: event.calendarNotes,
        projectMemoryMarkdown,
        priorInstance,
      }),
      tools: bindTools(
        KELVO_TOOLS,
        offeredToolNames(BRIEFING_TOOL_GROUPS, sources.connectors?.keyStore),
        { ...sources, onBriefing: (sections) => (bullets = sections) },
      ),
      terminalTool: EMIT_BRIEFING_TOOL,
      maxTurns: MAX_TURNS,
      timeLimitMs: CHAT_TIME_LIMIT_MS[provider],
      gate: async (tool) => ({
        behavior: 'deny',
        message: `Tool ${tool} is not permitted in briefing.`,
      }),
      telemetry,
    });
  } catch (error) {
    console.error(`[briefing] ${provider} query threw: ${logText(errorText(error), 300)}`);
    await report({
      // The other providers' failures are reported with a general code.
      errorCode: failureCode(error, provider === 'anthropic' ? REPORTED_CLASSES : []),
    });
    return null;
  }
  const { usage, numTurns, errorCode } = run;
  await report({
    ok: true,
    errorCode,
    hadBullets: bullets !== null,
    numTurns,
    inputTokens: usage.inputTokens,
    outputTokens: usage.outputTokens,
    cacheReadTokens: usage.cacheReadInputTokens,
    cacheCreationTokens: usage.cacheCreationInputTokens,
    estimatedCostUsd: estimateCostUsd(provider, model, usage),
  });
  return draft();
}

const localRuns = createQueue();

/**
 * A model on the engineer's own machine gets one run at a time. If they all ran in parallel, none would
 * finish in time.
 */
function runInTurn(run: ToolRun): Promise<ToolRunResult> {
  return run.engine.provider === 'local' ? localRuns(() => runTools(run)) : runTools(run);
}
