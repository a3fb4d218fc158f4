import {
  estimateCachePrefix,
  promptCacheKeyForSystem,
} from '../../core/providers/openai/promptCache.ts';
import { bindTools } from '../../core/run/bindTools.ts';
import type { ConnectorBreaker } from '../../core/run/breaker.ts';
import { runTools } from '../../core/run/runTools.ts';
import type { Engine, ToolRun, ToolRunResult } from '../../core/run/toolRun.ts';
import { KELVO_TOOLS } from '../../core/tools/registry.ts';
import type { KelvoTool, RegistryDeps } from '../../core/tools/toolTypes.ts';
import type { SectionSource, SurfacingCardPayload } from '../../data/memory/card.ts';
import { EMIT_SURFACING_CARD_TOOL } from '../../data/prompts/emitSurfacingCardTool.ts';
import {
  isAnswerDue,
  splitSurfacingUserPrompt,
  type SurfacingPromptInput,
} from '../../data/prompts/gatherPrompt.ts';
import type { TelemetrySink } from '../../shared/telemetry.ts';
import { cutText } from '../../shared/text.ts';
import { askForCard } from './askForCard.ts';
import { debugLine } from './debugLine.ts';
import type { GatherVision } from './gatherFrame.ts';
import { surfacingBeltToolNames } from './gatherTools.ts';

/** What the prompts instruct a model to answer if nothing deserves a card. */
const NO_TOPIC = 'NO_TOPIC';

export interface GatherDeps {
  readonly engine: Engine;
  readonly gatherSystemPrompt: string;
  /** Where the tools look things up. */
  readonly sources: Pick<
    RegistryDeps,
    'connectors' | 'repoServices' | 'compactRepoMap' | 'meetings'
  >;
  readonly connectorBreaker?: Pick<ConnectorBreaker, 'wrap'> | undefined;
  readonly telemetry?: TelemetrySink | undefined;
  /**
   * Only for Gemini: caches the part of the prompt that stays the same, and returns the cache's handle.
   */
  readonly warmCache?:
    | ((cached: {
        readonly systemPrompt: string;
        readonly tools: readonly KelvoTool[];
        readonly stableHead: string;
        readonly model: string;
      }) => Promise<string | null>)
    | undefined;
}

/** The result of a gather. */
export interface Gathered {
  /** The last one that the model delivered. */
  readonly card: SurfacingCardPayload | undefined;
  /** Sources that the card claimed, although the run never looked there. */
  readonly rejectedSourceLabels: readonly SectionSource[];
  /** As sent. */
  readonly userPrompt: string;
  /** How the run went, or what ended it. */
  readonly end: { readonly result: ToolRunResult } | { readonly failure: unknown };
}

/** Has the model look things up and write at most one card. Never rejects. */
export async function gatherCard(
  input: SurfacingPromptInput,
  { frame }: GatherVision,
  { runId, maxTurns }: { readonly runId: string; readonly maxTurns: number },
  deps: GatherDeps,
): Promise<Gathered> {
  const { engine, gatherSystemPrompt: systemPrompt, sources, connectorBreaker, telemetry } = deps;
  const { provider, model } = engine;
  let card: SurfacingCardPayload | undefined;
  const calledTools = new Set<string>();
  const rejectedSourceLabels: SectionSource[] = [];
  const tools = bindTools(
    KELVO_TOOLS,
    surfacingBeltToolNames(sources.connectors?.keyStore),
    {
      ...sources,
      onCard: (delivered) => (card = delivered),
      cardEvidence: {
        calledTools,
        frameAttached: frame !== undefined,
        onReject: (label) => rejectedSourceLabels.push(label),
      },
    },
    { wrap: connectorBreaker?.wrap, onStart: (tool) => calledTools.add(tool) },
  );

  const { stableHead, variableTail } = splitSurfacingUserPrompt({
    ...input,
    visionFrameAttached: frame !== undefined,
  });
  const cachedContent =
    provider === 'google' && stableHead
      ? await deps.warmCache?.({ systemPrompt, tools, stableHead, model })
      : undefined;
  const userPrompt = stableHead && !cachedContent ? `${stableHead}\n${variableTail}` : variableTail;
  if (provider === 'openai') logCachePrefix(systemPrompt, stableHead, frame !== undefined);

  const endWith = (end: Gathered['end']): Gathered => ({
    card,
    rejectedSourceLabels,
    userPrompt,
    end,
  });
  const isDue = isAnswerDue(input);
  try {
    const run: ToolRun = {
      engine,
      role: 'surfacingGather',
      runId,
      systemPrompt,
      userPrompt,
      frame,
      tools,
      terminalTool: EMIT_SURFACING_CARD_TOOL,
      nothingToDeliver: isDue ? undefined : NO_TOPIC,
      webSearch: true,
      cachedContent: cachedContent ?? undefined,
      maxTurns,
      // None of these tools needs approval.
      gate: () => Promise.resolve({ behavior: 'deny', message: 'Not permitted in surfacing.' }),
      telemetry,
    };
    const ended = await runTools(run);
    // Anthropic's models can't be forced to deliver, but they can be asked for nothing except the card.
    const isOwed = isDue && !card && provider === 'anthropic';
    const result = isOwed ? await askForCard(run, ended) : ended;
    const quotedText = JSON.stringify(cutText(result.text, 600));
    debugLine(`turns=${result.numTurns} surfaced=${card !== undefined} text=${quotedText}`);
    return endWith({ result });
  } catch (failure) {
    return endWith({ failure });
  }
}

function logCachePrefix(systemPrompt: string, stableHead: string, hasFrame: boolean): void {
  const prefix = estimateCachePrefix(systemPrompt, stableHead);
  const key = promptCacheKeyForSystem(systemPrompt) ?? 'none';
  debugLine(
    `openai cache-prefix: key=${key} system≈${prefix.systemTokens} head≈${prefix.headTokens} stable≈${prefix.stablePrefixTokens}tok clearsFloor=${prefix.clearsFloor} (floor 1024) frame=${hasFrame}`,
  );
}
