/*
 * Compares the page for one meeting with its expected text, from a test archive filled with an
 * analysis, a series entry, transcript lines and cards. The tests cover the full layout, the notes
 * about what was cut, ids without a page, and the engineer's corrections. The last one also goes
 * through the search, since both ways to a card must show its correction.
 */
import { expect, test } from 'vitest';

import { getMeetingDetailImpl } from './meetingDetail.ts';
import { searchPastMeetingsImpl } from './searchPastMeetings.ts';
import { newTestArchive } from './testArchive.ts';

test('shows one meeting as a page', async () => {
  const { deps, analyse, inSeries, addCard, say } = newTestArchive();
  // Blank decisions, participants and questions must disappear and not be counted. The context has
  // 237 characters before "that it holds", so the expected "tha…" marks a cut after 240.
  await analyse('m1', {
    summary: 'Orders went out\ntwice.',
    decisions: [
      {
        decision: 'A unique  key',
        context: `${'so '.repeat(79)}that it holds`,
        participants: ['henrik dahl', ' ', 'Ana'],
        affectsUser: true,
      },
      { decision: ' ' },
    ],
    actions: [
      { action: 'Count duplicates', owner: ' Mira ', deadline: 'Thursday', context: 'first' },
    ],
    openQuestions: [{ text: 'When?', affectsUser: true }, { text: '' }],
  });
  await inSeries('m1', 'Order sync', '2026-05-29T11:00:00.000Z');
  // "unknown" isn't listed as a participant. The transcript's "Henrik Dahl" comes first and
  // absorbs the "henrik dahl" of the decision; Ana and the action's owner follow.
  await say('m1', '2026-05-29T11:00:00.000Z', ['unknown: hm', 'Henrik Dahl: hello']);
  // The second section has no heading, so its item continues the list under "Cause".
  const sections = [{ heading: 'Cause', items: ['a retry', ' '] }, { items: ['a delay'] }];
  await addCard('m1', { title: 'Retries', sections });
  // A card without a title is shown under its id.
  await addCard('m1', { id: 'untitled' });
  const { ok, text } = await getMeetingDetailImpl({ meetingId: ' m1 ' }, deps);
  expect(ok).toBe(true);
  expect(text).toBe(`# Order sync
Date: 2026-05-29
meetingId: m1

## Summary
Orders went out
twice.

## Participants
Henrik Dahl, Ana, Mira

## Decisions (1)
- A unique key — ${'so '.repeat(79)}tha… (by: henrik dahl, Ana) ⚑ affects you

## Action items (1)
- Count duplicates (owner: Mira) [due: Thursday] — first

## Open questions (1)
- When? ⚑ affects you

## Cards (2)

### Retries
### Cause
- a retry
- a delay

### untitled`);
});

test('says what a long page leaves out, and where to find it', async () => {
  const { deps, addCard, analyse } = newTestArchive();
  const times = <Item>(count: number, item: Item) => Array<Item>(count).fill(item);
  // Each list is slightly longer than its limit: 15 decisions, 15 action items and 10 questions
  // are shown, and 20 of the 21 cards below.
  await analyse('m1', {
    decisions: times(16, { decision: 'yes' }),
    actions: times(17, { action: 'do' }),
    openQuestions: times(11, { text: 'why' }),
    topics: [],
  });
  for (let n = 0; n < 21; n += 1) await addCard('m1', { title: 'card' });
  const { text } = await getMeetingDetailImpl({ meetingId: 'm1' }, deps);
  // The expression picks out the lines with an ellipsis and a space, which here are the notes
  // about omissions. Each names the tool that leads to the rest.
  expect(text.match(/^.*… .*$/gm)).toEqual([
    '- … 1 more decision not shown — use search_transcript with meetingId: m1 to read the discussion.',
    '- … 2 more action items not shown — use list_action_items (dateFrom/dateTo: 2026-06-01) for the full list.',
    '- … 1 more open question not shown — use search_transcript with meetingId: m1 to read the discussion.',
    "… 1 more card not shown — use search_past_meetings with the card's topic to reach it.",
  ]);
});

// The three cases are a meeting with an empty analysis, an id that was never stored, and an id for
// answers to the phone, which has no page although it holds a card.
test.each(['empty', 'gone', 'mobile-qa:2026-06-01'])('has no page for %s', async (meetingId) => {
  const { deps, analyse, addCard } = newTestArchive();
  await analyse('empty');
  await addCard('mobile-qa:2026-06-01', { title: 'answer' });
  expect(await getMeetingDetailImpl({ meetingId }, deps)).toEqual({
    ok: false,
    text: `Meeting not found: ${meetingId}. Use search_past_meetings first.`,
  });
});

test('what the engineer corrected is returned corrected', async () => {
  const { deps, addCard } = newTestArchive();
  const sections = [{ heading: 'Retries', items: ['sixty seconds'] }];
  // The line break in the note must become a space, as the pattern below expects the sentence on
  // one line.
  const correctedByUser = { note: 'They come\nevery thirty seconds.', at: '' };
  await addCard('m1', { title: 'Retries', sections, correctedByUser });
  // The correction has to come before the card's old wording, which stays on the page. "[^]" also
  // matches line breaks, so any number of lines may lie between them.
  const corrected = /engineer.+: They come every thirty seconds\.\s[^]*sixty seconds/;
  expect((await getMeetingDetailImpl({ meetingId: 'm1' }, deps)).text).toMatch(corrected);
  // The query matches the outdated wording, and the hit must still carry the correction.
  expect((await searchPastMeetingsImpl({ query: 'sixty' }, deps)).text).toMatch(corrected);
});
