import { type FailureClass, failureClassOf } from '../../shared/llmErrors.ts';

/** Anthropic's agent SDK or its program is missing, or doesn't start. */
export class AgentSdkMissing extends Error {}

/** The failures that surfaces report with a code of their own. */
export const REPORTED_CLASSES = ['CREDITS', 'AUTH', 'RATE_LIMIT', 'MODEL', 'TIMEOUT'] as const;

/** Returns the code for a failure: its class, if the surface distinguishes it, or a general one. */
export function failureCode<Kept extends FailureClass>(
  failure: unknown,
  kept: readonly Kept[],
): Kept | 'SDK_LOAD_FAILED' | 'QUERY_THREW' {
  if (failure instanceof AgentSdkMissing) return 'SDK_LOAD_FAILED';
  const found = failureClassOf(failure);
  return kept.find((name) => name === found) ?? 'QUERY_THREW';
}
