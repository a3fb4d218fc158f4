/** One thing that a run waits to hear from the engineer. */
export interface Ask<Question> {
  readonly question: Question;
  /** The relay's id of the row that tells the phone; none when that didn't get through. */
  readonly row: Promise<string | null>;
}

/**
 * The calls of a turn run together, so several may ask at once. The engineer is asked one thing after
 * the other, and whatever they answer is for the one that they see.
 */
export interface Asks<Question, Answer> {
  put(question: Question): Promise<Answer>;
  open(): Ask<Question> | undefined;
  /** Answers the open one and gives it back; none when nothing is asked. */
  answer(answer: Answer): Ask<Question> | undefined;
  /** Nobody waits any more. Gives what was open. */
  drop(): Ask<Question> | undefined;
}

/** `tellPhone` is called as each question's turn comes, `onChange` whenever another one is open, or none. */
export function createAsks<Question, Answer>(
  tellPhone: (question: Question) => Promise<string | null>,
  onChange: () => void,
): Asks<Question, Answer> {
  const waiting: { question: Question; resolve: (answer: Answer) => void }[] = [];
  let open: Ask<Question> | undefined;

  function next(): void {
    const [first] = waiting;
    open = first && { question: first.question, row: tellPhone(first.question) };
    onChange();
  }

  return {
    put: (question) =>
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
