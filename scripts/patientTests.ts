import { inject, vi } from 'vitest';

declare module 'vitest' {
  interface ProvidedContext {
    /** How long a test waits for something. `vitest.config.ts` sets it for each run. */
    readonly patienceMs: number;
  }
}

const patienceMs = inject('patienceMs');

// Only a test that hangs gets there: whatever a test waits for has a shorter limit, and its error says
// what was missing.
vi.setConfig({ testTimeout: 5 * patienceMs, hookTimeout: 5 * patienceMs });

// Vitest's default limit is one second, which is too short on a busy machine, and no setting changes
// it. Tests don't need their own limit either, because a test that passes never reaches it.
const { waitFor } = vi;
// Files that share modules share this function too.
if (waitFor.name !== 'waitPatiently') {
  vi.waitFor = function waitPatiently(check, options) {
    const interval = typeof options === 'object' ? options.interval : undefined;
    const timeout = inject('patienceMs');
    return waitFor(check, { timeout, ...(interval !== undefined && { interval }) });
  };
}
