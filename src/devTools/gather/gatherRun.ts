import type { LiveSurfaceDeps } from '../../agent/surfacing/liveSurfaceTypes.ts';
import { runLiveSurface } from '../../agent/surfacing/runLiveSurface.ts';
import { readSurfacingTopic } from '../../agent/surfacing/surfacingTopic.ts';
import type { Engine } from '../../core/run/toolRun.ts';
import { shortToolName } from '../../core/tools/toolTypes.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { buildSurfacingSystemPrompt } from '../../data/prompts/gatherPrompt.ts';
import { errorText } from '../../shared/errors.ts';
import type { TelemetryEvent } from '../../shared/telemetry.ts';
import { cutText } from '../../shared/text.ts';
import { type GatherCase, hasSubject } from './gatherCases.ts';

type SurfaceEvent = TelemetryEvent<'live_surface'>;

/** The result of one gather. Figures that the run didn't report are undefined, never 0. */
export interface GatherOutcome extends Pick<
  SurfaceEvent,
  | 'inputTokens'
  | 'outputTokens'
  | 'reasoningTokens'
  | 'cacheReadTokens'
  | 'numTurns'
  | 'estimatedCostUsd'
  | 'errorCode'
> {
  readonly card: SurfacingCardPayload | null;
  /**
   * Whether the run finished, with or without a card. An unfinished run says nothing about its model.
   */
  readonly ok: boolean;
  /** Short names, in the order of the calls. */
  readonly toolNames: readonly string[];
}

/** What differs from bench to bench. */
export interface GatherPorts {
  readonly engine: Omit<Engine, 'fallbackModel'>;
  readonly sources?: LiveSurfaceDeps['sources'] | undefined;
  /** Defaults to the built-in one. */
  readonly gatherSystemPrompt?: string | undefined;
  readonly maxTurns?: number | undefined;
  readonly warmCache?: LiveSurfaceDeps['warmCache'];
  readonly runGather?: typeof runLiveSurface | undefined;
}

/**
 * Runs the live path's gather on a recorded case whose topic is already known, so that nothing but the
 * gather is measured and paid for. Never rejects.
 */
export async function runForcedGather(
  gatherCase: Omit<GatherCase, 'id'>,
  ports: GatherPorts,
): Promise<GatherOutcome> {
  const { input, detectedTopic, detectedType, frameJpegBase64 } = gatherCase;
  const { engine, sources = {}, gatherSystemPrompt, runGather = runLiveSurface, ...more } = ports;
  let surfaceEvent: SurfaceEvent | undefined;
  const toolNames: string[] = [];
  if (!hasSubject(gatherCase)) return { card: null, ok: true, toolNames, estimatedCostUsd: 0 };
  const deps: LiveSurfaceDeps = {
    ...more,
    // If another model replaced an unknown one, it would be compared under the wrong name.
    engine: { ...engine, fallbackModel: engine.model },
    detectModel: engine.model,
    gatherSystemPrompt: gatherSystemPrompt ?? buildSurfacingSystemPrompt(),
    sources,
    // The agent SDK's runs don't report their calls. They are counted here because the runs of all
    // providers pass through this.
    connectorBreaker: {
      wrap: (tool) => ({
        ...tool,
        execute(args, toolDeps) {
          toolNames.push(shortToolName(tool.name));
          return tool.execute(args, toolDeps);
        },
      }),
    },
    onEvent: () => undefined,
    telemetry: {
      emit(event) {
        if (event.kind === 'live_surface') surfaceEvent = event;
        return Promise.resolve();
      },
    },
    ...(frameJpegBase64 && {
      grabFrame: () =>
        Promise.resolve({ frame: { base64: frameJpegBase64, mediaType: 'image/jpeg' } }),
    }),
  };
  const precomputedDetect = readSurfacingTopic({ topic: detectedTopic, type: detectedType });
  try {
    const { card } = await runGather({ ...input, precomputedDetect }, deps);
    return { card, ok: surfaceEvent?.ok ?? false, toolNames, ...figuresOf(surfaceEvent) };
  } catch (error) {
    return { card: null, ok: false, toolNames, errorCode: cutText(errorText(error), 120) };
  }
}

function figuresOf(
  surfaceEvent: SurfaceEvent | undefined,
): Omit<GatherOutcome, 'card' | 'ok' | 'toolNames'> {
  const { inputTokens, outputTokens, reasoningTokens, cacheReadTokens, numTurns } =
    surfaceEvent ?? {};
  const { estimatedCostUsd, errorCode } = surfaceEvent ?? {};
  return {
    inputTokens,
    outputTokens,
    reasoningTokens,
    cacheReadTokens,
    numTurns,
    estimatedCostUsd,
    errorCode,
  };
}
