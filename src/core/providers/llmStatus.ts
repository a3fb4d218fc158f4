import { asRecord, isRecord } from '../../shared/input.ts';
import type { LlmErrorCode } from '../../shared/llmErrors.ts';

/** Failures that last until the engineer does something about them. */
type LastingErrorCode = Extract<LlmErrorCode, 'CREDITS' | 'AUTH'>;

export interface ProviderStatusRecord {
  readonly errorCode: LastingErrorCode;
  /** Epoch milliseconds. */
  readonly at: number;
}

export type ProviderStatuses = Record<string, ProviderStatusRecord>;

/**
 * The last credit or key failure of each provider. Automatic runs stop for as long as one is recorded,
 * so temporary failures are never kept.
 */
export interface LlmStatusStore {
  /**
   * Ignores codes for failures that don't last. `at` is when the run started: what failed before the
   * last `clear` says nothing about a key that was saved since.
   */
  record(provider: string, errorCode: LlmErrorCode, at?: number): void;
  clear(provider: string): void;
  get(provider: string): ProviderStatusRecord | undefined;
  /** Returns a copy. */
  getAll(): ProviderStatuses;
}

/** Without `persist`, the store is empty after each launch. */
export function createLlmStatusStore(
  options: {
    persist?: { load(): unknown; save(statuses: ProviderStatuses): void };
  } = {},
): LlmStatusStore {
  const { persist } = options;
  const statuses = new Map<string, ProviderStatusRecord>();
  for (const [provider, saved] of Object.entries(asRecord(persist?.load()))) {
    if (!isRecord(saved) || !isLasting(saved['errorCode'])) continue;
    const at = typeof saved['at'] === 'number' ? saved['at'] : Date.now();
    statuses.set(provider, { errorCode: saved['errorCode'], at });
  }
  const clearedAt = new Map<string, number>();
  const getAll = (): ProviderStatuses => Object.fromEntries(statuses);
  return {
    record(provider, errorCode, at = Date.now()) {
      if (!isLasting(errorCode) || at < (clearedAt.get(provider) ?? 0)) return;
      statuses.set(provider, { errorCode, at });
      persist?.save(getAll());
    },
    clear(provider) {
      statuses.delete(provider);
      clearedAt.set(provider, Date.now());
      persist?.save(getAll());
    },
    get: (provider) => statuses.get(provider),
    getAll,
  };
}

function isLasting(code: unknown): code is LastingErrorCode {
  return code === 'CREDITS' || code === 'AUTH';
}
