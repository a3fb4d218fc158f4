/*
 * Sends single windows through runAsrWindow with a fake speech service and looks at the outcome
 * for the caller, the telemetry events and the transcript segments. The helper collects the last
 * two. Its sink throws after noting an event, so a window must get through despite failing
 * telemetry. The clock stands still at START, which makes durations 0 and timestamps predictable.
 */
import { expect, test } from 'vitest';

import { withClass } from '../../../shared/llmErrors.ts';
import type { TelemetryEvent } from '../../../shared/telemetry.ts';
import { recordingOf } from '../audio/testAudio.ts';
import type { AsrService, AsrWindowInput, AsrWindowResult } from '../types.ts';
import { type HeardSegment, runAsrWindow } from './runAsrWindow.ts';

const START = Date.UTC(2026, 5, 2, 10);
const WINDOW = {
  audioWavBase64: recordingOf([10, 1, 1]),
  windowStartMs: START,
  frameAgeMs: 0,
  frameCadenceReason: 'disabled',
};
/**
 * These 16 bytes hold a frame header with the height 0438 and the width 0780 in hex, so the event
 * reports 1920 by 1080.
 */
const FRAME = Buffer.from('ffd8ffc0000b08043807800101220000', 'hex').toString('base64');
const AUDIO = { audioBytes: 4000, audioDurationMs: 1000 };

/** Returns the window's event without its empty fields, and the lines that were passed on. */
async function run(window: AsrWindowInput, answer: () => AsrWindowResult) {
  const events: TelemetryEvent[] = [];
  const segments: HeardSegment[] = [];
  const asrService: AsrService = {
    modelLabel: 'model',
    channels: 'stereo',
    transcribeWindow: async (input) => {
      // The reason is for the event alone, so runAsrWindow takes it out before the call. A
      // mismatch throws inside the service and thus appears as a failed call.
      expect(input).not.toHaveProperty('frameCadenceReason');
      return answer();
    },
  };
  const outcome = await runAsrWindow(window, {
    asrService,
    telemetry: {
      emit(event) {
        // The round trip through JSON drops undefined fields, so the strict comparisons below list
        // only those that have a value.
        events.push(JSON.parse(JSON.stringify(event)) as TelemetryEvent);
        throw new Error('disk full');
      },
    },
    appendTranscript: (segment) => segments.push(segment),
    now: () => START,
    runId: 'run',
    engineerName: 'Sam Holt',
  });
  return { outcome, events, segments };
}

test('a window with a frame is reported as numbers and passed on line by line', async () => {
  // The empty speaker stays empty although the engineer's name is known, because only placeholder
  // labels are replaced.
  const line = {
    text: 'Yes',
    isZarn: true,
    speaker: '',
    speakerRejected: 'Ana',
    tsMs: START + 500,
  };
  const detect = {
    detected: true,
    affectsUser: false,
    topic: 'Rollback',
    materiality: 'low',
  } as const;
  const result: AsrWindowResult = {
    utterances: [line],
    usage: { inputTokens: 7, outputTokens: 0, cacheReadInputTokens: 0, audioInputTokens: 5 },
    estimatedCostUsd: 0,
    detect,
    tileNames: [],
    channelHealth: { audioChannelHealth: 'mono', audioChannels: 1 },
    onsets: ['self'],
  };
  const { outcome, events, segments } = await run(
    { ...WINDOW, frameJpegBase64: FRAME },
    () => result,
  );
  expect(outcome).toStrictEqual({ utterances: [line], detect });
  expect(segments).toStrictEqual([
    {
      text: 'Yes',
      speaker: '',
      speakerRejected: 'Ana',
      channel: 'right',
      onset: 'self',
      timestamp: '2026-06-02T10:00:00.500Z',
      isFinal: true,
    },
  ]);
  expect(events).toStrictEqual([
    {
      kind: 'live_asr_window',
      runId: 'run',
      ok: true,
      utteranceCount: 1,
      durationMs: 0,
      frameBytes: 16,
      frameWidth: 1920,
      frameHeight: 1080,
      frameCadenceReason: 'disabled',
      visionTileLabels: 0,
      visionTileLabelsUsable: 0,
      frameAgeMs: 0,
      ...AUDIO,
      audioChannelHealth: 'mono',
      audioChannels: 1,
      model: 'model',
      inputTokens: 7,
      outputTokens: 0,
      audioInputTokens: 5,
      estimatedCostUsd: 0,
      fused: true,
      topicDetected: true,
      detectAffectsUser: false,
      detectMateriality: 'low',
    },
  ]);
});

test.each(['SERVER', 'BLOCKED'] as const)(
  'a window that fails with %s says so to the page',
  async (errorClass) => {
    const { outcome } = await run(WINDOW, () => {
      throw withClass(new Error('refused'), errorClass);
    });
    expect(outcome.modelFailure).toBe(errorClass);
  },
);

test('a failed call leaves an empty window and an event that says so', async () => {
  const { outcome, events, segments } = await run(WINDOW, () => {
    throw new Error('refused');
  });
  // An error without a class counts as ERROR. runAsrWindow returns before it passes on any lines,
  // so there are no segments.
  expect([outcome, segments]).toStrictEqual([{ utterances: [], modelFailure: 'ERROR' }, []]);
  expect(events).toStrictEqual([
    {
      kind: 'live_asr_window',
      runId: 'run',
      ok: false,
      utteranceCount: 0,
      durationMs: 0,
      frameCadenceReason: 'disabled',
      ...AUDIO,
      model: 'model',
      errorCode: 'ASR_ERROR',
    },
  ]);
});

test('the engineer’s lines have their name, but never a line that somebody else started', async () => {
  // With the onset self, the label Other-1 becomes the engineer's name. With other, the label
  // stays and the channel is left out. A blank speaker stays blank but keeps the channel.
  const line = { text: 'Yes', isZarn: true, speaker: 'Other-1', tsMs: START };
  const { segments } = await run(WINDOW, () => ({
    utterances: [line, line, { ...line, speaker: '' }],
    onsets: ['self', 'other', 'self'],
  }));
  expect(segments.map(({ speaker, channel }) => [speaker, channel])).toEqual([
    ['Sam Holt', 'right'],
    ['Other-1', undefined],
    ['', 'right'],
  ]);
});

// None of these is accepted as a date: NaN fails every comparison, 1e15 lies beyond the year 9999
// and -5 is negative. The time at which the call started takes their place.
test.each([Number.NaN, 1e15, -5])('a window that starts at %s counts from now', async (start) => {
  const line = { text: 'Yes', isZarn: false, speaker: '' };
  const { segments } = await run({ ...WINDOW, windowStartMs: start }, () => ({
    utterances: [
      { ...line, tsMs: start + 500 },
      { ...line, tsMs: Number.NaN },
    ],
  }));
  // Neither line has a time within a window that begins at START, so both get START itself. For
  // -5, the first line's time is 495.
  const timestamp = new Date(START).toISOString();
  expect(segments).toMatchObject([{ timestamp }, { timestamp }]);
});
