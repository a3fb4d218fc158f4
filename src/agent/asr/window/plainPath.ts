/*
 * Turns an accepted window into an input, runs it through one speech service and replies with the
 * utterances. The records get the input before the call and the utterances after it, through the
 * function that the first step returned. A failed model call still gives a reply, with its reason
 * attached.
 */
import { createLlamaAsrService } from '../services/localAsrService.ts';
import { createOpenAIAsrService } from '../services/openaiAsrService.ts';
import type { AsrService, CompleteWindowInput } from '../types.ts';
import { runAsrWindow } from './runAsrWindow.ts';
import { createSilenceService } from './silence.ts';
import type { AcceptedWindow, WindowPath } from './windowPath.ts';
import type { WindowRecords } from './windowRecords.ts';

/** Returns a transcript and nothing else. The window knows nothing about earlier ones. */
export function createPlainPath(records: WindowRecords): WindowPath {
  return async (window) => {
    const { request, captureMeetingId, names } = window;
    const { audioWavBase64, frameJpegBase64, windowStartMs } = request;
    const { alreadySurfacedTitles, selfName } = request;
    const input: CompleteWindowInput = {
      audioWavBase64,
      frameJpegBase64,
      frameAgeMs: undefined,
      names,
      terms: undefined,
      windowStartMs,
      // Only recorded.
      selfName,
      alreadySurfacedTitles,
      priorTranscript: undefined,
    };
    const keepOutcome = records.keepInput(captureMeetingId, input);
    const { utterances, modelFailure } = await runAsrWindow(input, {
      ...window.run,
      asrService: serviceFor(window),
    });
    keepOutcome({ utterances });
    // ok stays true when the model fails; modelFailure is what keeps isAnswered from taking the
    // empty transcript for silence.
    return { ok: true, utterances, ...(modelFailure ? { modelFailure } : {}) };
  };
}

/** Returns undefined for Gemini, which the orchestrator uses by default. */
function serviceFor({
  isSilent,
  isLocal,
  openaiApiKey,
  run: { env },
}: AcceptedWindow): AsrService | undefined {
  // Silence is checked first, so a silent window reaches neither the local model nor OpenAI. A
  // local window ignores an OpenAI key.
  if (isSilent) return createSilenceService(env);
  if (isLocal) return createLlamaAsrService({ env });
  return openaiApiKey ? createOpenAIAsrService({ env, openaiApiKey }) : undefined;
}
