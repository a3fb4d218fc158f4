import type { Refusal } from '../../bridge/answers.ts';

export type RepoErrorCode =
  | 'INVALID_REQUEST'
  /** The engineer hasn't chosen this folder since the program started. */
  | 'PICK_REQUIRED'
  | 'REPO_NOT_FOUND'
  | 'PATH_NOT_FOUND'
  | 'NOT_GIT_REPO'
  | 'REPO_EXISTS'
  | 'INTERNAL_ERROR';

export type RepoRefusal = Refusal & { readonly code: RepoErrorCode };

export type RepoAnswer<Fields extends object = object> =
  | ({ readonly ok: true } & Fields)
  | RepoRefusal;
