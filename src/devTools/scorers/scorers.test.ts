/*
 * Pins down the three scorers with small invented meetings and exact figures. The inputs sit right
 * at the limits, such as an utterance one millisecond too late or a question with a single term,
 * so a shifted limit changes a count. The helpers fill in the fields that a case doesn't care
 * about.
 */
import { expect, test } from 'vitest';

import type { MeetingId } from '../../shared/ids.ts';
import { diffCalendarVsCapture } from './calendarCaptureDiff.ts';
import { type AskedQuestion, scoreChatMissedDetect } from './chatMissedDetect.ts';
import { type ScorerCard, scoreSpokeItAloud } from './spokeItAloud.ts';

/**
 * Cards surface at 0 by default, so the time of an utterance is also its lag.
 */
const card = (cardId: string, text: string, surfacedTsMs = 0): ScorerCard => ({
  cardId,
  meetingId: 'm',
  surfacedTsMs,
  text,
});
const said = (text: string, tsMs: number, isZarn = true) => ({ text, tsMs, isZarn });

test('a card counts as spoken if the engineer repeats it soon, and mere fragments are marked', () => {
  const cards = [
    card('rollout', 'Deploy pipeline uses blue green rollout'),
    card('unheard', 'Billing exports nightly'),
    card('empty', 'the and of'),
  ];
  // Only the fourth utterance counts for the first card: the others are by someone else, at the
  // very moment of the card, 1 ms past the window, or about another subject. It has four terms
  // (use, blue, green, rollout), three of them among the card's six. So containment is 3/4, and
  // jaccard is 3 / (6 + 4 - 3) = 3/7.
  const spoken = scoreSpokeItAloud('m', cards, [
    said('the blue green rollout, by others', 10_000, false),
    said('blue green rollout', 0),
    said('blue green rollout', 60_001),
    said('we use the blue green rollout', 20_000),
    said('billing', 21_000),
  ]);
  expect(spoken).toMatchObject({
    hits: [{ cardId: 'rollout', lagMs: 20_000, containment: 0.75, jaccard: 3 / 7, strict: false }],
    cardsConsidered: 3,
    userUtterancesConsidered: 4,
    utterancesTotal: 5,
    cardsSpokenAloudStrict: 0,
  });
  // The most complete echo counts, and of two equal ones the earlier.
  const echoes = [
    said('deploy pipeline uses blue green rollout', 60_000),
    said('blue green rollout', 50_000),
    said('deploy pipeline today', 5000),
  ];
  // The echoes are out of time order on purpose: the one at 5,000 ms is the earliest but matches
  // only in part, and the two full ones are listed with the later first.
  const [best] = scoreSpokeItAloud('m', cards, echoes).hits;
  expect(best).toMatchObject({ lagMs: 50_000, containment: 1 });
  // A lag of exactly 60,000 ms is still inside the window.
  const strict = scoreSpokeItAloud('m', cards, echoes.slice(0, 1));
  expect(strict).toMatchObject({ hits: [{ lagMs: 60_000 }], cardsSpokenAloudStrict: 1 });
});

test('a question about something that the meeting had discussed was missed by detection', () => {
  const ask = (questionText: string, meetingId?: MeetingId): AskedQuestion => ({
    runId: questionText,
    meetingId,
    questionText,
    surface: 'mobile_voice',
  });
  const transcripts = new Map([
    ['m', 'The deploy pipeline is red again'],
    ['silent', ''],
  ]);
  // The first question has three terms, and two of them occur in the transcript: 2/3 is above the
  // default threshold of 0.6. The second matches nothing and counts as unanswerable. The other
  // three are skipped: one has a single term, one an empty transcript and one no meeting.
  const scored = scoreChatMissedDetect(
    [
      ask('how does the deploy pipeline work', 'm'),
      ask('who owns billing exports', 'm'),
      ask('pipeline?', 'm'),
      ask('deploy pipeline red', 'silent'),
      ask('deploy pipeline red'),
    ],
    transcripts,
  );
  expect(scored).toMatchObject({ questionsConsidered: 2, unanswerable: 1, skipped: 3 });
  expect(scored.flags).toMatchObject([
    { coverage: expect.closeTo(2 / 3), matchedTerms: ['deploy', 'pipeline'] },
  ]);
});

test('captured meetings are counted by type', () => {
  const meeting = (id: string, meetingType?: string) => ({ id, title: id, meetingType });
  // The ids are compared as strings, so '3' and '4' count as captured. The two types with one
  // meeting each check the order by name.
  const diff = diffCalendarVsCapture(
    [meeting('1', 'review'), meeting('2'), meeting('3', 'daily'), meeting('4', 'daily')],
    { wasCaptured: ({ id }) => id > '2' },
  );
  expect(diff.perType).toEqual([
    { meetingType: 'daily', total: 2, captured: 2, skipped: 0, captureRate: 1 },
    { meetingType: 'review', total: 1, captured: 0, skipped: 1, captureRate: 0 },
    { meetingType: 'unclassified', total: 1, captured: 0, skipped: 1, captureRate: 0 },
  ]);
});
