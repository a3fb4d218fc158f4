import type { UnknownRecord } from '../../shared/input.ts';

/** What the engineer is shown before a gated tool runs. */
export interface PermissionRequest {
  /** Of the run that asks. */
  readonly requestId: string;
  readonly permissionId: string;
  readonly tool: string;
  readonly input: UnknownRecord;
}
