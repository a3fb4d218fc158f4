import type { UnknownRecord } from '../../shared/input.ts';

/** What the engineer sees before a gated tool runs. */
export interface PermissionRequest {
  /** The id of the run that asks. */
  readonly requestId: string;
  readonly permissionId: string;
  readonly tool: string;
  readonly input: UnknownRecord;
  /** When the file that the tool would replace was last changed, in epoch milliseconds. */
  readonly oldFileChangedAt?: number | undefined;
  /** Whether that was after the engineer had been asked the first time. */
  readonly isAskedAgain?: boolean | undefined;
}

export type PermissionDecision =
  /** Without an input, the tool runs with the one from the model. */
  | { readonly verdict: 'approve'; readonly updatedInput?: UnknownRecord | undefined }
  | { readonly verdict: 'edit'; readonly updatedInput: UnknownRecord }
  | { readonly verdict: 'decline'; readonly message?: string | undefined };
