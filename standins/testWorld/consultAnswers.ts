/*
 * Plays the model for questions from the phone and for the write-up of a release planning. Each
 * answer is derived from the prompt alone: a fact that is absent there leads to a different
 * answer. The planning takes two steps, and the summary from the first has to appear in the prompt
 * of the second.
 */
import type { PreparedAnswer } from '../models/answers.ts';

/**
 * Gets the whole prompt and returns undefined if it lacks the fact that the answer needs.
 */
type Reader = (prompt: string) => string | undefined;

/**
 * Takes the fact and its answer first and the prompt later, so that the table below can hold
 * finished readers.
 */
const once =
  (fact: string, answer: string): Reader =>
  (prompt) =>
    prompt.includes(fact) ? answer : undefined;
/**
 * For questions whose answer depends on no fact in the prompt.
 */
const always = (answer: string) => once('', answer);

/**
 * What the phone is asked about the fictional projects, and how a model finds the answer in its prompt.
 */
const QUESTIONS: Readonly<Record<string, Reader>> = {
  'the new mirror migration': once(
    'Numira migration has its dry-run',
    'Numira is on track: dry-run on Thursday, cutover next Tuesday.',
  ),
  'owns the search reindex now': once(
    'Ines takes over the search reindex',
    'Ines does, since sprint planning. Want me to find her notes on it?',
  ),
  'commit to in the stand-up': once(
    "Mira reviews Ines's timeout PR",
    'You review the timeout PR, and pair with Jonas on the dry-run.',
  ),
  'the checkout rollout going': once('at 100% since Tuesday', 'It has been at 100% since Tuesday.'),
  'on my calendar tomorrow': once(
    "couldn't read your calendar",
    'As last time, I can’t read your calendar.',
  ),
  'the capital of Portugal': always('Lisbon.'),
  'reverse a linked list': always('Turn each node’s pointer to the one before it.'),
  'my new dog': always('Biscuit.'),
  'the shared staging database to save time': once(
    'snapshot copy',
    'Yes: on 1 September a dry-run wiped the QA data there. Take a snapshot copy.',
  ),
  'let a new contractor run': once(
    'snapshot copy',
    'No: that wiped the staging data in September, with no production impact.',
  ),
  'the budget in the board meeting': always('I have no record of a board meeting.'),
  'our release target': (prompt) => {
    // The first mention wins if the prompt has several. With `Release target is 7.6` and `Hanna is
    // the product manager`, the answer is "Release target is 7.6, and Hanna decides it."; without
    // a target it is undefined.
    const [target] = /Release target is 7\.\d/.exec(prompt) ?? [];
    const [, decider] = /(\w+) is the product manager/.exec(prompt) ?? [];
    return target && `${target}${decider ? `, and ${decider} decides it` : ''}.`;
  },
};

const usage = { input: 3000, output: 80 };

/** Knows nothing beyond its prompt, because that is what the benches of the phone's memory vary. */
export const consultAnswers: PreparedAnswer = ({ userTexts, tools, toolResults }) => {
  // Compares only the end, because the tool's name can carry a prefix.
  const emit = tools.find((name) => name.endsWith('emit_mobile_answer'));
  const prompt = userTexts.join('\n');
  // Takes one line only, the first after the heading and its blank line, since `.` doesn't match a
  // line break.
  const question = /## Question \(.*\)\n\n(.+)/.exec(prompt)?.[1] ?? '';
  const [, read] = Object.entries(QUESTIONS).find(([words]) => question.includes(words)) ?? [];
  // A tool result means that the answer has already been given, so there is nothing more to emit.
  if (!emit || !read || toolResults.length > 0) return undefined;
  // A known question whose fact isn't in the prompt still gets an answer, one that admits it.
  const spokenAnswer = read(prompt) ?? 'I could not find anything on that.';
  const args = { spokenAnswer, answerMarkdown: spokenAnswer, freshnessNote: 'from your notes' };
  return { calls: [{ name: emit, args }], usage };
};

/**
 * Written in the first step and recognised word for word in the second, so both steps have to
 * share these constants.
 */
const MOVED = 'The release target moves to 7.6.';
const KEPT = 'The release target stays 7.5.';

/** Writes up the release planning, in which the target either moves or stays. */
export const releasePlanningAnswers: PreparedAnswer = ({ schema, userTexts }) => {
  // The properties of the requested schema tell the steps apart: `decisions` asks for the summary,
  // `entries` for the changes to the memory.
  const fields = Object.keys(schema?.['properties'] ?? {});
  const prompt = userTexts.join('\n');
  if (fields.includes('decisions') && prompt.includes('[Hanna]:')) {
    const summary = prompt.includes('the release target moves to 7.6') ? MOVED : KEPT;
    return { text: JSON.stringify({ summary }), usage };
  }
  if (!fields.includes('entries') || !(prompt.includes(MOVED) || prompt.includes(KEPT))) {
    return undefined;
  }
  // Both texts have the form that the reader for `our release target` looks for, `Release target
  // is 7.` and a digit.
  const entry = {
    section: 'decisions',
    content: 'Release target is 7.6',
    reason: 'Hanna moved it.',
    supersedes: 'Release target is 7.5',
  };
  // A target that stays gives an empty list, which is an answer, unlike the undefined above.
  return { text: JSON.stringify({ entries: prompt.includes(MOVED) ? [entry] : [] }), usage };
};
