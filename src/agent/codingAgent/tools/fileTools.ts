import { createReadStream } from 'node:fs';
import { mkdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { dirname, relative, resolve } from 'node:path';

import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { isWithin, realPathOf } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { textField, type UnknownRecord } from '../../../shared/input.ts';
import { createTextHead } from '../../../shared/textHead.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { refusal, type Workbench } from './workbench.ts';

const path = z.string().describe("The file's path, from the worktree's root.");

export function fileTools(bench: Workbench): KelvoTool[] {
  const { root, record, snapshots, queue, outputBudgetChars, diffBlockLineBudget } = bench;

  return [
    defineTool({
      name: 'mcp__kelvo__read_file',
      description: 'Reads a file of the worktree. The path is relative to its root.',
      input: { path },
      run: withFile(root, async (file, requested) => {
        if (!(await isFile(file))) return refusal(`No such file: ${requested}`);
        const head = createTextHead(4 * outputBudgetChars);
        const take = head.source();
        for await (const bytes of createReadStream(file)) take(bytes as Buffer);
        return { ok: true, text: head.toString() };
      }),
    }),

    defineTool({
      name: 'mcp__kelvo__edit_file',
      description:
        'Replaces ONE exact occurrence of a text in a file of the worktree. Fails when old_string is missing or occurs more than once: then give more of the text around it.',
      input: {
        path,
        old_string: z.string().describe('The exact text to replace.'),
        new_string: z.string().describe('What takes its place.'),
      },
      run: withOwnFile(root, async (file, requested, args) => {
        if (!(await isFile(file))) return refusal(`No such file: ${requested}`);
        const oldString = textField(args, 'old_string') ?? '';
        const newString = textField(args, 'new_string') ?? '';
        // Works with bytes, so that the rest of a file in another encoding stays unchanged.
        const content = await readFile(file);
        const places = placesOf(Buffer.from(oldString), content);
        const [position] = places;
        if (position === undefined) return refusal(`old_string not found in ${requested}.`);
        if (places.length > 1) {
          return refusal(
            `old_string has ${places.length} matches in ${requested}; make it unique.`,
          );
        }
        const rest = content.subarray(position + Buffer.byteLength(oldString));
        await overwrite(
          file,
          Buffer.concat([content.subarray(0, position), Buffer.from(newString), rest]),
        );
        const name = relative(root, file);
        record({ type: 'diff_block', file: name, source: 'edit', oldString, newString });
        queue.defer(() => snapshots.absorb(name));
        return { ok: true, text: `Edited ${name}.${await bench.settingsNote([name])}` };
      }),
    }),

    defineTool({
      name: 'mcp__kelvo__write_file',
      description: 'Creates or overwrites a file of the worktree with the content.',
      input: { path, content: z.string().describe('The whole content.') },
      run: withOwnFile(root, async (file, _requested, args) => {
        const content = textField(args, 'content') ?? '';
        const name = relative(root, file);
        if (await isFile(file)) {
          await snapshots.begin();
          await overwrite(file, content);
          // A patch says more than two whole files.
          queue.defer(() => bench.recordChanges('write'));
          return { ok: true, text: `Wrote ${name}.${await bench.settingsNote([name])}` };
        }
        await mkdir(dirname(file), { recursive: true });
        await writeFile(file, content, { flag: 'wx' });
        const lines = content.replace(/\n$/, '').split('\n');
        const truncatedLines = lines.length - diffBlockLineBudget;
        record({
          type: 'diff_block',
          file: name,
          source: 'write',
          created: true,
          newString: lines.slice(0, diffBlockLineBudget).join('\n'),
          ...(truncatedLines > 0 && { truncatedLines }),
        });
        queue.defer(() => snapshots.absorb(name));
        return { ok: true, text: `Created ${name}.${await bench.settingsNote([name])}` };
      }),
    }),
  ];
}

type FileWork = (file: string, requested: string, args: UnknownRecord) => Promise<ToolResult>;

/** Passes on the real path of the file that a call names. Refuses files outside the worktree. */
function withFile(root: string, work: FileWork): (args: UnknownRecord) => Promise<ToolResult> {
  return async (args) => {
    const requested = textField(args, 'path') ?? '';
    const file = await realPathOf(resolve(root, requested));
    if (isWithin(root, file)) return await work(file, requested, args);
    return refusal(`Refused: "${requested}" is outside the worktree (${root}).`);
  };
}

/** For writing. Also refuses git's own files, because git would obey what they say. */
function withOwnFile(root: string, work: FileWork): (args: UnknownRecord) => Promise<ToolResult> {
  return withFile(root, async (file, requested, args) => {
    const names = [...requested.split(/[/\\]+/), ...relative(root, file).split('/')];
    if (!names.some((name) => name.toLowerCase() === '.git'))
      return await work(file, requested, args);
    return refusal(
      `Refused: "${requested}" is inside .git. Kelvo never edits git's own files (hooks, config); change the project files instead.`,
    );
  });
}

/**
 * Returns whether the file exists. Throws for anything but a regular file: a pipe, for example, could
 * block the tool forever.
 */
async function isFile(file: string): Promise<boolean> {
  const found = await stat(file).catch(() => undefined);
  if (found && !found.isFile()) throw new Error(`Not a file: ${file}`);
  return found !== undefined;
}

/**
 * Replaces a file's content. If the file has a second name, that may be outside the worktree, so the
 * file under that name stays unchanged.
 */
async function overwrite(file: string, content: string | Buffer): Promise<void> {
  const { nlink, mode } = await stat(file);
  if (nlink > 1) await rm(file);
  await writeFile(file, content, { mode });
}

function placesOf(text: Buffer, content: Buffer): number[] {
  const places: number[] = [];
  if (text.length === 0) return places;
  for (let at = content.indexOf(text); at >= 0; at = content.indexOf(text, at + text.length)) {
    places.push(at);
  }
  return places;
}
