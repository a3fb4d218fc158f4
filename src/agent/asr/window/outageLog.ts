import { classifyLlmError } from '../../../shared/llmErrors.ts';
import { isTransientNetworkError } from '../../../shared/transientRetry.ts';

/**
 * Something that live transcription goes on without, such as the model behind a rejected key. One
 * line tells of it, not one for each window: the next comes when the failure is another one or when
 * it had worked in between.
 */
export interface OutageLog {
  /** The code says nothing of keys or of what was said. */
  failed(code: string): void;
  worked(): void;
}

export function createOutageLog(message: string): OutageLog {
  let told: string | undefined;
  return {
    failed(code) {
      if (code !== told) console.error(`[live-asr] ${message}: ${code}`);
      told = code;
    },
    worked() {
      told = undefined;
    },
  };
}

export function modelOutageCode(failure: unknown): string {
  const code = classifyLlmError(failure);
  return code === 'ERROR' && isTransientNetworkError(failure) ? 'NETWORK' : code;
}
