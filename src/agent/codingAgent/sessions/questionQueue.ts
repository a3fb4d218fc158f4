import { randomUUID } from 'node:crypto';

/** A question or an approval that a run is waiting for. */
export interface PendingQuestion<Question> {
  /** Answers name it, because another question may have taken its place in the meantime. */
  readonly id: string;
  readonly question: Question;
  /**
   * The id of the relay row that shows this on the phone. Resolves to null if the relay hasn't accepted
   * it.
   */
  row: Promise<string | null>;
  /** `hearPhone` has resolved for it. Only then may it be sent. */
  isDue: boolean;
  /** The relay has accepted the row, so what the phone sends from now on may answer it. */
  isOnPhone: boolean;
}

/**
 * The calls of a turn run in parallel, so several may ask at once. The engineer is asked one thing at a
 * time.
 */
export interface QuestionQueue<Question, Answer> {
  add(question: Question): Promise<Answer>;
  open(): PendingQuestion<Question> | undefined;
  /** Returns false if that isn't the open question. */
  answer(id: string, answer: Answer): boolean;
  /** Sends the open question to the phone again, if the relay hasn't accepted it. */
  sendAgain(): void;
  /**
   * The phone's answer to the open question may have been taken for a remark, and then both sides would
   * wait. `sendAgain` sends it even if the relay has accepted it.
   */
  mayBeMissed(): void;
  /** Drops all questions, because nobody is waiting any more. Returns the open one. */
  drop(): PendingQuestion<Question> | undefined;
}

/**
 * `notifyPhone` is called when a question's turn comes and `hearPhone` has resolved to true, and
 * `onChange` whenever a different question is open, or none.
 */
export function createQuestionQueue<Question, Answer>(
  notifyPhone: (question: Question, id: string) => Promise<string | null>,
  onChange: () => void,
  hearPhone = async (): Promise<boolean> => true,
): QuestionQueue<Question, Answer> {
  const waiting: { question: Question; resolve: (answer: Answer) => void }[] = [];
  let open: PendingQuestion<Question> | undefined;

  async function show(asked: PendingQuestion<Question>): Promise<string | null> {
    const row = open === asked ? await notifyPhone(asked.question, asked.id) : null;
    asked.isOnPhone = row !== null;
    return row;
  }

  async function showFirst(asked: PendingQuestion<Question>): Promise<string | null> {
    const isHeard = await hearPhone();
    asked.isDue = true;
    return isHeard ? await show(asked) : null;
  }

  function next(): void {
    const [first] = waiting;
    open = first && {
      id: randomUUID(),
      question: first.question,
      row: Promise.resolve(null),
      isDue: false,
      isOnPhone: false,
    };
    const asked = open;
    if (asked) asked.row = showFirst(asked);
    onChange();
  }

  return {
    add: (question) =>
      new Promise((resolve) => {
        waiting.push({ question, resolve });
        if (waiting.length === 1) next();
      }),
    open: () => open,
    answer(id, answer) {
      if (open?.id !== id) return false;
      const asked = waiting.shift();
      next();
      asked?.resolve(answer);
      return true;
    },
    sendAgain() {
      const asked = open;
      if (asked?.isDue) asked.row = asked.row.then((row) => row ?? show(asked));
    },
    mayBeMissed() {
      if (open?.isDue) open.row = open.row.then(() => null);
    },
    drop() {
      const left = open;
      waiting.length = 0;
      next();
      return left;
    },
  };
}
