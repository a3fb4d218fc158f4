import { type FailureClass, failureClassOf } from '../../shared/llmErrors.ts';

/** Anthropic's agent SDK or its program isn't there, or doesn't start. */
export class AgentSdkMissing extends Error {}

/** The classes that a surface tells apart; everything else is one code to it. */
export function failureCode<Kept extends FailureClass>(
  failure: unknown,
  kept: readonly Kept[],
): Kept | 'SDK_LOAD_FAILED' | 'QUERY_THREW' {
  if (failure instanceof AgentSdkMissing) return 'SDK_LOAD_FAILED';
  const found = failureClassOf(failure);
  return kept.find((name) => name === found) ?? 'QUERY_THREW';
}
