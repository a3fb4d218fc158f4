/*
 * Loads the geometry comparison saved by an earlier replay and describes its shape with zod
 * schemas. The record type is inferred from the same schema, so the check and the type can't drift
 * apart.
 */
import * as z from 'zod';

import { writtenBy } from '../toolkit/inputFile.ts';
import { readJsonFile } from './jsonFile.ts';
import { REPLAY_OUT } from './referenceReplay.ts';

/**
 * A line's base verdict says hedge, whereas the outcome of a policy says hedged, so the two enums
 * aren't interchangeable.
 */
const verdict = z.enum(['correct', 'wrong', 'hedge', 'unscorable', 'blank', 'self', 'rejected']);
const outcome = z.enum(['correct', 'wrong', 'hedged']);

/**
 * The cosine may be null, which is also how JSON.stringify writes NaN, so readers must handle null
 * before calculating with it.
 */
const Score = z.object({
  base: verdict,
  inD: z.boolean(),
  fired: z.boolean(),
  priorName: z.string(),
  priorCos: z.number().nullable(),
  outcome: z.object({ BASELINE: outcome, RENAME: outcome }),
});

const File = z.object({
  recs: z.array(
    z.object({
      k: z.number(),
      rep: z.number(),
      a: z.number(),
      b: z.number(),
      spanMs: z.number(),
      claim: z.string(),
      isSelfLabelled: z.boolean(),
      text: z.string(),
      g: z.object({ SHIPPED: Score, CLIPPED: Score }),
    }),
  ),
});

/** A line on which the geometries were compared, with the fields that are read again. */
export type StoredRecord = z.infer<typeof File>['recs'][number];

export const GEOMETRY_FLAG = {
  value: 'FILE',
  help: `what spanGeometryReplay wrote (${REPLAY_OUT}/spanGeometry.json)`,
} as const;

export async function readGeometryFile(path: string | undefined): Promise<StoredRecord[]> {
  // An empty path falls back to the default file just like a missing one.
  const file = writtenBy('spanGeometryReplay', path || `${REPLAY_OUT}/spanGeometry.json`);
  return (await readJsonFile(file, File)).recs;
}
