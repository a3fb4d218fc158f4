import type { UnknownRecord } from '../../shared/input.ts';

/** Returns the JSON Schema of an object with exactly these fields. */
export function closedObject(
  properties: UnknownRecord,
  required: readonly string[] = Object.keys(properties),
): UnknownRecord {
  return { type: 'object', additionalProperties: false, required, properties };
}
