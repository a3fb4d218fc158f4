import type { MeetingId } from '../../../src/shared/ids.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import type { AudioWindow } from './windowCutter.ts';

/** What a development build of the program records of a meeting, for its developers' tools. */
export interface CorpusRecording {
  /** Receives the audio piece by piece. The recording starts with the first one. */
  add(piece: AudioWindow): void;
  /** Call this once the last words have been transcribed, because they belong to the recording. */
  stop(): void;
}

const FRAME_INTERVAL_MS = 5000;

let latest: CorpusRecording | undefined;

/**
 * Other builds offer no way to record. A meeting never waits for its recording, and never fails because
 * of it.
 */
export function recordCorpus(
  { bridge, account }: Session,
  meetingId: MeetingId,
  frame: () => Promise<string | undefined>,
): CorpusRecording {
  // Undefined if nothing is recorded.
  const corpus = bridge.corpus as typeof bridge.corpus | undefined;
  if (!corpus) return { add: () => undefined, stop: () => undefined };

  let sent: Promise<unknown> | undefined;
  /** One at a time, so that the audio stays in order. */
  const send = (request: () => Promise<unknown>): void => {
    sent = sent?.then(request).catch(() => undefined);
  };
  const sendFrame = async (seenAt: number): Promise<void> => {
    const base64 = await frame();
    if (base64 !== undefined) send(() => call(corpus.frame(base64, seenAt)));
  };
  let lastFrame = Promise.resolve();
  const takeFrame = (seenAt = Date.now()): void => {
    lastFrame = sendFrame(seenAt);
  };
  let timer: ReturnType<typeof setInterval> | undefined;

  const recording: CorpusRecording = {
    add({ samples, startMs }) {
      if (!sent) {
        latest = recording;
        // The first frame belongs to the first piece of audio.
        const startedAt = Math.round(startMs);
        takeFrame(startedAt);
        timer = setInterval(() => takeFrame(), FRAME_INTERVAL_MS);
        sent = call(
          corpus.start(recordingName(meetingId, startedAt), { userId: account.id, startedAt }),
        ).catch(() => undefined);
      }
      send(() => call(corpus.audio(samples)));
    },
    stop() {
      clearInterval(timer);
      // A frame that is just being captured belongs to the meeting.
      void lastFrame.then(() => {
        // The start of the next meeting has already ended this recording.
        if (latest === recording) send(() => call(corpus.stop()));
      });
    },
  };
  return recording;
}

/** Sorts by time, in UTC. The replays of voices ignore recordings with any other kind of name. */
function recordingName(meetingId: MeetingId, startedAt: number): string {
  const time = new Date(startedAt).toISOString().replaceAll(/\D/g, '');
  return `mtg-${time.slice(0, 8)}-${time.slice(8, 14)}-${meetingId.slice(0, 4)}`;
}
