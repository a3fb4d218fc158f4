import { classifyLlmError, type LlmErrorCode } from '../../shared/llmErrors.ts';
import { isTransientNetworkError } from '../../shared/transientRetry.ts';

/** Anthropic's agent SDK or its program isn't there, or doesn't start. */
export class AgentSdkMissing extends Error {}

/** "NETWORK" stands for a connection that failed, where no other class says more. */
export type FailureClass = LlmErrorCode | 'NETWORK';

/** The classes that a surface tells apart; everything else is one code to it. */
export function failureCode<Kept extends FailureClass>(
  failure: unknown,
  kept: readonly Kept[],
): Kept | 'SDK_LOAD_FAILED' | 'QUERY_THREW' {
  if (failure instanceof AgentSdkMissing) return 'SDK_LOAD_FAILED';
  const code = classifyLlmError(failure);
  const keeps = (one: FailureClass): Kept | undefined => kept.find((name) => name === one);
  return (
    keeps(code) ??
    (isTransientNetworkError(failure) ? keeps('NETWORK') : undefined) ??
    'QUERY_THREW'
  );
}
