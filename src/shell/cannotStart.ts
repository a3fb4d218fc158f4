/** What prevents the program from starting on this machine, in a sentence for its user. */
export class CannotStart extends Error {
  override readonly name = 'CannotStart';
}
