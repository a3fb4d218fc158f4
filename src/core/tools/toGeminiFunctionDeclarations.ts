import * as z from 'zod';

import { asRecord, isRecord, type UnknownRecord } from '../../shared/input.ts';
import { type KelvoTool, shortToolName } from './toolTypes.ts';

export interface GeminiFunctionDeclaration {
  readonly name: string;
  readonly description: string;
  /** JSON Schema, as far as the API supports it. */
  readonly parameters: UnknownRecord;
}

/** Returns one declaration per tool, in order. */
export function toGeminiFunctionDeclarations(
  tools: readonly KelvoTool[],
): GeminiFunctionDeclaration[] {
  return tools.map(({ name, description, inputSchema }) => ({
    name: shortToolName(name),
    description,
    parameters: asRecord(adaptSchema(z.toJSONSchema(inputSchema, { io: 'input' }))),
  }));
}

const LEFT_OUT = new Set(['$schema', 'additionalProperties']);
const HOLD_SCHEMAS = new Set(['items', 'anyOf', 'oneOf', 'allOf']);

/** The API rejects declarations that contain `additionalProperties` at any depth. */
function adaptSchema(schema: unknown): unknown {
  if (Array.isArray(schema)) return schema.map(adaptSchema);
  if (!isRecord(schema)) return schema;
  return Object.fromEntries(
    Object.entries(schema)
      .filter(([keyword]) => !LEFT_OUT.has(keyword))
      .map(([keyword, value]) => {
        if (HOLD_SCHEMAS.has(keyword)) return [keyword, adaptSchema(value)];
        return [keyword, keyword === 'properties' ? adaptFields(value) : value];
      }),
  );
}

/** The keys here are names of fields, not keywords. */
function adaptFields(fields: unknown): unknown {
  return Object.fromEntries(
    Object.entries(asRecord(fields)).map(([field, schema]) => [field, adaptSchema(schema)]),
  );
}
