import { readFileSync } from 'node:fs';

import { asRecord, isRecord, textField } from '../../../shared/input.ts';
import type { SurfacingCardPayload } from '../../surfacing/cardPayload.ts';
import type { LiveSurfaceInput } from '../../surfacing/run/liveSurfaceTypes.ts';

/** What one gather of a recorded meeting was given. */
export interface GatherCase {
  /** Its name in reports. */
  readonly id: string;
  readonly input: LiveSurfaceInput;
  readonly frameJpegBase64?: string | undefined;
  /** What the meeting was about then. Without it there is nothing to gather. */
  readonly detectedTopic?: string | undefined;
  readonly detectedType?: SurfacingCardPayload['type'] | undefined;
}

/** Throws for a file that holds anything else: each case is paid for. */
export function readGatherCases(path: string): GatherCase[] {
  const content: unknown = JSON.parse(readFileSync(path, 'utf8'));
  if (!Array.isArray(content)) throw new Error(`${path} must be a JSON array of GatherCase`);
  for (const [index, one] of content.entries()) {
    const isCase =
      isRecord(one) &&
      textField(one, 'id') &&
      textField(one['input'], 'transcriptWindow') !== undefined &&
      ['string', 'undefined'].includes(typeof asRecord(one)['detectedTopic']);
    if (!isCase) throw new Error(`${path}: case ${index + 1} is no GatherCase`);
  }
  return content as GatherCase[];
}
