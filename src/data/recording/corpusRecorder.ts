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
  /** When its first sample was heard, in epoch milliseconds. */
  readonly startedAt?: number | undefined;
}

/**
 * What the corpus recorder takes of live windows. Each window's start tells which recording it is of: the
 * last words of a meeting often come when the next one is being recorded. Without a recording of its sound
 * nothing is done.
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
  /** No sound that began later is in it. */
  endedAt: number;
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
  /** Once it has ended: all that was told of it until now is on the disk. */
  saved: Promise<void>;
  isSaveDue: boolean;
}

/** The page may be wrong about when a recording began, but not by more than it takes to start one. */
const LONGEST_START_MS = 60_000;
/** A page that doesn't tell it starts the recording a little after the sound. */
const LATE_START_MS = 1000;

const NOT_RECORDING = { ok: false, error: 'no active session' } as const;

export interface RecorderOptions {
  /** Where the bundles lie. */
  readonly root?: string;
  readonly now?: () => number;
}

export function createCorpusRecorder(options: RecorderOptions = {}): CorpusRecorder {
  const { root, now = Date.now } = options;
  let session: Session | undefined;
  /** The one before, of which there may be more to tell. */
  let ended: Session | undefined;
  /** Starts run one after the other, and an end that comes meanwhile waits for them. */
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
    const sound = await openRecordedSound(paths.audioWav);
    const heldMs = Math.round(sound.ms);
    return {
      meetingId,
      meta,
      paths,
      startedAt: startedAt - heldMs,
      endedAt: Infinity,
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
      saved: Promise.resolve(),
      isSaveDue: false,
    };
  };

  const finish = async (ending: Session): Promise<void> => {
    const { writing, video, sound } = ending;
    await Promise.allSettled(writing);
    await video.close();
    await sound.close();
    await save(ending);
  };

  /** Detaches the running session at once. */
  const end = async (ending: Session, endedAt = now()): Promise<void> => {
    session = undefined;
    ending.endedAt = endedAt;
    ended = ending;
    const finished = finish(ending);
    ending.saved = finished.catch(() => undefined);
    await finished;
  };

  /** The recording that the window's sound is in; the running one for whoever doesn't tell. */
  const recordingOf = (windowStartMs: number | undefined): Session | undefined =>
    windowStartMs === undefined
      ? session
      : [session, ended].find(
          (each) =>
            each && windowStartMs > each.startedAt - LATE_START_MS && windowStartMs < each.endedAt,
        );

  /** What is told of a recording that has ended is saved once more. */
  const noteChange = (changed: Session): void => {
    if (changed === session || changed.isSaveDue) return;
    changed.isSaveDue = true;
    changed.saved = changed.saved
      .then(() => {
        changed.isSaveDue = false;
        return save(changed);
      })
      .catch(tellFailure);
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
      const calledAt = now();
      const { startedAt: told = calledAt } = meta;
      const startedAt = Math.abs(calledAt - told) <= LONGEST_START_MS ? told : calledAt;
      // What is missing of the last recording keeps the next one from nothing.
      const finished = session && end(session, startedAt).catch(tellFailure);
      const started = starting.then(async () => {
        await finished;
        await ended?.saved;
        // It is gone on with.
        if (ended?.meetingId === meetingId) ended = undefined;
        session = await openSession(meetingId, meta, startedAt);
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
