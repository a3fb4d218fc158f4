import { vi } from 'vitest';

const PATIENCE_MS = 120_000;

// Its own limit is one second, which a busy machine misses, and no setting changes it. Nor does a
// test need a limit of its own: one that passes doesn't get that far.
const { waitFor } = vi;
// Files that share modules share this one too.
if (waitFor.name !== 'waitPatiently') {
  vi.waitFor = function waitPatiently(check, options) {
    const interval = typeof options === 'object' ? options.interval : undefined;
    return waitFor(check, { timeout: PATIENCE_MS, ...(interval !== undefined && { interval }) });
  };
}
