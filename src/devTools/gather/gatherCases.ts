import type { LiveSurfaceInput } from '../../agent/surfacing/liveSurfaceTypes.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { isRecord, textField } from '../../shared/input.ts';
import { readJsonFile } from '../../shared/jsonFile.ts';

/** The input of one gather in a recorded meeting. */
export interface GatherCase {
  /** Its name in reports. */
  readonly id: string;
  readonly input: LiveSurfaceInput;
  readonly frameJpegBase64?: string | undefined;
  /** What the meeting was about at that moment. `hasSubject` lists what a case may have instead. */
  readonly detectedTopic?: string | undefined;
  readonly detectedType?: SurfacingCardPayload['type'] | undefined;
}

/** Throws if the file contains anything else. */
export async function readGatherCases(path: string): Promise<GatherCase[]> {
  const content = await readJsonFile(path);
  if (!Array.isArray(content)) throw new Error(`${path} must be a JSON array of GatherCase`);
  for (const [index, one] of content.entries()) {
    const isCase =
      isRecord(one) &&
      textField(one, 'id') &&
      textField(one['input'], 'transcriptWindow') !== undefined &&
      ['string', 'undefined'].includes(typeof one['detectedTopic']);
    if (!isCase) throw new Error(`${path}: case ${index + 1} isn't a GatherCase`);
  }
  return content as GatherCase[];
}

/** For tools that cost money. Also throws if no case in the file would ask a model. */
export async function readCasesToRun(path: string): Promise<GatherCase[]> {
  const cases = await readGatherCases(path);
  if (!cases.some(hasSubject)) throw new Error(`${path} has no case with a topic`);
  return cases;
}

/**
 * Returns whether the case has anything to gather. Without a subject no model is asked, and the run
 * still succeeds.
 */
export function hasSubject({ input, detectedTopic }: Omit<GatherCase, 'id'>): boolean {
  const { explicitQuery, screenChangeTriggered, captureStartBrief } = input;
  return Boolean(
    detectedTopic?.trim() || explicitQuery?.trim() || screenChangeTriggered || captureStartBrief,
  );
}

/**
 * Throws unless a case that asked a model was finished on both sides. `compared` is the number of all
 * cases that were finished on both sides.
 */
export function assertVerdict(cases: readonly GatherCase[], compared: number): void {
  const unasked = cases.filter((one) => !hasSubject(one)).length;
  if (compared <= unasked)
    throw new Error('no case was finished on both sides: there is no verdict');
}
