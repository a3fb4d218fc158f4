import { resolvePerceptionPlan } from '../../../core/providers/inferenceRouting.ts';
import { isPlaceholderName } from '../../../data/memory/speakerLabels.ts';
import type { TranscriptSegment } from '../../../data/memory/transcriptStore.ts';
import type { Env } from '../../../shared/env.ts';
import { type FailureClass, failureClassOf } from '../../../shared/llmErrors.ts';
import type { TelemetryEvent, TelemetrySink } from '../../../shared/telemetry.ts';
import { isAnybodyHeard } from '../audio/faintVoice.ts';
import { decodeWav } from '../audio/wav.ts';
import { withinWindow } from '../modelUtterances.ts';
import { createGeminiAsrService, type GeminiAsrOptions } from '../services/geminiAsrService.ts';
import { createLlamaAsrService } from '../services/localAsrService.ts';
import { MissingTool } from '../services/missingTool.ts';
import type {
  AsrService,
  AsrUtterance,
  AsrWindowInput,
  AsrWindowResult,
  OnsetVerdict,
} from '../types.ts';
import type { OutageLog } from './outageLog.ts';
import { buildWindowEvent } from './windowEvent.ts';

/** An utterance on its way into the transcript. */
export interface HeardSegment extends TranscriptSegment {
  readonly speaker: string;
  readonly speakerRejected?: string;
  /** Only on a line that the engineer said. */
  readonly channel?: 'right';
  readonly onset?: OnsetVerdict;
}

export interface RunAsrWindowDeps {
  /**
   * Defaults to the service that the environment selects: the local one or plain Gemini, made from the
   * members below.
   */
  readonly asrService?: AsrService | undefined;
  readonly googleApiKey?: GeminiAsrOptions['googleApiKey'];
  readonly model?: GeminiAsrOptions['model'];
  readonly resolveModel?: GeminiAsrOptions['resolveModel'];
  readonly generate?: GeminiAsrOptions['generate'];
  readonly transcribe?: GeminiAsrOptions['transcribe'];
  readonly usage?: GeminiAsrOptions['presuppliedUsage'];

  readonly env?: Env | undefined;
  /** Called for each utterance in order, without waiting for it. Must not throw. */
  readonly appendTranscript?: ((segment: HeardSegment) => void) | undefined;
  /** Epoch milliseconds. */
  readonly now?: (() => number) | undefined;
  readonly telemetry?: TelemetrySink | undefined;
  readonly runId?: string | undefined;
  /** The engineer's name, for lines on which the model gives their voice only a letter. */
  readonly engineerName?: string | undefined;
  /** Records whether the model call worked. */
  readonly outages?: OutageLog | undefined;
}

/** The result of a window. If the model didn't answer, it has no lines, but a reason. */
type WindowOutcome = Pick<AsrWindowResult, 'utterances' | 'detect' | 'tileNames' | 'voicePrior'> & {
  readonly modelFailure?: FailureClass;
};

/** Sends one window through one speech service. Never rejects because of the service. */
export async function runAsrWindow(
  window: AsrWindowInput & { readonly frameCadenceReason?: string | undefined },
  deps: RunAsrWindowDeps,
): Promise<WindowOutcome> {
  const { now = Date.now, appendTranscript, telemetry, runId, outages } = deps;
  const service = deps.asrService ?? serviceOfEnvironment(deps);
  const startedAt = now();

  let answer: AsrWindowResult | undefined;
  let result: AsrWindowResult | undefined;
  let modelFailure: FailureClass = 'ERROR';
  try {
    const { frameCadenceReason: _, ...input } = window;
    answer = await service.transcribeWindow(input);
    if (!isSpeechLost(answer, window)) result = answer;
    if (result) outages?.worked();
    else outages?.failed(modelFailure);
  } catch (failure) {
    modelFailure = failureClassOf(failure);
    outages?.failed(failure instanceof MissingTool ? failure.message : modelFailure);
  }
  emit(telemetry, () =>
    buildWindowEvent({
      window,
      runId,
      model: service.modelLabel,
      durationMs: now() - startedAt,
      result,
      spent: answer,
    }),
  );
  if (!result) return { utterances: [], modelFailure };

  const { detect, tileNames, voicePrior, onsets } = result;
  const { windowStartMs } = window;
  const utterances = withinWindow(
    result.utterances,
    isDate(windowStartMs) ? windowStartMs : startedAt,
  ).map((utterance, index) =>
    // Whoever starts a line at the far end isn't the engineer, even if they talk at the same time.
    onsets?.[index] === 'other' ? utterance : withEngineerName(utterance, deps.engineerName),
  );
  if (appendTranscript) {
    for (const [index, utterance] of utterances.entries()) {
      appendTranscript(segmentOf(utterance, onsets?.[index]));
    }
  }
  return {
    utterances,
    ...(detect ? { detect } : {}),
    ...(tileNames?.length ? { tileNames } : {}),
    ...(voicePrior ? { voicePrior } : {}),
  };
}

/**
 * If somebody can be heard, an answer without a transcript means that their words are still missing.
 */
function isSpeechLost(
  { isUnreadable }: AsrWindowResult,
  { audioWavBase64 }: AsrWindowInput,
): boolean {
  const wav = isUnreadable === true && decodeWav(audioWavBase64);
  return wav ? isAnybodyHeard(wav) : false;
}

function serviceOfEnvironment(deps: RunAsrWindowDeps): AsrService {
  const { env = process.env, usage, ...gemini } = deps;
  const plan = resolvePerceptionPlan(env, { mode: 'cloud', activeProvider: 'google' });
  return plan.local
    ? createLlamaAsrService({ env })
    : createGeminiAsrService({ ...gemini, env, presuppliedUsage: usage });
}

/** A line without any label stays without one, because its name was withheld. */
function withEngineerName(utterance: AsrUtterance, name: string | undefined): AsrUtterance {
  const { isZarn, speaker } = utterance;
  const isUnnamed = speaker.trim() !== '' && isPlaceholderName(speaker);
  return name && isZarn && isUnnamed ? { ...utterance, speaker: name } : utterance;
}

/** From the year 10000 on, a time sorts before all others as text. */
function isDate(ms: number): boolean {
  return ms >= 0 && ms < Date.UTC(10_000, 0);
}

/** Callers may pass their own sinks, which may fail. */
function emit(telemetry: TelemetrySink | undefined, build: () => TelemetryEvent): void {
  if (!telemetry) return;
  const emitted = async (): Promise<void> => telemetry.emit(build());
  emitted().catch(() => undefined);
}

function segmentOf(utterance: AsrUtterance, onset: OnsetVerdict | undefined): HeardSegment {
  const { text, speaker, speakerRejected, isZarn, tsMs } = utterance;
  return {
    text,
    speaker,
    ...(speakerRejected ? { speakerRejected } : {}),
    ...(isZarn && onset !== 'other' ? { channel: 'right' } : {}),
    ...(onset ? { onset } : {}),
    timestamp: new Date(tsMs).toISOString(),
    isFinal: true,
  };
}
