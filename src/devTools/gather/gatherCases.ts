import type { LiveSurfaceInput } from '../../agent/surfacing/liveSurfaceTypes.ts';
import type { SurfacingCardPayload } from '../../data/memory/card.ts';
import { isRecord, textField } from '../../shared/input.ts';
import { readJsonFile } from '../../shared/jsonFile.ts';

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

/** Throws for a file that holds anything else. */
export async function readGatherCases(path: string): Promise<GatherCase[]> {
  const content = await readJsonFile(path);
  if (!Array.isArray(content)) throw new Error(`${path} must be a JSON array of GatherCase`);
  for (const [index, one] of content.entries()) {
    const isCase =
      isRecord(one) &&
      textField(one, 'id') &&
      textField(one['input'], 'transcriptWindow') !== undefined &&
      ['string', 'undefined'].includes(typeof one['detectedTopic']);
    if (!isCase) throw new Error(`${path}: case ${index + 1} is no GatherCase`);
  }
  return content as GatherCase[];
}

/** For a tool that pays: refuses a file for which no model would be asked. */
export async function readCasesToRun(path: string): Promise<GatherCase[]> {
  const cases = await readGatherCases(path);
  if (!cases.some(hasSubject)) throw new Error(`${path} holds no case with a topic`);
  return cases;
}

/** Without a subject no model is asked, and the run ends well all the same. */
export function hasSubject({ input, detectedTopic }: Omit<GatherCase, 'id'>): boolean {
  const { explicitQuery, screenChangeTriggered, captureStartBrief } = input;
  return Boolean(
    detectedTopic?.trim() || explicitQuery?.trim() || screenChangeTriggered || captureStartBrief,
  );
}

/** `compared` counts the cases that came to their end on both sides: one of them must have asked a model. */
export function assertVerdict(cases: readonly GatherCase[], compared: number): void {
  const unasked = cases.filter((one) => !hasSubject(one)).length;
  if (compared <= unasked)
    throw new Error('no case was finished on both sides: there is no verdict');
}
