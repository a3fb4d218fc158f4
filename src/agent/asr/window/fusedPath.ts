import type { CorpusRecorderPort } from '../../../data/recording/corpusRecorder.ts';
import type { FusedCaptureSession } from '../context/fusedCaptureSession.ts';
import { domainTermsFromDiscovery, mergeDomainTerms } from '../domainTerms.ts';
import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import { buildDetectNegativeEvent } from '../perception/detectNegatives.ts';
import { createFusedGeminiAsrService } from '../services/geminiAsrService.ts';
import { createFusedLocalAsrService } from '../services/localFusedAsrService.ts';
import type { AsrService, CompleteWindowInput, VoicePrior } from '../types.ts';
import { buildDumpDetectNegative } from './dumpRow.ts';
import { runAsrWindow } from './runAsrWindow.ts';
import { createSilenceService } from './silence.ts';
import { voicePriorLine } from './voicePriorLine.ts';
import type { AcceptedWindow, WindowPath } from './windowPath.ts';
import type { WindowRecords } from './windowRecords.ts';

/**
 * Gets the transcript and the verdict from a single call, which includes what the meeting's earlier
 * windows contained.
 */
export function createFusedPath(
  deps: LiveAsrDeps,
  session: FusedCaptureSession,
  records: WindowRecords,
): WindowPath {
  let windows = 0;
  let framelessWindows = 0;

  /** A window must not depend on a recording. */
  const withRecorder = (use: (recorder: CorpusRecorderPort) => void): void => {
    try {
      const recorder = deps.getCorpusRecorder?.();
      if (recorder) use(recorder);
    } catch {
      // Then the recording lacks this entry.
    }
  };

  const countFrameless = (hasFrame: boolean): void => {
    windows += 1;
    if (hasFrame) return;
    framelessWindows += 1;
    console.warn(
      `[fused] window went to the model with NO frame (${framelessWindows}/${windows} frameless this session) — speaker names for this window rest on the existing roster alone`,
    );
  };

  return async (window) => {
    const { request, captureMeetingId, isSilent, run } = window;
    const { frameJpegBase64, frameAgeMs, windowStartMs } = request;
    const input = inputOf(window, deps, session);
    const keepOutcome = records.keepInput(captureMeetingId, input);
    const hasFrame = frameJpegBase64 !== undefined;
    withRecorder((recorder) => recorder.noteFrameSupply(hasFrame, windowStartMs));
    // Not after the answer, which may arrive when the meeting is over and no frame may be kept.
    deps.detectFrameCache.record(windowStartMs, frameJpegBase64);
    if (isSilent) {
      const asrService = createSilenceService(run.env);
      const unseen = { ...input, frameJpegBase64: undefined };
      const { utterances } = await runAsrWindow(unseen, { ...run, asrService });
      keepOutcome({ utterances });
      return { ok: true, utterances };
    }

    // A meeting's first frames show everybody's names, so those of silent windows don't count.
    const { attach, reason } = session.frameDecision(captureMeetingId, frameJpegBase64);
    countFrameless(hasFrame);
    const frame = attach ? { frameJpegBase64, frameAgeMs } : { frameJpegBase64: undefined };

    const asrService = await serviceFor(window, deps);
    const { utterances, detect, tileNames, voicePrior, modelFailure } = await runAsrWindow(
      { ...input, ...frame, frameCadenceReason: reason },
      { ...run, asrService },
    );
    if (voicePrior) console.log(voicePriorLine(voicePrior, utterances));

    const { echoDropped } = session.commitWindow(
      captureMeetingId,
      utterances,
      detect,
      tileNames,
      windowStartMs,
    );
    // Empty if the answer is late and another meeting has started, whose names stay.
    const names = tileNames ? session.tileNamesSeen(captureMeetingId) : [];
    if (names.length > 0) {
      withRecorder((recorder) => recorder.noteTileNames(names, windowStartMs));
    }

    const { alreadySurfacedTitles } = input;
    const dedup = { alreadySurfacedTitles, echoSuppressed: echoDropped > 0 };
    const negative = detect?.detected === false ? detect : undefined;
    if (negative) void run.telemetry?.emit(buildDetectNegativeEvent(negative, dedup, run.runId));
    const detectNegative = negative && buildDumpDetectNegative(negative, dedup);
    keepOutcome({ utterances, detect, detectNegative });
    return {
      ok: true,
      utterances,
      ...(detect ? { detect: { ...detect, windowStartMs } } : {}),
      ...(modelFailure ? { modelFailure } : {}),
    };
  };
}

/** Adds to the window everything that its meeting and the engineer's settings contribute. */
function inputOf(
  { request, captureMeetingId, names }: AcceptedWindow,
  { glossarySettings, peekDiscovery }: LiveAsrDeps,
  session: FusedCaptureSession,
): CompleteWindowInput {
  const { audioWavBase64, frameJpegBase64, windowStartMs, selfName } = request;
  const titles = request.alreadySurfacedTitles;
  const discovered = domainTermsFromDiscovery(peekDiscovery?.());
  return {
    audioWavBase64,
    frameJpegBase64,
    // Only a frame that the model sees has an age.
    frameAgeMs: undefined,
    windowStartMs,
    selfName,
    terms: mergeDomainTerms(glossarySettings?.get() ?? [], discovered),
    priorTranscript: undefined,
    ...session.windowContext(captureMeetingId, windowStartMs, names, titles),
  };
}

async function serviceFor(window: AcceptedWindow, deps: LiveAsrDeps): Promise<AsrService> {
  const { env, googleApiKey } = window.run;
  const voicePrior = await voicePriorOf(window, deps);
  return window.isLocal
    ? createFusedLocalAsrService({ env, voicePrior })
    : createFusedGeminiAsrService({ env, googleApiKey, voicePrior });
}

/** A window is better off without known voices than failing because of them. */
async function voicePriorOf(
  { request, captureMeetingId }: AcceptedWindow,
  { voicePriorFor }: LiveAsrDeps,
): Promise<VoicePrior | undefined> {
  try {
    return request.userId ? await voicePriorFor?.(request.userId, captureMeetingId) : undefined;
  } catch {
    return undefined;
  }
}
