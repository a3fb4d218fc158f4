import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';

import { buildScripts } from '../../../scripts/build.ts';
import { createBackgroundEmbedder } from './backgroundEmbedder.ts';

/** For tests: returns an embedder whose thread is built in a new folder inside the given one. */
export async function testBackgroundEmbedder(folder: string, modelPath: string) {
  const built = await mkdtemp(join(folder, 'thread-'));
  await buildScripts(built, { embedderThread: join(import.meta.dirname, 'embedderThread.ts') });
  return createBackgroundEmbedder(() => modelPath, join(built, 'embedderThread.js'));
}
