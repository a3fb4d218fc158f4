import { createHash } from 'node:crypto';
import { readdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import type { Answer, Refusal } from '../../bridge/answers.ts';
import { errorText } from '../../shared/errors.ts';
import { roundTo } from '../../shared/figures.ts';
import type { UserId } from '../../shared/ids.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import {
  type ChannelEvidence,
  type CorpusFrame,
  type CorpusFrameStamp,
  type CorpusMeta,
  type CorpusPaths,
  bundleNameFault,
  ensureCorpusDir,
  frameFile,
  readFramesIndex,
  readTranscript,
} from './corpusBundle.ts';
import { createMicrophoneMeter, type MicrophoneMeter } from './microphoneMeter.ts';
import { createRecordedLines, type RecordedLine, type RecordedLines } from './recordedLines.ts';
import { openRecordedSound, type RecordedSound } from './recordedSound.ts';
import { createRecordedVideo, type RecordedVideo } from './recordedVideo.ts';
import { RECORD_FRAME_BYTES } from './recordingFormat.ts';

/** What the page says of a recording. */
export interface RecordingMeta {
  readonly userId?: UserId | undefined;
  readonly paceBucket?: string | undefined;
  readonly meetingType?: string | undefined;
  readonly notes?: string | undefined;
  readonly mic?: Readonly<Record<string, unknown>> | undefined;
}

/** What the corpus recorder takes of live windows. Without a recording under way it does nothing. */
export interface CorpusRecorderPort {
  pushTranscript(entry: {
    readonly text: string;
    /** 1 for the engineer's side, 0 for the far end. */
    readonly channel: 0 | 1;
    readonly channelEvidence: ChannelEvidence;
    readonly speakerName?: string;
    readonly speakerRejected?: string;
    readonly isFinal: boolean;
    readonly absTsMs: number;
  }): unknown;
  noteFrameSupply(hasFrame: boolean): void;
  noteTileNames(names: readonly string[]): void;
}

/**
 * Records one meeting at a time into a bundle, beside the live path and without any effect on it. Sound,
 * video and frames are on the disk at once; the rest follows when the recording stops.
 */
export interface CorpusRecorder extends CorpusRecorderPort {
  /** A recording that still runs is finished first. One under the same id is gone on with. */
  start(meetingId: string, meta?: RecordingMeta): Promise<Answer>;
  /** Interleaved 16-bit samples of both channels. */
  pushAudio(pcm: Uint8Array): Promise<Answer>;
  /** A JPEG in base64, and when it was seen in epoch milliseconds. */
  pushFrame(base64: string, absTsMs?: number): Promise<Answer<{ readonly seq: number }>>;
  /** The next piece of one stream. */
  pushVideo(chunk: Uint8Array): Promise<Answer>;
  pushTranscript(line: RecordedLine): Answer;
  stop(): Promise<Answer<{ readonly meetingId: string }>>;
  isActive(): boolean;
}

interface Session {
  readonly meetingId: string;
  readonly meta: RecordingMeta;
  readonly paths: CorpusPaths;
  /** Epoch milliseconds of the first sample. */
  readonly startedAt: number;
  readonly sound: RecordedSound;
  readonly microphone: MicrophoneMeter;
  readonly video: RecordedVideo;
  readonly lines: RecordedLines;
  readonly frames: CorpusFrame[];
  /** What is still on its way to the disk. */
  readonly writing: Set<Promise<unknown>>;
  nextSeq: number;
  windows: number;
  withFrame: number;
  tileNames: readonly string[];
}

const NOT_RECORDING = { ok: false, error: 'no active session' } as const;

export interface RecorderOptions {
  /** Where the bundles lie. */
  readonly root?: string;
  readonly now?: () => number;
}

export function createCorpusRecorder(options: RecorderOptions = {}): CorpusRecorder {
  const { root, now = Date.now } = options;
  let session: Session | undefined;
  /** Starts run one after the other, and an end that comes meanwhile waits for them. */
  let starting: Promise<unknown> = Promise.resolve();

  const openSession = async (meetingId: string, meta: RecordingMeta): Promise<Session> => {
    const paths = await ensureCorpusDir(meetingId, root);
    const [earlierLines, frames, frameFiles] = await Promise.all([
      readTranscript(meetingId, root).catch(() => []),
      readFramesIndex(meetingId, root),
      readdir(paths.framesDir),
    ]);
    const sound = await openRecordedSound(paths.audioWav);
    const heldMs = Math.round(sound.ms);
    return {
      meetingId,
      meta,
      paths,
      startedAt: now() - heldMs,
      sound,
      microphone: createMicrophoneMeter(),
      video: createRecordedVideo(paths.videoWebm, join(paths.dir, `video-${heldMs}.webm`)),
      lines: createRecordedLines(earlierLines),
      frames,
      writing: new Set(),
      nextSeq: Math.max(-1, ...frameFiles.map((name) => Number.parseInt(name, 10) || 0)) + 1,
      windows: 0,
      withFrame: 0,
      tileNames: [],
    };
  };

  const finish = async (ending: Session): Promise<void> => {
    const { paths, writing, video, sound, frames, lines } = ending;
    await Promise.allSettled(writing);
    await video.close();
    await sound.close();
    await Promise.all([
      writeJsonFile(paths.framesJson, frames),
      writeJsonFile(paths.transcriptJson, lines.entries),
      writeJsonFile(paths.metaJson, metaOf(ending)),
    ]);
  };

  const offsetIn = ({ startedAt }: Session, absTsMs = now()): number =>
    Math.max(0, Math.round((Number.isFinite(absTsMs) ? absTsMs : now()) - startedAt));

  /** Works on the session of the call, whose end waits for it. */
  const write = <Result>(work: (to: Session) => Promise<Result>): Promise<Result | Refusal> => {
    if (!session) return Promise.resolve(NOT_RECORDING);
    const { writing } = session;
    const written = work(session);
    writing.add(written);
    const forget = () => writing.delete(written);
    written.then(forget, forget);
    return written;
  };

  return {
    async start(meetingId, meta = {}) {
      if (!meetingId) return { ok: false, error: 'meetingId required' };
      const nameFault = bundleNameFault(meetingId);
      if (nameFault) return { ok: false, error: `meetingId ${nameFault}` };
      const running = session;
      session = undefined;
      const started = starting.then(async () => {
        // What is missing of the last recording keeps the next one from nothing.
        if (running) await finish(running).catch(tellFailure);
        session = await openSession(meetingId, meta);
      });
      starting = started.catch(() => undefined);
      await started;
      return { ok: true };
    },
    pushAudio: (pcm) =>
      write(async ({ sound, microphone }) => {
        const whole = pcm.subarray(0, pcm.length - (pcm.length % RECORD_FRAME_BYTES));
        if (whole.length === 0) return { ok: true };
        microphone.add(whole);
        try {
          await sound.append(whole);
          return { ok: true };
        } catch (error) {
          return { ok: false, error: `audio write failed: ${errorText(error)}` };
        }
      }),
    pushFrame: (base64, absTsMs) =>
      write(async (to) => {
        const seq = to.nextSeq++;
        const tsMs = offsetIn(to, absTsMs);
        const jpeg = Buffer.from(base64, 'base64');
        await writeFile(frameFile(to.paths, seq), jpeg);
        to.frames.push({ seq, tsMs, sha256: createHash('sha256').update(jpeg).digest('hex') });
        return { ok: true, seq };
      }),
    pushVideo: (chunk) =>
      write(async ({ video }) => {
        await video.append(chunk);
        return { ok: true };
      }),
    pushTranscript(line) {
      if (!session) return NOT_RECORDING;
      if (typeof line.text !== 'string' || line.text.trim() === '') {
        return { ok: false, error: 'empty text' };
      }
      session.lines.add(line, offsetIn(session, line.absTsMs));
      return { ok: true };
    },
    noteFrameSupply(hasFrame) {
      if (!session) return;
      session.windows += 1;
      if (hasFrame) session.withFrame += 1;
    },
    noteTileNames(names) {
      if (session && Array.isArray(names)) session.tileNames = [...(names as readonly string[])];
    },
    async stop() {
      if (!session) await starting;
      if (!session) return NOT_RECORDING;
      const ending = session;
      session = undefined;
      await finish(ending);
      return { ok: true, meetingId: ending.meetingId };
    },
    isActive: () => session !== undefined,
  };
}

function tellFailure(error: unknown): void {
  console.error('[corpus recorder] The last recording is incomplete:', errorText(error));
}

function metaOf(session: Session): CorpusMeta {
  const { meetingId, meta, startedAt, sound, video, microphone, tileNames } = session;
  return {
    meetingId,
    userId: meta.userId || 'unknown',
    capturedAtIso: new Date(startedAt).toISOString(),
    durationMs: Math.round(sound.ms),
    paceBucket: meta.paceBucket || 'steady',
    meetingType: meta.meetingType || 'generic',
    notes: meta.notes || undefined,
    videoBytes: video.bytes || undefined,
    mic: microphone.stamp(meta.mic),
    frames: frameStampOf(session),
    tileNames: tileNames.length > 0 ? tileNames : undefined,
  };
}

function frameStampOf({ windows, withFrame }: Session): CorpusFrameStamp | undefined {
  if (windows === 0) return undefined;
  const missing = windows - withFrame;
  return { windows, withFrame, missing, missRate: roundTo(missing / windows, 4) };
}
