/** The model's answer contains nothing to show: it refused, or a filter removed the text. */
export class NoAnswer extends Error {}

/** The model stopped halfway, twice in a row for the same request. */
export class BrokeOff extends Error {
  /** `reason` is the vendor's word for it. */
  constructor(reason: string) {
    super(`The model broke off (${reason}), and again when asked once more.`);
  }
}
