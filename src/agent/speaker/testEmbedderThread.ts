import { mkdtemp } from 'node:fs/promises';
import { join } from 'node:path';

import { buildScripts } from '../../../scripts/bundles/program.ts';
import { createBackgroundEmbedder } from './backgroundEmbedder.ts';
import { resolveTitanetModelPath } from './titanetModel.ts';

/** For tests: returns an embedder whose thread is built in a new folder inside the given one. */
export async function testBackgroundEmbedder(folder: string, modelPath: string) {
  const built = await mkdtemp(join(folder, 'thread-'));
  await buildScripts(built, { embedderThread: join(import.meta.dirname, 'embedderThread.ts') });
  const findModel = () => resolveTitanetModelPath({ KELVO_TITANET_MODEL: modelPath });
  return createBackgroundEmbedder(findModel, join(built, 'embedderThread.js'));
}
