/** The model answered without an answer: it refused, or a filter took its words away. */
export class NoAnswer extends Error {}

/** The model stopped in the middle, and did so again when it was asked the same once more. */
export class BrokeOff extends Error {
  /** `reason` is the vendor's word for it. */
  constructor(reason: string) {
    super(`The model broke off (${reason}), and again when asked once more.`);
  }
}
