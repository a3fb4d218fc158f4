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

type Told = TelemetryEvent<'live_surface'>;

/** What became of one gather. Figures that the run didn't tell are missing, never 0. */
export interface GatherOutcome extends Pick<
  Told,
  | 'inputTokens'
  | 'outputTokens'
  | 'reasoningTokens'
  | 'cacheReadTokens'
  | 'numTurns'
  | 'estimatedCostUsd'
  | 'errorCode'
> {
  readonly card: SurfacingCardPayload | null;
  /** The run came to its end, with a card or without. One that didn't says nothing about its model. */
  readonly ok: boolean;
  /** Short names, in the order of the calls. */
  readonly toolNames: readonly string[];
}

/** What differs between the benches. */
export interface GatherPorts {
  readonly engine: Omit<Engine, 'fallbackModel'>;
  readonly sources?: LiveSurfaceDeps['sources'] | undefined;
  /** The built-in one unless given. */
  readonly gatherSystemPrompt?: string | undefined;
  readonly maxTurns?: number | undefined;
  readonly warmCache?: LiveSurfaceDeps['warmCache'];
  readonly runGather?: typeof runLiveSurface | undefined;
}

/**
 * The live path's run on a recorded case, whose topic is settled: only the gather itself is measured, and
 * nothing else is paid for. Never rejects.
 */
export async function runForcedGather(
  gatherCase: Omit<GatherCase, 'id'>,
  ports: GatherPorts,
): Promise<GatherOutcome> {
  const { input, detectedTopic, detectedType, frameJpegBase64 } = gatherCase;
  const { engine, sources = {}, gatherSystemPrompt, runGather = runLiveSurface, ...more } = ports;
  let told: Told | undefined;
  const toolNames: string[] = [];
  if (!hasSubject(gatherCase)) return { card: null, ok: true, toolNames, estimatedCostUsd: 0 };
  const deps: LiveSurfaceDeps = {
    ...more,
    // Another model in the place of an unknown one would be compared under its name.
    engine: { ...engine, fallbackModel: engine.model },
    detectModel: engine.model,
    gatherSystemPrompt: gatherSystemPrompt ?? buildSurfacingSystemPrompt(),
    sources,
    // The agent SDK's runs tell of no calls: they are counted where all providers' runs pass.
    connectorBreaker: {
      wrap: (tool) => ({
        ...tool,
        execute(args, given) {
          toolNames.push(shortToolName(tool.name));
          return tool.execute(args, given);
        },
      }),
    },
    onEvent: () => undefined,
    telemetry: {
      emit(event) {
        if (event.kind === 'live_surface') told = event;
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
    return { card, ok: told?.ok ?? false, toolNames, ...figuresOf(told) };
  } catch (error) {
    return { card: null, ok: false, toolNames, errorCode: cutText(errorText(error), 120) };
  }
}

function figuresOf(told: Told | undefined): Omit<GatherOutcome, 'card' | 'ok' | 'toolNames'> {
  const { inputTokens, outputTokens, reasoningTokens, cacheReadTokens, numTurns } = told ?? {};
  const { estimatedCostUsd, errorCode } = told ?? {};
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
