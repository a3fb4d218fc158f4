/** What on this machine keeps the program from starting, in a sentence for its user. */
export class CannotStart extends Error {
  override readonly name = 'CannotStart';
}
