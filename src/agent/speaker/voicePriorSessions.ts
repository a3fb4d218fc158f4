import type { MemoryDb } from '../../data/memory/database.ts';
import type { MeetingId, UserId } from '../../shared/ids.ts';
import type { VoicePrior } from '../asr/types.ts';
import type { BackgroundEmbedder } from './backgroundEmbedder.ts';
import { createMeetingVoices, type MeetingVoices } from './meetingVoices.ts';
import { createVoiceprintStore, type VoiceprintStore } from './voiceprintStore.ts';

/** What a meeting's live windows share: its known voices, and those heard so far. */
interface VoicePriorSession {
  readonly prior: VoicePrior;
  readonly meetingVoices: MeetingVoices;
}

/**
 * The voices of all meetings since the program started. A meeting's voices are kept until the user's
 * next capture starts, because they are named after the meeting.
 */
export interface VoicePriorSessions {
  /**
   * Returns the known voices of a live meeting, the same for all its windows. Resolves to undefined
   * without a database or without the model, which starts to load with the first call. Rejects if the
   * voiceprint tables can't be created; the next call tries again.
   */
  voicePriorFor(userId: UserId, meetingId: MeetingId): Promise<VoicePrior | undefined>;
  /** Returns the voices heard in a meeting's live windows, if it had any. Loads nothing. */
  meetingVoicesFor(userId: UserId, meetingId: MeetingId): MeetingVoices | undefined;
  endVoicePriorSessionsForUser(userId: UserId): void;
  /**
   * Returns whether the speaker model is installed, without which voices can't be distinguished. Loads
   * nothing.
   */
  hasModel(): boolean;
}

export function createVoicePriorSessions(
  dbFor: (userId: UserId) => Promise<MemoryDb | null>,
  embedder: BackgroundEmbedder,
): VoicePriorSessions {
  const sessions = new Map<string, VoicePriorSession>();
  return {
    async voicePriorFor(userId, meetingId) {
      const db = userId ? await dbFor(userId) : null;
      if (!db || !embedder.load()) return undefined;
      const key = sessionKey(userId, meetingId);
      let session = sessions.get(key);
      if (!session) {
        session = createVoicePriorSession(userId, embedder, createVoiceprintStore(db));
        sessions.set(key, session);
      }
      return session.prior;
    },
    meetingVoicesFor: (userId, meetingId) =>
      sessions.get(sessionKey(userId, meetingId))?.meetingVoices,
    endVoicePriorSessionsForUser(userId) {
      for (const key of sessions.keys()) {
        if (key.startsWith(sessionKey(userId, ''))) sessions.delete(key);
      }
    },
    hasModel: embedder.hasModel,
  };
}

/** No user id contains a NUL, so no user's keys can start like another's. */
function sessionKey(userId: UserId, meetingId: MeetingId): string {
  return `${userId}\0${meetingId}`;
}

function createVoicePriorSession(
  userId: UserId,
  embedder: BackgroundEmbedder,
  store: Pick<VoiceprintStore, 'identify'>,
): VoicePriorSession {
  const meetingVoices = createMeetingVoices();
  return {
    meetingVoices,
    prior: {
      async identify(audio, sampleRate, span) {
        const heard = await embedder.embed(audio, sampleRate);
        if (!heard) return null;
        const { vec, samples } = heard;
        const seconds = samples.length / (sampleRate || 1);
        const { startMs, endMs } = span ?? { startMs: 0, endMs: Math.round(seconds * 1000) };
        // This comes first: a voice is worth naming even if the store fails.
        meetingVoices.add({ vec, seconds, startMs, endMs }, { samples, sampleRate });
        return store.identify(userId, vec);
      },
    },
  };
}
