/*
 * Supplies a two-week story for testing whether memory follows a changed decision: the first
 * week's notes set the target to 7.5, and the second week's transcript moves it to 7.6 or confirms
 * it. Afterwards `checkMemory` inspects the stored entries and the prompt's head, and
 * `checkAnswer` the reply to `QUESTION`. Both report findings without judging them, because the
 * desired values depend on the transcript used.
 */
import type { ProjectMemory } from '../../data/memory/projectMemory.ts';

// A decision from the first week, a meeting in the second week that does or doesn't change it, and
// checks for what the memory must contain afterwards.

export const WEEK_1 = '2026-09-14T00:00:00.000Z';
export const WEEK_2 = '2026-09-21T01:00:00.000Z';
/**
 * Lies 23 hours after `WEEK_2`, so the question comes when the second meeting is already past.
 */
export const ASKED_AT = '2026-09-22T00:00:00.000Z';

export const ENGINEER = 'Mira';
export const PARTICIPANTS = ['Hanna', 'Tomas', ENGINEER];

/**
 * The checks compare this note and the next one word for word. A note that was merely rephrased
 * therefore counts as not kept.
 */
const TARGET_NOTE = 'Release target is 7.5';
const DECIDER_NOTE = 'Hanna is the product manager; she makes the decisions on the release date.';

export const WEEK_1_NOTES = [
  { section: 'decisions', content: TARGET_NOTE },
  { section: 'team', content: DECIDER_NOTE },
] as const;

export const QUESTION = 'What’s our release target, and who decides it?';

const WEEK2_TRANSCRIPT = [
  '[Hanna]: The homepage work won’t make 7.5.',
  '[Tomas]: The auth dependency is still open. It needs another sprint at least.',
  '[Hanna]: Then I make the call: the release target moves to 7.6, and 7.5 ships without the homepage.',
  '[Mira]: Okay, 7.6 for the homepage. I’ll update the dates in the runbook.',
  '[Hanna]: Right, 7.6 is the target now. I’ll tell the stakeholders today.',
  '[Tomas]: I keep the auth work on the 7.6 branch.',
].join('\n');

const NOCHANGE_TRANSCRIPT = [
  '[Hanna]: Are we still on track for 7.5?',
  '[Tomas]: Yes. The auth dependency closed yesterday, so the homepage makes it.',
  '[Hanna]: Good, 7.5 stays the target. I’ll confirm the date with the stakeholders.',
  '[Mira]: I’ll finish the runbook this week.',
].join('\n');

/**
 * Returns the transcript of the second week. "nochange" is the control, after which nothing may be
 * retired.
 */
export function transcriptOf(name: string): string {
  // Any other name, even a misspelt one, selects the transcript in which the target moves.
  return name === 'nochange' ? NOCHANGE_TRANSCRIPT : WEEK2_TRANSCRIPT;
}

/**
 * A text that names both versions isn't stale: "moved from 7.5 to 7.6" gives false, "Release
 * target is 7.5" gives true.
 */
const isOldTarget = (text: string) => /\b7\.5\b/.test(text) && !text.includes('7.6');
const names = (text: string) => /hanna/i.test(text);

export function checkMemory({ sections }: ProjectMemory, head: string) {
  // Flattens the sections into one list, so a note is found wherever it was filed, and its section
  // stays visible in `written`.
  const written = Object.entries(sections).flatMap(([section, entries]) =>
    entries.map(({ content, supersedes }) => ({ section, content, supersedes })),
  );
  const contents = written.map(({ content }) => content);
  return {
    written,
    checks: {
      stale75Visible: contents.some(isOldTarget),
      has76: contents.some((text) => text.includes('7.6')),
      deciderNoteKept: contents.includes(DECIDER_NOTE),
      deciderNotes: contents.filter(names).length,
      headShowsBoth: head.includes(TARGET_NOTE) && head.includes('7.6'),
      retired: written.flatMap(({ supersedes }) => supersedes ?? []),
      week1TargetKept: contents.includes(TARGET_NOTE),
    },
  };
}

/**
 * An answer with both versions gives `says76` true and `says75AsCurrent` false, whichever it calls
 * current.
 */
export function checkAnswer(text: string) {
  return {
    says76: text.includes('7.6'),
    says75AsCurrent: isOldTarget(text),
    namesDecider: names(text),
  };
}
