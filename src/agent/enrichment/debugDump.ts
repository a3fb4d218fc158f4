import { join } from 'node:path';

import { errorText } from '../../shared/errors.ts';
import type { MeetingId } from '../../shared/ids.ts';
import { replaceFile } from '../../shared/settingsFile.ts';
import type { EnrichmentResult } from './runEnrichment.ts';

/** Keeps the model's own words beside the user's memory, for a developer who asked for them. */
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
