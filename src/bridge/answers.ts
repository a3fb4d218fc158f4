/** An operation that was refused or failed, in words for the page. */
export interface Refusal {
  readonly ok: false;
  readonly error: string;
}

/** A reply that says whether the operation succeeded. */
export type Answer<Fields extends object = object> = ({ readonly ok: true } & Fields) | Refusal;
