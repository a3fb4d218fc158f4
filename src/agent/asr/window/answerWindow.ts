/*
 * Answers a capture's window from stored lines or by running the fused or the plain path. The
 * checks come before the costly work: stored lines first, then the length of the audio, then the
 * keys. Only a window that passes them announces its capture session, gets a transcript tee and
 * names, and reaches a model path. Settings and keys are read anew for each such window, so a
 * change applies to the next one, while the outage log and answerOnce live as long as the handler.
 */
import {
  type PerceptionPlan,
  resolveInferenceMode,
  resolvePerceptionPlan,
} from '../../../core/providers/inferenceRouting.ts';
import { resolveProviderId } from '../../../core/providers/providerSelection.ts';
import { withContext } from '../../../core/telemetry/eventLog.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import type { AsrKeys } from '../apiKeys.ts';
import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import { createAnsweredWindows, isAnswered } from './answeredWindows.ts';
import { decodeWavMeta } from './mediaHeaders.ts';
import { createOutageLog } from './outageLog.ts';
import { isSilentAudio } from './silence.ts';
import { storedWindow } from './storedWindow.ts';
import { createTranscriptTee } from './transcriptTee.ts';
import { namesForWindow } from './windowNames.ts';
import type { WindowPath } from './windowPath.ts';
import {
  type LiveAsrWindowReply,
  type LiveAsrWindowRequest,
  readWindowRequest,
} from './windowRequest.ts';

/** The rest of a meeting can be shorter. Nobody says a word in it, and OpenAI refuses it. */
const SHORTEST_MS = 100;

/** Which way a window takes, and with which keys. */
interface Route {
  readonly plan: PerceptionPlan;
  /**
   * Can be empty even if the plan needs it; missingKey checks that before the key is used.
   */
  readonly googleApiKey: string;
  /** Only set if OpenAI transcribes. */
  readonly openaiApiKey: string | undefined;
}

/**
 * Answers the windows of a capture. Even after a failure, the page gets an answer that it can continue
 * with. A window is refused only if there is no key.
 */
export function createWindowHandler(
  deps: LiveAsrDeps,
  keys: AsrKeys,
  paths: { readonly fused: WindowPath; readonly plain: WindowPath },
): (request: unknown) => Promise<LiveAsrWindowReply> {
  // Shared by all windows of this handler, so that an outage can be followed from one window to
  // the next.
  const modelOutages = createOutageLog('windows are not being transcribed');
  const { keeper } = deps;
  const answerOnce = createAnsweredWindows();

  const answer = async (request: LiveAsrWindowRequest): Promise<LiveAsrWindowReply> => {
    const { requestId: runId, userId, meetingId, windowStartMs } = request;
    // Comes before the key check, so a window whose lines are already stored is answered even
    // without a key.
    const stored = await storedWindow(deps.getMemory?.(), request);
    if (stored.length > 0) return { ok: true, utterances: stored };
    const { audioDurationMs } = decodeWavMeta(request.audioWavBase64) ?? {};
    // A window of 99 ms ends here and one of 100 ms goes on. If the header gives no duration, the
    // window goes on too, since it can't be shown to be too short.
    if (audioDurationMs !== undefined && audioDurationMs < SHORTEST_MS) {
      return { ok: true, utterances: [] };
    }

    const route = resolveRoute(deps, keys);
    const missing = missingKey(route);
    if (missing) {
      // Not awaited, so the refusal doesn't wait for telemetry.
      void deps.telemetry.emit(refusalEvent(request));
      return { ok: false, error: missing };
    }

    const { plan, googleApiKey, openaiApiKey } = route;
    const telemetry = withContext(deps.telemetry, { meetingId });
    deps.emitCaptureSession(meetingId, { userId });
    // The name in the request wins over the one known for the user. Without either, the name is
    // empty, not undefined.
    const selfName = request.selfName ?? deps.getSelfName?.(userId) ?? '';
    const appendTranscript = createTranscriptTee({
      userId,
      meetingId,
      windowStartMs,
      selfName,
      recorder: deps.getCorpusRecorder?.(),
      memory: deps.getMemory?.(),
      keeper,
    });
    const names = await namesForWindow(request, deps.attendeeSeeder);
    // This comes last, because the engineer can forbid frames while the window waits for its names.
    const seen = deps.mayUseScreen() ? request : { ...request, frameJpegBase64: undefined };
    const isSilent = isSilentAudio(request.audioWavBase64, plan.fused);
    // A silent window takes its path as well, but without the outage log, so its outcome isn't
    // counted there. A capture without a meeting runs under the id 'unknown', although the tee and
    // the telemetry context still receive undefined.
    const reply = await paths[plan.fused ? 'fused' : 'plain']({
      request: seen,
      captureMeetingId: meetingId ?? 'unknown',
      names,
      isSilent,
      isLocal: plan.local,
      openaiApiKey,
      run: {
        googleApiKey,
        env: deps.env,
        appendTranscript,
        telemetry,
        runId,
        engineerName: selfName,
        outages: isSilent ? undefined : modelOutages,
      },
    });
    // Only an answer to audible speech from a remote provider shows that the provider works again.
    // An undefined OpenAI key means that Google was used, because resolveRoute sets it only for
    // OpenAI.
    if (isAnswered(reply) && !isSilent && !plan.local) {
      deps.statusStore?.clear(openaiApiKey === undefined ? 'google' : 'openai');
    }
    if (!reply.ok) return reply;
    // Each flag is added only when it holds. Otherwise it is absent from the reply, not false.
    return {
      ...reply,
      ...(isSilent && { isSilent: true }),
      ...(userId && keeper.isBehind(userId) && { isMemoryBehind: true }),
    };
  };

  return (input) => {
    // The request is read once, and the same object goes to answerOnce and to the work. The work
    // is passed as a function, so it doesn't start until answerOnce calls it.
    const request = readWindowRequest(input);
    return answerOnce(request, () => answer(request));
  };
}

function resolveRoute(deps: LiveAsrDeps, keys: AsrKeys): Route {
  const plan = currentPlan(deps);
  // OpenAI has no flag of its own in the plan: it is what remains when the plan is neither local
  // nor in need of a Google key.
  const isOpenAI = !plan.local && !plan.requiresGoogleKey;
  return {
    plan,
    googleApiKey: keys.google(),
    openaiApiKey: isOpenAI ? keys.openai() : undefined,
  };
}

/** Returns the plan that follows from the current settings. */
export function currentPlan(deps: LiveAsrDeps): PerceptionPlan {
  // The settings stores are optional. Without them, the provider and the mode are resolved from
  // the environment alone.
  const { providerSettings, inferenceModeSettings, env = process.env } = deps;
  const activeProvider = resolveProviderId(env, providerSettings?.get());
  const mode = resolveInferenceMode(env, inferenceModeSettings?.get() ?? null);
  return resolvePerceptionPlan(env, { mode, activeProvider });
}

/**
 * Returns the message for the page, or undefined if the window can go on. A local plan that needs
 * no Google key passes both checks, since its OpenAI key is undefined.
 */
function missingKey({ plan, googleApiKey, openaiApiKey }: Route): string | undefined {
  if (plan.requiresGoogleKey && !googleApiKey) {
    return 'live-asr:window needs a Gemini (Google) API key.';
  }
  // The strict comparison matters: an empty key means that OpenAI is to transcribe but has no key,
  // while undefined means that it isn't used at all.
  return openaiApiKey === '' ? 'live-asr:window needs an OpenAI API key.' : undefined;
}

/**
 * The count and the duration are 0 because a refused window never reaches a model.
 */
function refusalEvent({ requestId, meetingId }: LiveAsrWindowRequest): TelemetryEvent {
  return {
    kind: 'live_asr_window',
    runId: requestId,
    meetingId,
    ok: false,
    utteranceCount: 0,
    durationMs: 0,
    errorCode: 'NO_KEY',
  };
}
