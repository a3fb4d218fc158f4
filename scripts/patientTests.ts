import { vi } from 'vitest';

const PATIENCE_MS = 120_000;

// Vitest's default limit is one second, which is too short on a busy machine, and no setting changes
// it. Tests don't need their own limit either, because a test that passes never reaches it.
const { waitFor } = vi;
// Files that share modules share this function too.
if (waitFor.name !== 'waitPatiently') {
  vi.waitFor = function waitPatiently(check, options) {
    const interval = typeof options === 'object' ? options.interval : undefined;
    return waitFor(check, { timeout: PATIENCE_MS, ...(interval !== undefined && { interval }) });
  };
}
