/** The model's answer contains nothing to show: it refused, or a filter removed the text. */
export class NoAnswer extends Error {}

/** The model stopped halfway, twice in a row for the same request. */
export class AnswerInterrupted extends Error {
  /** `reason` is the vendor's word for it. */
  constructor(reason: string) {
    super(`The model stopped in the middle of its answer twice (${reason}).`);
  }
}
