import type { ProviderId } from '../models/providerIds.ts';
import type { FailureClass } from '../shared/llmErrors.ts';

/** An operation that was refused or failed, worded for the page. */
export interface Refusal {
  readonly ok: false;
  readonly error: string;
  /** Why a model didn't answer, if that is the reason. */
  readonly errorClass?: FailureClass | undefined;
  /** Whose model that was. The engineer may have chosen another one since. */
  readonly provider?: ProviderId | undefined;
}

/** A reply that says whether the operation succeeded. */
export type Answer<Fields extends object = object> = ({ readonly ok: true } & Fields) | Refusal;
