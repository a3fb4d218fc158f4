/*
 * Checks how the tee decides who said a line and what it hands to the recorder. Each row gives the
 * expected evidence and channel, 1 for the engineer and 0 for others, followed by the fields that
 * differ from a plain line.
 */
import { expect, test, vi } from 'vitest';

import type { HeardSegment } from './runAsrWindow.ts';
import { createTranscriptKeeper } from './transcriptKeeper.ts';
import { createTranscriptTee } from './transcriptTee.ts';

// Stronger evidence overrides weaker: in the third row, the name Ana Ruiz gives channel 0 although
// both the onset and the right channel point to the engineer. A rejected name doesn't count as a
// name, so the onset decides there.
test.each<[string, 0 | 1, Partial<HeardSegment>]>([
  ['name', 1, { speaker: ' Sam ', onset: 'other' }],
  ['name', 1, { speaker: 'Holt Sam' }],
  ['name', 0, { speaker: 'Ana Ruiz', onset: 'self', channel: 'right' }],
  ['name', 0, { speaker: 'Samantha Holt' }],
  ['onset', 1, { onset: 'self', speakerRejected: 'Ana Ruiz' }],
  ['onset', 0, { onset: 'other', channel: 'right' }],
  ['dominance', 1, { onset: 'unknown', channel: 'right' }],
  ['default', 0, { onset: 'unknown' }],
])('decides the channel of a recorded line by %s: %i', (channelEvidence, channel, evidence) => {
  const pushTranscript = vi.fn();
  const forUser = vi.fn();
  const tee = createTranscriptTee({
    meetingId: 'meeting',
    windowStartMs: 0,
    selfName: 'Sam Holt',
    recorder: { pushTranscript },
    memory: { forUser },
    keeper: createTranscriptKeeper(),
  });
  const line = { text: 'Yes', speaker: '', timestamp: '2026-06-02T10:00:00.500Z', isFinal: true };
  tee({ ...line, ...evidence });
  const { speaker, speakerRejected } = evidence;
  // The strict comparison also fails on keys that are present but undefined, so `speakerName` and
  // `speakerRejected` must be left out when empty.
  expect(pushTranscript.mock.calls).toStrictEqual([
    [
      {
        text: 'Yes',
        channel,
        channelEvidence,
        ...(speaker ? { speakerName: speaker.trim() } : {}),
        ...(speakerRejected ? { speakerRejected } : {}),
        isFinal: true,
        absTsMs: Date.UTC(2026, 5, 2, 10) + 500,
        windowStartMs: 0,
      },
    ],
  ]);
  // The options have no `userId`, so the tee returns before it reaches the keeper.
  expect(forUser).not.toHaveBeenCalled();
});
