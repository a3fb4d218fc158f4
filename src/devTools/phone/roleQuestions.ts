/** How the phone's prompt describes the person who asks. */
export const ENGINEER_PERSONA = "a senior software engineer's spoken question";

/** Colleagues who aren't engineers, by the first letter of their questions' ids. */
const ASKERS = {
  N: { name: 'Nora Lund', persona: "a delivery lead's spoken question" },
  V: { name: 'Viktor Hale', persona: "a business analyst's spoken question" },
  T: {
    name: 'Tessa Moreau',
    persona: "a project manager's (doing product-owner work) spoken question",
  },
} as const;

/**
 * Resolves to 'N' | 'V' | 'T'. `QUESTIONS` is a Record over this type, so a letter added to
 * `ASKERS` without a list of questions, or a list without an asker, doesn't compile.
 */
type Asker = keyof typeof ASKERS;

/** Questions about the meetings of the test world. */
const QUESTIONS: Readonly<Record<Asker, readonly string[]>> = {
  N: [
    'Which tickets are blocked right now, and who did we chase about them?',
    'When does the warehouse team want to be ready, and does that fit our own release?',
    'Do the order service and the storefront go out in the same week?',
    'What is waiting on the clean-up of the duplicates?',
    'Did anything get added to the scope of the retry work since September?',
    'Who has to act before Tuesday’s release?',
  ],
  V: [
    'Which acceptance criteria did we agree on for the idempotency key that nobody has written up yet?',
    'Which stories are still open after the last order-service meeting, and who owns them?',
    'What moved to the backlog this month?',
    'How many story points did we give the work on the retry table?',
    'How much effort did the team see in removing the duplicates?',
  ],
  T: [
    'Can the retry delay be changed by configuration, or does it take a release?',
    'Which defects did we decide not to fix?',
    'Why did the accent colour change, and who decided that?',
    'Which ideas did we park in the last weeks?',
    'What did we promise to leave out of the next release?',
    'What can I tell customers is new in the next release?',
  ],
};

/**
 * Flattens the lists into one, in the order N, V, T. An id is the letter plus the position counted
 * from 1, so the first question under N is N1 and the last under V is V5. Inserting or removing a
 * question in the middle of a list therefore shifts the ids after it, while appending keeps them
 * stable. The cast is needed because `Object.entries` widens the keys to string.
 */
export const ROLE_QUESTIONS = Object.entries(QUESTIONS).flatMap(([letter, questions]) =>
  questions.map((question, index) => ({
    id: `${letter}${index + 1}`,
    question,
    asker: ASKERS[letter as Asker],
  })),
);
