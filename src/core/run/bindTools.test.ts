/*
 * Binds a small fake registry to one run and checks the order of the tools, the dependencies they
 * receive and what the hooks report. One pass through the three chosen tools covers a success, a
 * returned error and a thrown one. The hooks append to two arrays, which are compared after all
 * the calls, so the calls have to be made in the order of the tools.
 */
import { expect, test } from 'vitest';
import * as z from 'zod';

import type { KelvoTool } from '../tools/toolTypes.ts';
import { type FinishedCall, bindTools } from './bindTools.ts';

const tool = (name: string, execute: KelvoTool['execute']): KelvoTool => ({
  name: `mcp__kelvo__${name}`,
  description: name,
  inputSchema: z.object({}),
  gated: false,
  execute,
});

const registry = [
  tool('map', async (_args, deps) => ({
    content: [{ type: 'text', text: deps?.compactRepoMap ?? 'no context' }],
  })),
  tool('fails', async () => ({ content: [], isError: true, errorCode: 'NOT_CONFIGURED' })),
  tool('throws', () => Promise.reject(new Error('broken'))),
  tool('other', () => Promise.reject(new Error('not one of the run’s tools'))),
];

test('the tools are in the registry’s order, bound to the run, and every call is reported', async () => {
  const started: string[] = [];
  const ended: FinishedCall[] = [];
  // Neither in the registry's order nor all in it: "gone" is skipped, and "other" is left out
  // because it isn't named.
  const names = ['throws', 'gone', 'fails', 'map'].map((name) => `mcp__kelvo__${name}`);
  const tools = bindTools(
    registry,
    names,
    { compactRepoMap: 'the map' },
    {
      // All refusals happen inside this wrapper, so the call is reported anyway.
      wrap: (one) =>
        one.name.endsWith('fails') ? { ...one, description: 'cut', execute: one.execute } : one,
      onStart: (name) => started.push(name),
      onEnd: (call) => ended.push(call),
    },
  );
  expect(tools.map(({ description }) => description)).toEqual(['map', 'cut', 'throws']);
  const [map, fails, throws] = tools;
  expect(await map?.execute({})).toEqual({ content: [{ type: 'text', text: 'the map' }] });
  await fails?.execute({ a: 1 });
  // The rejection still reaches the caller, although the call is also reported as THREW.
  await expect(throws?.execute({})).rejects.toThrow('broken');
  expect(started).toEqual(tools.map(({ name }) => name));
  expect(ended.map(({ ok, errorCode, args }) => [ok, errorCode, args])).toEqual([
    [true, undefined, {}],
    [false, 'NOT_CONFIGURED', { a: 1 }],
    [false, 'THREW', {}],
  ]);
});
