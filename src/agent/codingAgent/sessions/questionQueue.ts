/** A question or an approval that a run is waiting for. */
export interface PendingQuestion<Question> {
  readonly question: Question;
  /** The id of the relay row that shows this on the phone. Resolves to null if it couldn't be sent. */
  readonly row: Promise<string | null>;
}

/**
 * The calls of a turn run in parallel, so several may ask at once. The engineer is asked one thing at a
 * time, and an answer applies to the question that is open.
 */
export interface QuestionQueue<Question, Answer> {
  add(question: Question): Promise<Answer>;
  open(): PendingQuestion<Question> | undefined;
  /** Answers the open question and returns it. Returns undefined if there is none. */
  answer(answer: Answer): PendingQuestion<Question> | undefined;
  /** Drops all questions, because nobody is waiting any more. Returns the open one. */
  drop(): PendingQuestion<Question> | undefined;
}

/**
 * `notifyPhone` is called when a question's turn comes, and `onChange` whenever a different question is
 * open, or none.
 */
export function createQuestionQueue<Question, Answer>(
  notifyPhone: (question: Question) => Promise<string | null>,
  onChange: () => void,
): QuestionQueue<Question, Answer> {
  const waiting: { question: Question; resolve: (answer: Answer) => void }[] = [];
  let open: PendingQuestion<Question> | undefined;

  function next(): void {
    const [first] = waiting;
    open = first && { question: first.question, row: notifyPhone(first.question) };
    onChange();
  }

  return {
    add: (question) =>
      new Promise((resolve) => {
        waiting.push({ question, resolve });
        if (waiting.length === 1) next();
      }),
    open: () => open,
    answer(answer) {
      const answered = open;
      const asked = waiting.shift();
      next();
      asked?.resolve(answer);
      return answered;
    },
    drop() {
      const left = open;
      waiting.length = 0;
      next();
      return left;
    },
  };
}
