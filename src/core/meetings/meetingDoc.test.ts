/*
 * Ties the exact search text of a meeting to its format number. One meeting with an analysis and a
 * card is turned into a document and compared with the text recorded under the current
 * `DOC_FORMAT`, so a changed text fails until a new number and its text are entered.
 */
import { expect, test } from 'vitest';

import type { StoredCardPayload } from '../../data/memory/card.ts';
import { DOC_FORMAT, meetingDoc } from './meetingDoc.ts';

/**
 * `Required` makes the compiler demand a value for each field of a card, including new ones. The
 * diagrams, the source and the requested query are set to show that they stay out of the text.
 */
const CARD: Required<StoredCardPayload> = {
  id: 'srf_1',
  type: 'context',
  title: 'Retries',
  sections: [{ heading: 'Why', items: ['Twice', 'Late'], source: 'jira' }, { items: ['Lost'] }],
  diagrams: [{ label: 'Flow', content: 'a -> b' }],
  sideBySideDiagrams: { left: { content: 'queue' }, right: { content: 'table' } },
  supersedes: 'srf_0',
  affectsUser: true,
  isRequested: true,
  requestedQuery: 'Why twice?',
  correctedByUser: { note: 'Once', at: '2026-06-01T10:00:00.000Z' },
};

/**
 * The deadline and the participant are missing from the expected text on purpose: of the people,
 * only owners of actions are searchable.
 */
const ANALYSIS = {
  summary: 'Summary',
  shortSummary: 'Short',
  topics: [{ name: 'Topic', summary: 'About it' }],
  decisions: [
    { decision: 'Decision', context: 'Reason', participants: ['Ana'], affectsUser: true },
  ],
  actions: [{ action: 'Action', owner: 'Mira', deadline: 'May', context: '', affectsUser: true }],
  openQuestions: [{ text: 'Question', affectsUser: false }],
};

/**
 * The text that each format produces. A changed text needs a new number here: under the old one,
 * meetings whose documents are already stored could never be found by what is new.
 */
const TEXT_BY_FORMAT: Readonly<Record<number, string>> = {
  2: `Order sync
Summary
Short
Topic
About it
Decision
Reason
Action
Mira
Question
Retries
Corrected by the engineer, whatever else this card says: Once
Why
Twice
Late
Lost`,
};

test('a meeting is found by its title, analysis and cards, and a changed text is a new format', () => {
  const meeting = { title: 'Order sync', date: '', analysisSeq: 1, analysis: ANALYSIS };
  const doc = meetingDoc({ meetingId: 'm', ...meeting }, [{ ...CARD }]);
  expect(doc).toBe(TEXT_BY_FORMAT[DOC_FORMAT]);
});
