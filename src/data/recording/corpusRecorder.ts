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
import { openRecordedAudio, type RecordedAudio } from './recordedAudio.ts';
import { createRecordedLines, type RecordedLine, type RecordedLines } from './recordedLines.ts';
import { createRecordedVideo, type RecordedVideo } from './recordedVideo.ts';
import { RECORD_FRAME_BYTES } from './recordingFormat.ts';

/** What the page says about a recording. */
export interface RecordingMeta {
  readonly userId?: UserId | undefined;
  readonly paceBucket?: string | undefined;
  readonly meetingType?: string | undefined;
  readonly notes?: string | undefined;
  readonly mic?: Readonly<Record<string, unknown>> | undefined;
  /** When its first sample was heard, in epoch milliseconds. */
  readonly startedAt?: number | undefined;
}

/**
 * What the corpus recorder receives about live windows. Each window's start shows which recording it
 * belongs to, because the last words of a meeting often arrive when the next one is already being
 * recorded. Does nothing if the audio isn't being recorded.
 */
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
    readonly windowStartMs: number;
  }): unknown;
  noteFrameSupply(hasFrame: boolean, windowStartMs?: number): void;
  noteTileNames(names: readonly string[], windowStartMs?: number): void;
}

/**
 * Records one meeting at a time into a bundle, without affecting the live path. Audio, video and frames
 * are written to disk immediately, and the rest when the recording stops.
 */
export interface CorpusRecorder extends CorpusRecorderPort {
  /** Finishes any current recording first. A recording with the same id is continued. */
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
  /** When the first sample was heard, in epoch milliseconds. */
  readonly startedAt: number;
  /** It contains no audio that started later. */
  endedAt: number;
  readonly audio: RecordedAudio;
  readonly microphone: MicrophoneMeter;
  readonly video: RecordedVideo;
  readonly lines: RecordedLines;
  readonly frames: CorpusFrame[];
  /** What is still being written to disk. */
  readonly writing: Set<Promise<unknown>>;
  nextSeq: number;
  windows: number;
  withFrame: number;
  tileNames: readonly string[];
  /** Resolves after the end, when everything reported so far is on disk. */
  saved: Promise<void>;
  isSaveDue: boolean;
}

/**
 * The page may be wrong about when a recording started, but by no more than the time it takes to start
 * one.
 */
const LONGEST_START_MS = 60_000;
/** If the page doesn't say when the audio started, it was slightly before the recording. */
const LATE_START_MS = 1000;

const NOT_RECORDING = { ok: false, error: 'no active session' } as const;

export interface RecorderOptions {
  /** The folder for the bundles. */
  readonly root?: string;
  readonly now?: () => number;
}

export function createCorpusRecorder(options: RecorderOptions = {}): CorpusRecorder {
  const { root, now = Date.now } = options;
  let session: Session | undefined;
  /** The previous recording, about which more may still arrive. */
  let ended: Session | undefined;
  /** Starts run one after the other, and an end that arrives in the meantime waits for them. */
  let starting: Promise<unknown> = Promise.resolve();

  const openSession = async (
    meetingId: string,
    meta: RecordingMeta,
    startedAt: number,
  ): Promise<Session> => {
    const paths = await ensureCorpusDir(meetingId, root);
    const [earlierLines, frames, frameFiles] = await Promise.all([
      readTranscript(meetingId, root).catch(() => []),
      readFramesIndex(meetingId, root),
      readdir(paths.framesDir),
    ]);
    const audio = await openRecordedAudio(paths.audioWav);
    const heldMs = Math.round(audio.ms);
    return {
      meetingId,
      meta,
      paths,
      startedAt: startedAt - heldMs,
      endedAt: Infinity,
      audio,
      microphone: createMicrophoneMeter(),
      video: createRecordedVideo(paths.videoWebm, join(paths.dir, `video-${heldMs}.webm`)),
      lines: createRecordedLines(earlierLines),
      frames,
      writing: new Set(),
      nextSeq: Math.max(-1, ...frameFiles.map((name) => Number.parseInt(name, 10) || 0)) + 1,
      windows: 0,
      withFrame: 0,
      tileNames: [],
      saved: Promise.resolve(),
      isSaveDue: false,
    };
  };

  const finish = async (ending: Session): Promise<void> => {
    const { writing, video, audio } = ending;
    await Promise.allSettled(writing);
    await audio.close();
    try {
      await save(ending);
    } finally {
      await video.close();
    }
  };

  /** Detaches the current session immediately. */
  const end = async (ending: Session, endedAt = now()): Promise<void> => {
    session = undefined;
    ending.endedAt = endedAt;
    ended = ending;
    const finished = finish(ending);
    ending.saved = finished.catch(() => undefined);
    await finished;
  };

  /**
   * Returns the recording that contains the window's audio. If the caller doesn't say when that
   * started, returns the current one.
   */
  const recordingOf = (windowStartMs: number | undefined): Session | undefined =>
    windowStartMs === undefined
      ? session
      : [session, ended].find(
          (each) =>
            each && windowStartMs > each.startedAt - LATE_START_MS && windowStartMs < each.endedAt,
        );

  /** If more is reported about a finished recording, it is saved again. */
  const noteChange = (changed: Session): void => {
    if (changed === session || changed.isSaveDue) return;
    changed.isSaveDue = true;
    changed.saved = changed.saved
      .then(() => {
        changed.isSaveDue = false;
        return save(changed);
      })
      .catch(logFailure);
  };

  const offsetIn = ({ startedAt }: Session, absTsMs = now()): number =>
    Math.max(0, Math.round((Number.isFinite(absTsMs) ? absTsMs : now()) - startedAt));

  /** Runs on the session that is current at the time of the call. That session's end waits for it. */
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
      const calledAt = now();
      const { startedAt: reportedStart = calledAt } = meta;
      const startedAt =
        Math.abs(calledAt - reportedStart) <= LONGEST_START_MS ? reportedStart : calledAt;
      // If the last recording is incomplete, that doesn't affect the next one.
      const finished = session && end(session, startedAt).catch(logFailure);
      const started = starting.then(async () => {
        await finished;
        await ended?.saved;
        // The recording is being continued.
        if (ended?.meetingId === meetingId) ended = undefined;
        session = await openSession(meetingId, meta, startedAt);
      });
      starting = started.catch(() => undefined);
      await started;
      return { ok: true };
    },
    pushAudio: (pcm) =>
      write(async ({ audio, microphone }) => {
        const whole = pcm.subarray(0, pcm.length - (pcm.length % RECORD_FRAME_BYTES));
        if (whole.length === 0) return { ok: true };
        microphone.add(whole);
        try {
          await audio.append(whole);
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
      const recording = recordingOf(line.windowStartMs);
      if (!recording) return NOT_RECORDING;
      if (typeof line.text !== 'string' || line.text.trim() === '') {
        return { ok: false, error: 'empty text' };
      }
      recording.lines.add(line, offsetIn(recording, line.absTsMs));
      noteChange(recording);
      return { ok: true };
    },
    noteFrameSupply(hasFrame, windowStartMs) {
      const recording = recordingOf(windowStartMs);
      if (!recording) return;
      recording.windows += 1;
      if (hasFrame) recording.withFrame += 1;
      noteChange(recording);
    },
    noteTileNames(names, windowStartMs) {
      const recording = recordingOf(windowStartMs);
      if (!recording || !Array.isArray(names)) return;
      recording.tileNames = [...(names as readonly string[])];
      noteChange(recording);
    },
    async stop() {
      if (!session) await starting;
      if (!session) return NOT_RECORDING;
      const { meetingId } = session;
      await end(session);
      return { ok: true, meetingId };
    },
    isActive: () => session !== undefined,
  };
}

async function save(recording: Session): Promise<void> {
  const { paths, frames, lines } = recording;
  await Promise.all([
    writeJsonFile(paths.framesJson, frames),
    writeJsonFile(paths.transcriptJson, lines.entries),
    writeJsonFile(paths.metaJson, metaOf(recording)),
  ]);
}

function logFailure(error: unknown): void {
  console.error('[corpus recorder] The last recording is incomplete:', errorText(error));
}

function metaOf(session: Session): CorpusMeta {
  const { meetingId, meta, startedAt, audio, video, microphone, tileNames } = session;
  return {
    meetingId,
    userId: meta.userId || 'unknown',
    capturedAtIso: new Date(startedAt).toISOString(),
    durationMs: Math.round(audio.ms),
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
