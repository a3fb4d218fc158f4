import { registerLiveAsrIpc } from '../../agent/asr/channels.ts';
import type { AttendeeSeeder } from '../../agent/asr/roster/attendeeSeeder.ts';
import type { LiveAsrDeps } from '../../agent/asr/liveAsrDeps.ts';
import {
  type CaptureStampSources,
  createCaptureStampResolver,
} from '../../agent/hub/captureStamps.ts';
import { voiceprintDbFor } from '../../agent/speaker/memoryAccess.ts';
import {
  createVoicePriorSessions,
  type VoicePriorSessions,
} from '../../agent/speaker/voicePriorSessions.ts';
import { createCaptureSessionStamper } from '../../agent/telemetry/captureSession.ts';
import { createCaptureDump } from '../../capture/captureDump.ts';
import { liveCapturesDir } from '../../capture/corpusRoot.ts';
import { frameStore } from '../../capture/savedFrames.ts';
import { detectFrameCache } from '../../screenVision/detectFrameCache.ts';
import type { GlossarySettings } from '../../secureStore/glossarySettings.ts';
import type { SecureKeyStore } from '../../secureStore/keyStore.ts';
import type { AppParts } from '../appParts.ts';

type Settings = Omit<CaptureStampSources, 'getConfigStore' | 'env'> & {
  readonly keyStore?: SecureKeyStore | undefined;
  readonly glossarySettings?: GlossarySettings | undefined;
  readonly attendeeSeeder?: AttendeeSeeder | undefined;
  readonly peekDiscovery: LiveAsrDeps['peekDiscovery'];
};

/** Serves a capture's windows. Gives the voices of the meetings, which are named afterwards. */
export function startLiveTranscription(
  { router, telemetry, late }: AppParts,
  settings: Settings,
): VoicePriorSessions {
  const voices = createVoicePriorSessions(async (userId) =>
    late.memory ? await voiceprintDbFor(late.memory, userId) : null,
  );
  registerLiveAsrIpc(router, {
    ...settings,
    telemetry,
    emitCaptureSession: createCaptureSessionStamper(
      telemetry,
      createCaptureStampResolver({ ...settings, getConfigStore: () => late.activeConfigStore }),
    ),
    getMemory: () => late.memory,
    voicePriorFor: voices.voicePriorFor,
    detectFrameCache,
    frameStore,
    captureDump: createCaptureDump(liveCapturesDir()),
  });
  return voices;
}
