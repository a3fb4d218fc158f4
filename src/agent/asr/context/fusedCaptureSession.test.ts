/*
 * Exercises the rolling context of a meeting through the session's public methods. Most tests call
 * `windowContext` first, because that enters the meeting and `commitWindow` ignores a meeting that
 * is not the current one. They then commit windows and read the context again at a later time.
 * Times are small offsets from zero, so the two-minute limits can be hit exactly.
 */
import { expect, test } from 'vitest';

import type { AsrUtterance } from '../types.ts';
import { createFusedCaptureSession } from './fusedCaptureSession.ts';

const SECOND = 1000;
const said = (speaker: string, text: string, second: number): AsrUtterance => ({
  speaker,
  text,
  isZarn: false,
  tsMs: second * SECOND,
});

test('a window’s context holds the last two minutes and the topics found', () => {
  const session = createFusedCaptureSession({ env: {} });
  // The strict comparison also requires that `priorTranscript` is absent, not merely undefined.
  expect(session.windowContext('m', 0, ['Ana Ruiz'], ['Card'])).toStrictEqual({
    names: ['Ana Ruiz'],
    alreadySurfacedTitles: ['Card'],
  });
  // For a window starting at second 121, the context covers second 1 up to, but not including,
  // second 121. The line at 0 is therefore too old, and the one at 121 is not yet prior.
  const lines = [
    said('Ana Ruiz', 'Too old', 0),
    said('', 'Just in time', 1),
    said('Bo Li', 'Now', 121),
  ];
  const verdict = { detected: true, affectsUser: false };
  session.commitWindow('m', lines, { ...verdict, topic: 'Rollback' });
  session.commitWindow('m', [said('Bo Li', 'Now', 122)], { ...verdict, topic: 'card' });
  session.commitWindow('m', [], { detected: false, affectsUser: false, topic: 'Not convincing' });
  expect(session.windowContext('m', 121 * SECOND, ['Ana Ruiz'], ['Card'])).toEqual({
    names: ['Ana Ruiz', 'Bo Li'],
    priorTranscript: 'Other: Just in time',
    alreadySurfacedTitles: ['Card', 'Rollback'],
  });
  // Names match regardless of case, and the caller's spelling wins. Ana Ruiz, with a single line
  // so far, is not added from the transcript, whereas Bo Li was heard in two commits.
  expect(session.windowContext('m', 121 * SECOND, ['BO LI']).names).toEqual(['BO LI']);
});

test('a topic is found once in a meeting, unless its card failed', () => {
  const failedTopics = new Set<string>();
  const session = createFusedCaptureSession({ failedTopics, env: {} });
  const topicsAt = (second: number) =>
    session.windowContext('m', second * SECOND).alreadySurfacedTitles;
  // Besides checking the empty start, this call enters the meeting. Without it, the commits below
  // would be ignored.
  expect(topicsAt(0)).toEqual([]);
  for (const topic of ['Rollback', 'Sharding']) {
    session.commitWindow('m', [said('', topic, 1)], { detected: true, affectsUser: false, topic });
  }
  // The session keeps a reference to this set, so a failure added later still counts. Rollback was
  // found at second 1: it stays known up to second 121, while its lines are still in the context,
  // and may be found again from 122.
  failedTopics.add('Rollback');
  expect(topicsAt(121)).toEqual(['Rollback', 'Sharding']);
  expect(topicsAt(122)).toEqual(['Sharding']);
  expect(topicsAt(3 * 60 * 60)).toEqual(['Sharding']);
});

test('another meeting starts from scratch, and late results of the old one change nothing', () => {
  const session = createFusedCaptureSession({ env: {} });
  session.windowContext('old', 0);
  const lines = [said('Ana Ruiz', 'We should ship on Friday', 1)];
  session.commitWindow('old', lines, undefined, ['Ana Ruiz']);
  expect(session.tileNamesSeen('old')).toEqual(['Ana Ruiz']);
  session.windowContext('new', 2 * SECOND);
  // The meeting key no longer matches, so the commit returns before it compares or stores
  // anything.
  expect(session.commitWindow('old', lines)).toEqual({ echoDropped: 0 });
  expect(session.tileNamesSeen('old')).toEqual([]);
  // The old lines are from second 1 and would fall within this window's two minutes if they had
  // leaked across.
  expect(session.windowContext('new', 2 * SECOND)).not.toHaveProperty('priorTranscript');
});

test('what a model reads aloud from its context does not enter the context again', () => {
  const session = createFusedCaptureSession({ env: {} });
  session.windowContext('m', 0);
  session.commitWindow('m', [
    said('Ana', "Let's ship it on Friday!", 1),
    said('Bo', 'Yeah, right.', 2),
  ]);
  // Case, punctuation and spacing are ignored, and so is the speaker, so Bo's line counts as an
  // echo of Ana's. "yeah right" has 10 characters, below the minimum of 12, and is kept although
  // it repeats.
  const echoes = [said('Bo', "let's ship it  on friday", 31), said('Ana', 'Yeah, right.', 32)];
  expect(session.commitWindow('m', echoes)).toEqual({ echoDropped: 1 });
  expect(session.windowContext('m', 60 * SECOND).priorTranscript).toBe(
    "Ana: Let's ship it on Friday!\nBo: Yeah, right.\nAna: Yeah, right.",
  );
  // At second 200, only lines from second 80 onwards are compared. The sentence from second 1 is
  // out of reach, so repeating it counts as real speech.
  const later = [said('Bo', "Let's ship it on Friday", 200)];
  expect(session.commitWindow('m', later)).toEqual({ echoDropped: 0 });
});

test('every window counts towards the frame cadence, which belongs to the meeting', () => {
  const frameCadence = { enabled: true, frontLoadWindows: 1, refreshEveryWindows: 2 };
  const session = createFusedCaptureSession({ frameCadence, env: {} });
  // The duplicate and the window without a frame both add to the count, which reaches two, so B is
  // sent as a refresh. C follows directly after it and is held back.
  const reasons = ['A', 'A', undefined, 'B', 'C'].map(
    (frame) => session.frameDecision('m', frame).reason,
  );
  expect(reasons).toEqual(['front-load', 'dedup', 'no-frame', 'refresh', 'cadence']);
  expect(session.frameDecision('next', 'C').reason).toBe('front-load');
});

test('tile names are collected, but only reach the model on request', () => {
  // The switch accepts "1" but not "true". Even when it is on, the name cut off by an ellipsis
  // stays out.
  for (const [value, names] of [
    ['true', []],
    ['1', ['Ana Ruiz']],
  ] as const) {
    const session = createFusedCaptureSession({ env: { KELVO_TILE_ROSTER_SEED: value } });
    session.windowContext('m', 0);
    session.commitWindow('m', [], undefined, ['Ana Ruiz', 'Bo L…']);
    expect(session.windowContext('m', 0).names).toEqual(names);
  }
});

test('in a long meeting, only the latest lines and topics are kept', () => {
  // All three lines lie within the two minutes before second 10, so only the two limits can remove
  // anything.
  const session = createFusedCaptureSession({ maxTailUtterances: 2, maxTopics: 1, env: {} });
  session.windowContext('m', 0);
  for (const [index, text] of ['One', 'Two', 'Three'].entries()) {
    session.commitWindow('m', [said('', text, index)], {
      detected: true,
      affectsUser: false,
      topic: text,
    });
  }
  expect(session.windowContext('m', 10 * SECOND)).toMatchObject({
    priorTranscript: 'Other: Two\nOther: Three',
    alreadySurfacedTitles: ['Three'],
  });
});
