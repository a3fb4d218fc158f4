import type { MeetingId } from '../../../src/shared/ids.ts';
import { createQueue } from '../../../src/shared/queue.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { createScreenVideo } from './screenVideo.ts';
import type { AudioWindow } from './windowCutter.ts';

/** What a development build of the program records of a meeting, for its developers' tools. */
export interface CorpusRecording {
  /** Receives the audio piece by piece. The recording starts with the first one. */
  add(piece: AudioWindow): void;
  /** Call this once the last words have been transcribed, because they belong to the recording. */
  stop(): void;
}

const FRAME_INTERVAL_MS = 5000;
/** How long a recording waits for its last frames, because an encoder that hangs must not keep it open. */
const LAST_FRAMES_MS = 30_000;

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

  /** One at a time, so that the audio stays in order. */
  const inOrder = createQueue();
  /** Rejects what arrives after the next meeting has started, because it would end up there. */
  const sendOrFail = (request: () => Promise<unknown>): Promise<void> =>
    inOrder(async () => {
      if (latest !== recording) throw new Error('This recording has ended');
      await request();
    });
  const send = (request: () => Promise<unknown>): void =>
    void sendOrFail(request).catch(() => undefined);

  const video = createScreenVideo((piece) => sendOrFail(() => call(corpus.video(piece))));
  const sendFrame = async (seenAt: number, sinceStart: number): Promise<void> => {
    const base64 = await frame();
    if (base64 === undefined) return;
    send(() => call(corpus.frame(base64, seenAt)));
    await video.add(base64, sinceStart).catch(() => undefined);
  };
  /** Resolves once every frame so far has arrived, since on a busy machine one may overtake another. */
  let framesSent = Promise.resolve();
  const takeFrame = (startedAt: number, seenAt = Date.now()): void => {
    const earlier = framesSent;
    framesSent = sendFrame(seenAt, Math.max(0, seenAt - startedAt)).then(() => earlier);
  };
  let timer: ReturnType<typeof setInterval> | undefined;

  const recording: CorpusRecording = {
    add({ samples, startMs }) {
      if (!timer) {
        latest = recording;
        const startedAt = Math.round(startMs);
        send(() =>
          call(
            corpus.start(recordingName(meetingId, startedAt), { userId: account.id, startedAt }),
          ),
        );
        // The first frame belongs to the first piece of audio.
        takeFrame(startedAt, startedAt);
        timer = setInterval(() => takeFrame(startedAt), FRAME_INTERVAL_MS);
      }
      send(() => call(corpus.audio(samples)));
    },
    stop() {
      clearInterval(timer);
      // A frame that is just being captured belongs to the meeting. The start of the next one has
      // already ended this recording.
      const tooLate = new Promise((resolve) => setTimeout(resolve, LAST_FRAMES_MS));
      void Promise.race([framesSent, tooLate]).then(() => {
        send(() => call(corpus.stop()));
        video.close();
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
