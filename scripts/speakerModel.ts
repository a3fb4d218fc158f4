import { join } from 'node:path';

import { MODEL_RELEASE } from '../src/agent/speaker/modelRelease.ts';
import { MODEL_FILE, resolveTitanetModelPath } from '../src/agent/speaker/titanetModel.ts';
import type { Env } from '../src/shared/env.ts';
import { errorText } from '../src/shared/errors.ts';
import { download } from './download.ts';

const RESOURCES = join(import.meta.dirname, '..', 'resources');
const REPORT_EVERY_MS = 15_000;

/**
 * Returns the path of the speaker model. If there is none yet, it starts to download it, and the program
 * finds it there as soon as it is complete.
 */
export function provideSpeakerModel(env: Env): string {
  const found = resolveTitanetModelPath(env, RESOURCES);
  if (found !== null) return found;
  const path = join(RESOURCES, MODEL_FILE);
  void downloadModel(path);
  return path;
}

async function downloadModel(path: string): Promise<void> {
  const megabytes = (bytes: number): number => Math.round(bytes / 1e6);
  let reportedAt = -Infinity;
  try {
    await download(MODEL_RELEASE, path, (received) => {
      if (performance.now() - reportedAt < REPORT_EVERY_MS) return;
      reportedAt = performance.now();
      console.log(
        `Downloading the speaker model: ${megabytes(received)} of ${megabytes(MODEL_RELEASE.bytes)} MB`,
      );
    });
    console.log('The speaker model is complete: Kelvo can tell voices apart now.');
  } catch (error) {
    console.log(
      `Kelvo can't tell voices apart yet, because the speaker model couldn't be downloaded: ${errorText(reasonOf(error))}. The next start tries again.`,
    );
  }
}

/**
 * `fetch` only says that it failed. The reason is its cause, or a cause of that, such as what a proxy has
 * answered. If a server has several addresses, there is an error for each.
 */
function reasonOf(error: unknown): unknown {
  if (error instanceof AggregateError) return reasonOf(error.errors[0]);
  return error instanceof Error && error.cause ? reasonOf(error.cause) : error;
}
