import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { TestProject } from 'vitest/node';

declare module 'vitest' {
  interface ProvidedContext {
    /** A folder for what several test files use. It is deleted after the last test. */
    readonly buildFolder: string;
  }
}

/** Vitest calls this before the first test, and what it returns after the last one. */
export default function provideBuildFolder({ provide }: TestProject): () => void {
  const folder = mkdtempSync(join(tmpdir(), 'kelvo-builds-'));
  provide('buildFolder', folder);
  return () => rmSync(folder, { recursive: true, force: true });
}
