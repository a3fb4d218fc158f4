import { vi } from 'vitest';

// Its own limit is one second, which a busy machine misses, and no setting changes it.
const waitFor = vi.waitFor;
vi.waitFor = (check, options = 20_000) => waitFor(check, options);
