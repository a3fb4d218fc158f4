/*
 * Tests the consult memory from stored cards, notes and meetings to the finished prompt blocks.
 * Most tests store cards with asked(), then call consult(), which asks a question at a fixed
 * moment on 30 September and returns the blocks. Times come from at(), so that the order of cards
 * and the gaps between them are exact. The key words, which decide whether two questions are the
 * same, are tested directly.
 */
import { beforeEach, expect, test } from 'vitest';

import { newTestArchive } from '../../../core/meetings/testArchive.ts';
import { addProjectMemoryEntry } from '../../../data/memory/projectMemory.ts';
import { asMeetingId, type UserId } from '../../../shared/ids.ts';
import type { MobileQuestionV1 } from '../relay/protocol.ts';
import { loadConsultMemory } from './consultMemory.ts';
import { keyWords } from './keyWords.ts';

let archive: ReturnType<typeof newTestArchive>;
// Each test gets its own archive, since cards left by another would change lists and counts. With
// void, the hook returns nothing.
beforeEach(() => void (archive = newTestArchive()));

/**
 * Months count from 0, so 8 is September. The time is built as local time, which is why the
 * expected texts can say 3:05 pm.
 */
const at = (day: number, minute = 0) => new Date(2026, 8, day, 15, minute).toISOString();

/** Stores a card from the phone in the form that the drain and the question consumer use. */
async function asked(askedAt: string, question: string, answer = '', userId?: UserId) {
  const sections = answer ? [{ heading: 'h', items: [answer, 5] }] : undefined;
  const card = { requestedQuery: question, askedAt, sections };
  await archive.addCard(asMeetingId(`mobile-qa:${askedAt.slice(0, 10)}`), card, userId);
}

/**
 * The question is asked at(30), so a card has to be earlier than that to count as past.
 */
const consult = (question: string, more: Partial<MobileQuestionV1> = {}) =>
  loadConsultMemory({ id: 'q', at: at(30), question, briefDate: '', ...more }, archive.deps);

const HEADING =
  '## What you asked me before (earlier phone sessions, newest first — history, not a source; for questions about their work only)';

// Of six cards, two remain. The others belong to another user, repeat a question from the
// conversation apart from case and end marks, were asked at the very moment of the question, or
// have a blank question. The shown answer is cut to 200 characters: "Sync " takes 5, then 194
// times x and the ellipsis.
test('earlier questions are listed newest first, without those in the conversation', async () => {
  await asked(at(28), 'What is next?', `**Sync** ${'x'.repeat(250)}`);
  await asked(at(29, 5), 'Who is there?');
  await asked(at(29, 6), 'Somebody else’s', '', 'tomas');
  await asked(at(29, 7), 'Anything on the RELEASE?!');
  await asked(at(30), 'At this very moment');
  await archive.addCard('mobile-qa:x', { requestedQuery: ' ' });
  const { pastConsults } = await consult('?', {
    history: [{ question: 'anything on the release', answerMarkdown: '' }],
  });
  expect(pastConsults?.split('\n')).toEqual([
    HEADING,
    '',
    '- [Tue 29 Sep, 3:05 pm] "Who is there?"',
    `- [Mon 28 Sep, 3:00 pm] "What is next?" → you answered: Sync ${'x'.repeat(194)}…`,
  ]);
});

// All 29 questions are listed, but only the newer ones can keep their answers: Q29 still has one,
// while Q1 is reduced to the question. The slice skips the heading and the blank line.
test('long answers make room for more questions, and the total length stays limited', async () => {
  for (let day = 1; day <= 29; day += 1) await asked(at(day), `Q${day}`, 'y'.repeat(300));
  const lines = (await consult('?')).pastConsults?.split('\n').slice(2) ?? [];
  expect(lines).toHaveLength(29);
  expect([lines[0], lines.at(-1)]).toEqual([
    expect.stringMatching(/"Q29" → you answered/),
    expect.stringMatching(/"Q1"$/),
  ]);
});

// The first consult reads the card with its old wording, so a result kept from it without noticing
// the update would fail here.
test('a card that is corrected later is read again', async () => {
  await asked(at(28), 'Old wording?');
  await consult('?');
  archive.deps.db.exec(
    `UPDATE surfacing_cards SET payload = replace(payload, 'Old wording', 'New wording')`,
  );
  expect((await consult('?')).pastConsults).toContain('"New wording?"');
});

const WHO = 'Who is on call this week?';
const BILLING = 'any update on the billing migration?';

// A habit needs two follow-ups within 10 minutes each. One follow-up is too few, 11 minutes is too
// late, and the same question again is no follow-up. In the case with two wordings, the follow-ups
// after 1 and 9 minutes share the words billing, migration and update, so they form one group of
// 2, and both spellings are shown.
test.each<[string, readonly (readonly [day: number, minute: number, question: string])[], string]>([
  [
    'the usual follow-up',
    [1, 2, 3].flatMap((day) => [[day, 0, WHO] as const, [day, 1, BILLING] as const]),
    `3 times with: "${BILLING}".`,
  ],
  [
    'two wordings of the same question',
    [
      [1, 0, WHO],
      [1, 1, BILLING],
      [2, 0, 'who’s on call this week'],
      [3, 0, WHO],
      [3, 9, 'Any updates on the billing migrations'],
    ],
    `2 times with: "${BILLING}", "Any updates on the billing migrations".`,
  ],
  [
    'a follow-up that was asked only once',
    [
      [1, 0, WHO],
      [1, 1, BILLING],
    ],
    '',
  ],
  [
    'a follow-up that came too late',
    [1, 2].flatMap((day) => [[day, 0, WHO] as const, [day, 11, BILLING] as const]),
    '',
  ],
  [
    'the same question again',
    [1, 2].flatMap((day) => [[day, 0, WHO] as const, [day, 1, WHO] as const]),
    '',
  ],
])('predicts the next question only from a habit: %s', async (_name, consults, expected) => {
  for (const [day, minute, question] of consults) await asked(at(day, minute), question);
  const { likelyNext } = await consult('who is on call this week');
  expect(likelyNext).toBe(
    expected &&
      `## Likely next (from their habits)\n\n- After asking this, they have followed up ${expected}`,
  );
  // Once the conversation contains the follow-up in any similar wording, it is no longer
  // predicted. This one has the same three key words, so the overlap is 1.
  const history = [{ question: 'Any billing migration update', answerMarkdown: '' }];
  expect((await consult('who is on call this week', { history })).likelyNext).toBe('');
});

// The expected words are sorted, without filler and in the singular. "class" keeps its ending
// because of the double s, and "v2.1" loses only the dots at its end.
test.each([
  ['What’s on my calendar today?', 'calendar today what'],
  ['Who was in the last meetings?', 'last meeting who'],
  ["who's leading the class", 'class leading s who'],
  ['is it?', ''],
  ['v2.1... and PROJ-12', '12 proj v2.1'],
])('%s is about: %s', (question, words) => {
  expect(keyWords(question).join(' ')).toBe(words);
});

test('notes and recent meetings are included, and a part that fails doesn’t affect the others', async () => {
  const { store, userId, db } = archive.deps;
  await archive.analyse('m1', { shortSummary: 'The retries.' });
  const note = (section: 'team' | 'activeWork' | 'user', content: string) =>
    addProjectMemoryEntry(store, userId, section, { content, reason: '' });
  await note('team', 'Callum\nis on call.');
  await note('user', 'Not one of these.');
  // This note alone is longer than the whole block may be, so it is dropped and only the team note
  // is expected.
  await note('activeWork', `Long ${'z'.repeat(1500)}`);
  const blocks = await consult('?');
  expect(blocks.recentMeetings).toContain('meetingId: m1');
  expect(blocks.datedNotes).toMatch(
    /^## Team and current work .+\n\n- \[2026-06-01\] Callum is on call\.$/,
  );
  // Without this table the past consults can't be read. Both blocks made from them go missing
  // together, while the other two readers still deliver.
  db.exec('DROP TABLE card_changes');
  expect(Object.keys(await consult('?'))).toEqual(['recentMeetings', 'datedNotes']);
});
