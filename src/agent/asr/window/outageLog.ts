import { classifyLlmError, type LlmErrorCode } from '../../../shared/llmErrors.ts';
import { isTransientNetworkError } from '../../../shared/transientRetry.ts';

/**
 * Something that live transcription goes on without, such as the model behind a rejected key. One
 * line tells of it, not one for each window: the next comes when the failure is another one or when
 * it had worked in between.
 */
export interface OutageLog {
  /** The reason says nothing of keys or of what was said. */
  failed(reason: string): void;
  worked(): void;
}

export function createOutageLog(message: string): OutageLog {
  let told: string | undefined;
  return {
    failed(reason) {
      if (reason !== told) console.error(`[live-asr] ${message}: ${reason}`);
      told = reason;
    },
    worked() {
      told = undefined;
    },
  };
}

/** Why a model call failed, as far as the page may know. "ERROR" can be a matter of its one window. */
export type ModelFailure = LlmErrorCode | 'NETWORK';

export function modelFailureOf(failure: unknown): ModelFailure {
  const code = classifyLlmError(failure);
  return code === 'ERROR' && isTransientNetworkError(failure) ? 'NETWORK' : code;
}
