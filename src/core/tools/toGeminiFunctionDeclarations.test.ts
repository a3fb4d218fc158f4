/*
 * Converts two tools built from Zod schemas and compares the resulting names and parameters with
 * literal expectations. `toolWith` fills in the rest of a tool, so the test varies just the name
 * and the schema. No tool is executed and no request is sent.
 */
import { expect, test } from 'vitest';
import * as z from 'zod';

import { toGeminiFunctionDeclarations } from './toGeminiFunctionDeclarations.ts';
import type { KelvoTool } from './toolTypes.ts';

const toolWith = (name: string, inputSchema: KelvoTool['inputSchema']): KelvoTool => ({
  name,
  description: `About ${name}`,
  inputSchema,
  gated: false,
  execute: () => Promise.resolve({ content: [] }),
});

test('declarations have short names, and no keyword that the API rejects at any depth', () => {
  // `z.strictObject` makes Zod write `additionalProperties: false`, so using this one object in
  // fields, an array and a union puts the keyword at several depths from which it has to
  // disappear.
  const diagram = z.strictObject({ kind: z.enum(['flow', 'tree']), title: z.string().optional() });
  const declarations = toGeminiFunctionDeclarations([
    toolWith(
      'mcp__kelvo__draw',
      z.strictObject({
        both: z.strictObject({ left: diagram, right: diagram }),
        list: z.array(diagram).max(3).describe('Shown in order.'),
        either: z.union([diagram, z.strictObject({ additionalProperties: z.boolean() })]),
      }),
    ),
    toolWith('now_mcp__kelvo__', z.object({})),
  ]);
  // The prefix is removed only at the start of a name, so `now_mcp__kelvo__`, which ends with it,
  // stays whole.
  expect(declarations.map(({ name }) => name)).toEqual(['draw', 'now_mcp__kelvo__']);
  expect(declarations[1]?.parameters).toEqual({ type: 'object', properties: {} });
  const diagramSchema = {
    type: 'object',
    properties: { kind: { type: 'string', enum: ['flow', 'tree'] }, title: { type: 'string' } },
    required: ['kind'],
  };
  expect(declarations[0]?.parameters).toEqual({
    type: 'object',
    properties: {
      both: {
        type: 'object',
        properties: { left: diagramSchema, right: diagramSchema },
        required: ['left', 'right'],
      },
      list: { type: 'array', items: diagramSchema, maxItems: 3, description: 'Shown in order.' },
      either: {
        anyOf: [
          diagramSchema,
          {
            type: 'object',
            // This is a field's name, not the keyword.
            properties: { additionalProperties: { type: 'boolean' } },
            required: ['additionalProperties'],
          },
        ],
      },
    },
    required: ['both', 'list', 'either'],
  });
});
