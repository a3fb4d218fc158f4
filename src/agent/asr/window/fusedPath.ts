import { buildDumpDetectNegative } from '../../../capture/captureDump.ts';
import type { FusedCaptureSession } from '../context/fusedCaptureSession.ts';
import { buildDetectNegativeEvent } from '../detectNegatives.ts';
import { domainTermsFromDiscovery, mergeDomainTerms } from '../domainTerms.ts';
import type { LiveAsrDeps } from '../liveAsrDeps.ts';
import { createFusedGeminiAsrService } from '../services/geminiAsrService.ts';
import { createFusedLocalAsrService } from '../services/localFusedAsrService.ts';
import type { AsrWindowInput, VoicePrior } from '../types.ts';
import { runAsrWindow } from './runAsrWindow.ts';
import { voicePriorLine } from './voicePriorLine.ts';
import type { WindowPath } from './windowPath.ts';
import type { WindowRecords } from './windowRecords.ts';

/** Transcript and detect verdict from one call, which is told what the meeting's earlier windows held. */
export function createFusedPath(
  deps: LiveAsrDeps,
  session: FusedCaptureSession,
  records: WindowRecords,
): WindowPath {
  let windows = 0;
  let framelessWindows = 0;

  const noteFrameSupply = (hasFrame: boolean): void => {
    deps.getCorpusRecorder?.()?.noteFrameSupply(hasFrame);
    windows += 1;
    if (hasFrame) return;
    framelessWindows += 1;
    console.warn(
      `[fused] window went to the model with NO frame (${framelessWindows}/${windows} frameless this session) — speaker names for this window rest on the existing roster alone`,
    );
  };

  return async (window) => {
    const { request, captureMeetingId, googleApiKey, run } = window;
    const { env } = run;
    const { audioWavBase64, frameJpegBase64, frameAgeMs, windowStartMs, selfName } = request;
    const context = session.windowContext(
      captureMeetingId,
      windowStartMs,
      window.names,
      request.alreadySurfacedTitles,
    );
    const terms = mergeDomainTerms(
      deps.glossarySettings?.get() ?? [],
      domainTermsFromDiscovery(deps.peekDiscovery?.()),
    );
    const input: AsrWindowInput = {
      audioWavBase64,
      frameJpegBase64,
      windowStartMs,
      selfName,
      terms,
      ...context,
    };
    const keepOutcome = records.keepInput(captureMeetingId, input);
    const { attach, reason } = session.frameDecision(captureMeetingId, frameJpegBase64);
    noteFrameSupply(frameJpegBase64 !== undefined);

    const voicePrior = await voicePriorOf(deps, request.userId, captureMeetingId);
    const {
      utterances,
      detect,
      tileNames,
      voicePrior: counters,
    } = await runAsrWindow(
      {
        ...input,
        frameJpegBase64: attach ? frameJpegBase64 : undefined,
        frameAgeMs: attach ? frameAgeMs : undefined,
        frameCadenceReason: reason,
      },
      {
        ...run,
        asrService: window.isLocal
          ? createFusedLocalAsrService({ env, voicePrior })
          : createFusedGeminiAsrService({ env, googleApiKey, voicePrior }),
      },
    );

    if (counters) console.log(voicePriorLine(counters));
    const { echoDropped } = session.commitWindow(captureMeetingId, utterances, detect, tileNames);
    if (tileNames)
      deps.getCorpusRecorder?.()?.noteTileNames(session.tileNamesSeen(captureMeetingId));
    records.keepFrame(captureMeetingId, request);
    deps.detectFrameCache.record(windowStartMs, frameJpegBase64);

    const dedup = {
      alreadySurfacedTitles: context.alreadySurfacedTitles,
      echoSuppressed: echoDropped > 0,
    };
    const missed = detect?.detected === false ? detect : undefined;
    if (missed) void run.telemetry?.emit(buildDetectNegativeEvent(missed, dedup, run.runId));
    keepOutcome({
      utterances,
      detect,
      detectNegative: missed && buildDumpDetectNegative(missed, dedup),
    });
    return { ok: true, utterances, ...(detect ? { detect: { ...detect, windowStartMs } } : {}) };
  };
}

/** Whoever speaks is named without known voices too: no failure here may cost the transcript. */
async function voicePriorOf(
  { voicePriorFor }: LiveAsrDeps,
  userId: string | undefined,
  captureMeetingId: string,
): Promise<VoicePrior | undefined> {
  if (!voicePriorFor || !userId) return undefined;
  try {
    return await voicePriorFor(userId, captureMeetingId);
  } catch {
    return undefined;
  }
}
