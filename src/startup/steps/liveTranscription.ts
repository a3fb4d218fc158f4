import { registerLiveAsrIpc } from '../../agent/asr/channels.ts';
import type { LiveAsrDeps } from '../../agent/asr/liveAsrDeps.ts';
import type { HubContext } from '../../agent/hub/hubContext.ts';
import { voiceprintDbFor } from '../../agent/speaker/memoryAccess.ts';
import {
  createVoicePriorSessions,
  type VoicePriorSessions,
} from '../../agent/speaker/voicePriorSessions.ts';
import { createCaptureDump } from '../../capture/captureDump.ts';
import { liveCapturesDir } from '../../capture/corpusRoot.ts';
import { frameStore } from '../../capture/savedFrames.ts';
import { detectFrameCache } from '../../screenVision/detectFrameCache.ts';
import type { AppParts } from '../appParts.ts';

type OwnParts = Pick<
  LiveAsrDeps,
  'glossarySettings' | 'inferenceModeSettings' | 'attendeeSeeder' | 'getCorpusRecorder' | 'keeper'
>;

/** Serves a capture's windows. Gives the voices of the meetings, which are named afterwards. */
export function startLiveTranscription(
  { router }: AppParts,
  hub: HubContext,
  own: OwnParts,
): VoicePriorSessions {
  const voices = createVoicePriorSessions(async (userId) => {
    const memory = hub.getMemory();
    return memory ? await voiceprintDbFor(memory, userId) : null;
  });
  registerLiveAsrIpc(router, {
    ...hub,
    ...own,
    peekDiscovery: hub.discovery.peek,
    voicePriorFor: voices.voicePriorFor,
    detectFrameCache,
    frameStore,
    captureDump: createCaptureDump(liveCapturesDir()),
  });
  return voices;
}
