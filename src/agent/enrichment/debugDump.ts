import { join } from 'node:path';

import { errorText } from '../../shared/errors.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { replaceFile } from '../../shared/settingsFile.ts';
import type { EnrichmentResult } from './runEnrichment.ts';

/** Stores the model's raw output next to the user's memory, for a developer who has asked for it. */
export async function dumpEnrichment(
  partitionFolder: string,
  meetingId: MeetingId,
  { diag, raw }: Pick<EnrichmentResult, 'diag' | 'raw'>,
): Promise<void> {
  const file = join(partitionFolder, 'enrich-debug', `${meetingId.replace(/[/\\]/g, '_')}.json`);
  try {
    await replaceFile(file, JSON.stringify({ at: Date.now(), diag, raw }, null, 2));
  } catch (error) {
    console.error('[memory] enrich-debug dump failed:', errorText(error));
  }
}
