/*
 * Connects the messages of the page to a corpus recorder. Each handler reads its fields from an
 * untyped request, turns what is missing or of the wrong type into undefined or a default, and
 * passes the rest to the one recorder created here. Bad input for audio, video or frames is
 * answered with ok false and an error instead of an exception. Video and frames additionally need
 * permission for the screen.
 */
import { types } from 'node:util';

import type { MessageRouter } from '../../bridge/router.ts';
import type { Env } from '../../shared/env.ts';
import { asRecord, isRecord, textField, userIdOf } from '../../shared/input.ts';
import { bakeoffRecordEnabled } from '../../trust/recordingSwitches.ts';
import {
  type CorpusRecorder,
  createCorpusRecorder,
  type RecorderOptions,
  type RecordingMeta,
} from './corpusRecorder.ts';

const UNSEEN = { ok: false, error: 'recording the screen is not allowed' } as const;

export function isRecorderEnabled(env: Env = process.env): boolean {
  return bakeoffRecordEnabled(env);
}

/**
 * Receives what the page records of a meeting. If recording is off, there are no channels for it, and
 * this returns null.
 */
export function registerCorpusRecorderIpc(
  router: MessageRouter,
  {
    mayUseScreen,
    ...options
  }: RecorderOptions & {
    /** Whether the screen may be recorded now. */
    mayUseScreen(): boolean;
  },
  env: Env = process.env,
): CorpusRecorder | null {
  // Checked before the recorder is created, so that with recording off neither a recorder nor a
  // handler exists.
  if (!isRecorderEnabled(env)) return null;
  const recorder = createCorpusRecorder(options);
  router.handle('corpus:start', (_event, request) =>
    recorder.start(textField(request, 'meetingId') ?? '', readMeta(asRecord(request)['meta'])),
  );
  router.handle('corpus:audio', (_event, request) => {
    const pcm = bytesField(request, 'pcm');
    return pcm ? recorder.pushAudio(pcm) : { ok: false, error: 'pcm required' };
  });
  router.handle('corpus:video', (_event, request) => {
    // Asked for every chunk rather than once at the start, so a permission withdrawn during a
    // recording takes effect with the next message.
    if (!mayUseScreen()) return UNSEEN;
    const chunk = bytesField(request, 'chunk');
    return chunk ? recorder.pushVideo(chunk) : { ok: false, error: 'chunk required' };
  });
  router.handle('corpus:frame', (_event, request) => {
    if (!mayUseScreen()) return UNSEEN;
    const base64 = textField(request, 'base64');
    return base64
      ? recorder.pushFrame(base64, numberField(request, 'tsMs'))
      : { ok: false, error: 'base64 required' };
  });
  // A line counts as final unless isFinal is exactly false, so a page that leaves the field out
  // still sends final lines.
  router.handle('corpus:transcript', (_event, line) =>
    recorder.pushTranscript({
      text: textField(line, 'text') ?? '',
      channel: asRecord(line)['channel'],
      speaker: numberField(line, 'speaker'),
      speakerName: textField(line, 'speakerName'),
      isFinal: asRecord(line)['isFinal'] !== false,
      confidence: numberField(line, 'confidence'),
      absTsMs: numberField(line, 'tsMs'),
    }),
  );
  router.handle('corpus:stop', () => recorder.stop());
  return recorder;
}

function readMeta(meta: unknown): RecordingMeta {
  const { mic } = asRecord(meta);
  return {
    userId: userIdOf(meta),
    paceBucket: textField(meta, 'paceBucket'),
    meetingType: textField(meta, 'meetingType'),
    notes: textField(meta, 'notes'),
    mic: isRecord(mic) ? mic : undefined,
    startedAt: numberField(meta, 'startedAt'),
  };
}

function numberField(value: unknown, name: string): number | undefined {
  const field = asRecord(value)[name];
  // NaN and Infinity are of type number too, so they are excluded separately.
  return typeof field === 'number' && Number.isFinite(field) ? field : undefined;
}

/** Accepts any kind of view that the page may use. */
function bytesField(value: unknown, name: string): Uint8Array | undefined {
  const field = asRecord(value)[name];
  if (ArrayBuffer.isView(field)) {
    // The offset and length are needed because a view may cover only part of its buffer. An
    // Int16Array of 4 samples at byte offset 8 gives the 8 bytes from there, not the whole buffer.
    // The bytes are shared, not copied.
    return new Uint8Array(field.buffer, field.byteOffset, field.byteLength);
  }
  return types.isAnyArrayBuffer(field) ? new Uint8Array(field) : undefined;
}
