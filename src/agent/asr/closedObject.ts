import type { UnknownRecord } from '../../shared/input.ts';

/** JSON Schema of a record that has exactly these fields. */
export function closedObject(
  properties: UnknownRecord,
  required: readonly string[] = Object.keys(properties),
): UnknownRecord {
  return { type: 'object', additionalProperties: false, required, properties };
}
