import { errorText } from '../../../shared/errors.ts';
import {
  errorReply,
  type LoopbackReply,
  type LoopbackRequest,
} from '../../../shared/loopbackServer.ts';
import {
  OUTSIDE_REPO_MESSAGE,
  RepoPathError,
  SECRET_FILE_MESSAGE,
  SecretFileError,
} from '../services/repoPathGuard.ts';

/**
 * How to answer a failure that contains these words: with its own message, unless another one is given.
 */
export interface FailureRule {
  readonly words: RegExp;
  readonly status: number;
  readonly code: string;
  readonly message?: string;
}

/** How to answer any other failure, with status 500, and how to start its log line. */
interface OtherFailure {
  readonly label: string;
  readonly code: string;
  readonly message: string;
}

/** A request with missing or invalid content. */
export class InvalidRequest extends Error {}

/** Also answers failures, using the first rule that matches. */
export function endpoint(
  answer: (request: LoopbackRequest) => Promise<LoopbackReply>,
  rules: readonly FailureRule[],
  other: OtherFailure,
): (request: LoopbackRequest) => Promise<LoopbackReply> {
  return async (request) => {
    try {
      return await answer(request);
    } catch (error) {
      const text = wordsOf(error);
      if (error instanceof InvalidRequest) return errorReply(400, 'INVALID_REQUEST', text);
      const rule = rules.find(({ words }) => words.test(text));
      if (rule) return errorReply(rule.status, rule.code, rule.message ?? text);
      console.error(other.label, text);
      return errorReply(500, other.code, other.message);
    }
  };
}

/**
 * The path guard's messages repeat the path, and the words in it must not be mistaken for the reason.
 */
function wordsOf(error: unknown): string {
  if (error instanceof RepoPathError) return OUTSIDE_REPO_MESSAGE;
  return error instanceof SecretFileError ? SECRET_FILE_MESSAGE : errorText(error);
}

export function requiredQuery(request: LoopbackRequest, name: string): string {
  const value = request.query(name);
  if (!value) throw new InvalidRequest(`${name} is required`);
  return value;
}

export const OUTSIDE_REPO: FailureRule = {
  words: /path must be inside the repository|traversal|Invalid path/,
  status: 400,
  code: 'PATH_OUTSIDE_REPO',
  message: 'Path traversal attempt blocked',
};
