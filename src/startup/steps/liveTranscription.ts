/*
 * Sets up live transcription and the recognition of voices that goes with it. One background
 * embedder serves the voice sessions, which are created first because the channels ask them for a
 * prior. They are also returned, so that the caller can name the voices later.
 */
import { registerLiveAsrIpc } from '../../agent/asr/channels.ts';
import type { LiveAsrDeps } from '../../agent/asr/liveAsrDeps.ts';
import { createBackgroundEmbedder } from '../../agent/speaker/backgroundEmbedder.ts';
import { voiceprintDbFor } from '../../agent/speaker/memoryAccess.ts';
import {
  createVoicePriorSessions,
  type VoicePriorSessions,
} from '../../agent/speaker/voicePriorSessions.ts';
import type { AgentContext } from '../../core/context/agentContext.ts';
import { createCaptureDump } from '../../data/recording/captureDump.ts';
import { liveCapturesDir } from '../../data/recording/corpusRoot.ts';
import { frameStore } from '../../data/recording/savedFrames.ts';
import { detectFrameCache } from '../../data/screen/detectFrameCache.ts';
import type { AppParts } from '../appParts.ts';

/**
 * What transcription needs beyond the shared context. The types come from `LiveAsrDeps`, so a
 * change there shows up here.
 */
type OwnParts = Pick<
  LiveAsrDeps,
  'glossarySettings' | 'inferenceModeSettings' | 'attendeeSeeder' | 'getCorpusRecorder' | 'keeper'
>;

/** Handles a capture's windows. Returns the voices of the meetings, which are named afterwards. */
export function startLiveTranscription(
  { router, capture, stops }: AppParts,
  context: AgentContext,
  own: OwnParts,
): VoicePriorSessions {
  const embedder = createBackgroundEmbedder();
  stops.set('speakerModel', embedder.stop);
  // Memory is looked up at each request, since it may not be open yet. Until then there is no
  // voiceprint database, which is expressed as null.
  const voices = createVoicePriorSessions(async (userId) => {
    const memory = context.getMemory();
    return memory ? await voiceprintDbFor(memory, userId) : null;
  }, embedder);
  // `own` is spread after the context, so it wins if both have a field of the same name.
  registerLiveAsrIpc(router, {
    ...context,
    ...own,
    peekDiscovery: context.discovery.peek,
    voicePriorFor: voices.voicePriorFor,
    mayUseScreen: capture.mayUseScreen,
    detectFrameCache,
    frameStore,
    captureDump: createCaptureDump(liveCapturesDir()),
  });
  return voices;
}
