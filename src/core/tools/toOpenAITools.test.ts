/*
 * Compares the complete output of the OpenAI adapter for one tool with a literal, so a key that is
 * added, lost or changed in the conversion makes the test fail.
 */
import { expect, test } from 'vitest';
import * as z from 'zod';

import { toOpenAITools } from './toOpenAITools.ts';

test('functions have short names and closed schemas, with only the mandatory fields required', () => {
  const inputSchema = z.strictObject({
    items: z.array(z.strictObject({ kind: z.enum(['a', 'b']) })).describe('In order.'),
    note: z.string().optional(),
  });
  const tool = { name: 'mcp__kelvo__draw', description: 'Draws.', inputSchema, gated: false };
  const execute = () => Promise.resolve({ content: [] });
  const kinds = { type: 'string', enum: ['a', 'b'] };
  // Zod writes a `$schema` key at the top level, which the adapter has to drop, or `toEqual` would
  // report it as extra. `note` is optional, so it appears in `properties` but not in `required`.
  expect(toOpenAITools([{ ...tool, execute }])).toEqual([
    {
      type: 'function',
      name: 'draw',
      description: 'Draws.',
      strict: false,
      parameters: {
        type: 'object',
        properties: {
          items: {
            type: 'array',
            description: 'In order.',
            items: {
              type: 'object',
              properties: { kind: kinds },
              required: ['kind'],
              additionalProperties: false,
            },
          },
          note: { type: 'string' },
        },
        required: ['items'],
        additionalProperties: false,
      },
    },
  ]);
});
