import { normalForm } from './consultTexts.ts';
import { keyWords, overlap } from './keyWords.ts';
import type { PastConsult } from './loadPastConsults.ts';

/** A question this soon after another counts as its follow-up. */
const HABIT_WINDOW_MS = 10 * 60_000;
const HABIT_MIN_COUNT = 2;
/** From this overlap, two follow-ups are wordings of the same question. */
const FOLLOW_UP_GROUP_OVERLAP = 0.5;
const MAX_WORDINGS = 4;

interface FollowUp {
  readonly text: string;
  readonly words: readonly string[];
}

/**
 * Returns what the engineer usually asks next. It is worked out here, because no model finds the
 * pattern in the raw history. The question has to be the same, since words such as "meeting" are in
 * almost every one. Its follow-ups may be worded freely.
 */
export function renderLikelyNext(
  consults: readonly PastConsult[],
  question: string,
  { before, inConversation }: { before: number; inConversation: readonly string[] },
): string {
  const need = keyWords(question).join(' ');
  if (need === '') return '';
  const asked = consults.filter(({ at }) => at < before).toSorted((a, b) => a.at - b.at);
  const groups: FollowUp[][] = [];
  asked.forEach((first, index) => {
    const next = asked[index + 1];
    if (first.need !== need || !next || next.need === need) return;
    if (next.at - first.at > HABIT_WINDOW_MS) return;
    const followUp = { text: next.question.trim(), words: keyWords(next.question) };
    const group = groups.find((members) => members.some((one) => isSameNeed(one, followUp)));
    if (group) group.push(followUp);
    else groups.push([followUp]);
  });

  const answered = inConversation.map((text) => ({ text, words: keyWords(text) }));
  const habits = groups.filter(
    (group) =>
      group.length >= HABIT_MIN_COUNT &&
      !group.some((member) => answered.some((one) => isSameNeed(one, member))),
  );
  const [habit] = habits.toSorted((a, b) => b.length - a.length);
  if (!habit) return '';
  // Each wording once, at its first position but in its latest spelling.
  const wordings = new Map(habit.map(({ text }) => [normalForm(text), text]));
  const shown = [...wordings.values()].slice(-MAX_WORDINGS).map((text) => `"${text}"`);
  return [
    '## Likely next (from their habits)',
    '',
    `- After asking this, they have followed up ${habit.length} times with: ${shown.join(', ')}.`,
  ].join('\n');
}

function isSameNeed(a: FollowUp, b: FollowUp): boolean {
  return overlap(a.words, b.words) >= FOLLOW_UP_GROUP_OVERLAP;
}
