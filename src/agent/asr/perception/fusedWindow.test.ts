/*
 * Runs fusePerceptionWindow on artificial recordings and fixed model answers, so that each result
 * follows from the two alone. fuse builds the audio from stretches and hands over the answer, a
 * string as it stands and anything else as JSON. The tests move from answers that are no
 * transcript, through garbled fields and lines the audio can't have contained, to names withheld
 * because of a channel or a voice.
 */
import { expect, test, vi } from 'vitest';

import { recordingOf, type Stretch } from '../audio/testAudio.ts';
import type { VoicePrior } from '../types.ts';
import type { FusedWindowInput } from './fusedRequest.ts';
import { fusePerceptionWindow } from './fusedWindow.ts';

const START = 1_000_000;

/** Returns the result for a window with this audio and this model answer. */
const fuse = (
  answer: unknown,
  stretches: Stretch[],
  window: Partial<FusedWindowInput> = {},
  voicePrior?: VoicePrior,
) =>
  fusePerceptionWindow(
    { audioWavBase64: recordingOf(...stretches), windowStartMs: START, ...window },
    {
      generate: () => Promise.resolve(typeof answer === 'string' ? answer : JSON.stringify(answer)),
      voicePrior,
    },
  );

/**
 * Makes no claim about isSelf, so isZarn comes from the channels unless a test adds one.
 */
const line = (speaker: string, offsetMs: number, text = 'Hello.') => ({ speaker, text, offsetMs });
/**
 * Hears the same person in whatever it is asked about. A cos of 0.6 passes the gate, as aboveGate
 * shows in the tests below.
 */
const knows = (name: string, cos = 0.6): VoicePrior => ({ identify: async () => ({ name, cos }) });

// The last three are valid JSON, but only an object counts as an answer. An empty object does, as
// the next test shows.
test.each(['', 'Sorry.', '[]', 'null', '42'])('the answer %j is no transcript', async (text) => {
  expect(await fuse(text, [[10, 1000, 0]])).toEqual({
    utterances: [],
    isUnreadable: true,
    tileNames: [],
    detect: { detected: false, affectsUser: false },
  });
});

test('what the model left out or garbled gets its default value', async () => {
  expect(await fuse({}, [[10, 1000, 0]])).toMatchObject({
    onsets: [],
    voicePrior: { utterances: 0 },
  });
  // Neither a number as text nor a string as time is converted, and an entry that is no object
  // still yields a line. Tile names differ: what isn't a string is dropped, while an empty string
  // stays.
  const utterances = [{ text: 7, offsetMs: '5' }, 'x'];
  const result = await fuse({ utterances, tileNames: ['Dora', 5, ''] }, [[10, 1000, 0]]);
  const empty = { speaker: '', text: '', isZarn: false, tsMs: START };
  expect(result).toMatchObject({ utterances: [empty, empty], tileNames: ['Dora', ''] });
});

test('a model that loops in a name or a topic leaves no endless text behind', async () => {
  // 100,000 characters. The topic, the question and the trigger phrase copied from it are cut to
  // 1000 each, which leaves room below 5000 only if the speaker is cut as well.
  const endless = 'again and '.repeat(10_000);
  const utterances = [{ ...line(endless, 0), isSelf: false }];
  const detect = { detected: true, topic: endless, directedQuestion: endless };
  const result = await fuse({ utterances, detect }, [[10, 1000, 0]]);
  expect(JSON.stringify(result).length).toBeLessThan(5000);
  expect(result).toMatchObject({ utterances: [{ text: 'Hello.' }], detect: { detected: true } });
});

test('an invalid time doesn’t lose a line', async () => {
  // Written by hand because JSON.stringify would turn Infinity into null, whereas 1e400 is parsed
  // as Infinity.
  const answer = `{"utterances":[{"text":"One.","offsetMs":1e400},{"text":"Two.","offsetMs":500}]}`;
  const { utterances } = await fuse(answer, [[10, 1000, 0]]);
  expect(utterances.map(({ tsMs }) => tsMs)).toEqual([START, START + 500]);
});

test('text that nobody can have spoken is dropped, along with the topic found in it', async () => {
  const detect = { detected: true, topic: 'Shipping' };
  const answer = (length: number) => ({
    utterances: [{ ...line('Dora', 0, 'x'.repeat(length)), isSelf: true }],
    tileNames: ['Dora'],
    detect,
  });
  // Half a second of sound, then silence. In the test, 30 characters (60 per voiced second) are
  // still believed and 31 (62 per second) are not.
  const halfVoiced: Stretch[] = [
    [5, 1000, 0],
    [50, 0, 0],
  ];
  expect((await fuse(answer(30), halfVoiced)).utterances).toHaveLength(1);

  const identify = vi.fn(async () => null);
  const empty = {
    utterances: [],
    tileNames: ['Dora'],
    detect: { detected: false, affectsUser: false },
    channelHealth: expect.any(Object),
  };
  expect(await fuse(answer(31), halfVoiced, {}, { identify })).toEqual(empty);
  // Dropped text must not cost a voice lookup, so the check has to come first.
  expect(identify).not.toHaveBeenCalled();
  // With no voiced sound, a single character is too much, and the rate is null because there is
  // nothing to divide by.
  expect(await fuse(answer(1), [[50, 0, 0]], { reportDropped: true })).toEqual({
    ...empty,
    dropped: {
      reason: 'silence_guard',
      chars: 1,
      voicedSeconds: 0,
      charsPerVoicedSecond: null,
      utterances: [expect.objectContaining({ speaker: 'Dora', isZarn: false })],
      detect: expect.objectContaining(detect),
    },
  });
  // If there is no text at all, there is nothing to doubt.
  expect((await fuse({ detect }, [[50, 0, 0]])).detect.detected).toBe(true);
});

test.each([
  ['Shall we ship it?', true],
  ['Nobody said this', false],
])('the topic raised by %j stays: %j', async (triggerPhrase, detected) => {
  // These nine lines start between seconds 5 and 13, in the silence after the first second, so
  // only they are dropped. The topic goes with them if its trigger phrase isn't in the line that
  // stays.
  const invented = Array.from({ length: 9 }, (_, index) =>
    line('Mika', 5000 + index * 1000, 'Nobody said this, or anything like it.'),
  );
  const answer = {
    utterances: [line('Dora', 0, 'Shall we ship it?'), ...invented],
    detect: { detected: true, topic: 'Shipping', triggerPhrase },
  };
  const audio: Stretch[] = [
    [10, 1000, 0],
    [140, 0, 0],
  ];
  expect(await fuse(answer, audio, { reportDropped: true })).toMatchObject({
    utterances: [{ speaker: 'Dora' }],
    onsets: ['other'],
    detect: { detected },
    dropped: { utterances: { length: 9 } },
  });
});

test("if the audio can't be read, the model's answer stands", async () => {
  // Far more text than a readable recording of this kind would justify, but without audio there is
  // no measure to doubt it by, and no voice to ask about.
  const utterances = [{ ...line('Zed', 0, 'x'.repeat(5000)), isSelf: true }];
  const window = { audioWavBase64: 'T2dnUw==', selfName: 'Zed' };
  expect(await fuse({ utterances }, [], window, knows('Mika'))).toMatchObject({
    utterances: [{ speaker: 'Zed', isZarn: true }],
    onsets: ['unknown'],
    channelHealth: { audioChannelHealth: 'undecodable' },
    voicePrior: { wired: true, asked: 0 },
  });
});

test('channels and known voices withhold names, but only once per line', async () => {
  const utterances = [
    line('Zed Park', 0),
    line('Dora Quill', 2000),
    line('Dora Quill', 4000),
    line('Mika Vance', 6000),
    line('Other-1', 8000),
  ];
  // Four seconds of the room with a faint echo on the engineer's channel, two of the engineer
  // alone, four of the room again. The lines, two seconds apart, fall two, one and two into these
  // stretches.
  const audio: Stretch[] = [
    [40, 1000, 50],
    [20, 0, 1000],
    [40, 1000, 50],
  ];
  const window = { selfName: 'Zed Park', names: ['Dora Quill', 'Mika Vance'] };
  const result = await fuse({ utterances }, audio, window, knows('Mika'));
  expect(result.onsets).toEqual(['other', 'other', 'self', 'other', 'other']);
  expect(
    result.utterances.map(({ speaker, speakerRejected }) => [speaker, speakerRejected]),
  ).toEqual([
    // The engineer's name on the far end, a voice that belongs to somebody else, and a colleague's name
    // on the engineer's microphone.
    ['', 'Zed Park'],
    ['', 'Dora Quill'],
    ['', 'Dora Quill'],
    ['Mika Vance', undefined],
    ['Other-1', undefined],
  ]);
  // Three names were withheld, but hedged is 1: only the second line lost its name to the voice,
  // the others to the channels. The voice's "Mika" agrees with "Mika Vance", and "Other-1" is no
  // name to withhold.
  expect(result.voicePrior).toEqual({
    wired: true,
    utterances: 5,
    asked: 4,
    opinions: 4,
    aboveGate: 4,
    hedged: 1,
    skippedNearEnd: 0,
    rosterSize: 2,
    topCos: 0.6,
  });
});

test('a voice heard behind the engineer is counted, but changes nothing', async () => {
  const answer = { utterances: [line('Dora Quill', 0)] };
  // The room is clearly audible at 600, but the engineer's channel is louder, so the voice's
  // opinion counts under skippedNearEnd instead of hedged.
  const result = await fuse(answer, [[20, 600, 1000]], {}, knows('Mika'));
  expect(result.utterances[0]).toMatchObject({ speaker: 'Dora Quill', isZarn: true });
  expect(result.voicePrior).toMatchObject({ aboveGate: 1, hedged: 0, skippedNearEnd: 1 });
});
