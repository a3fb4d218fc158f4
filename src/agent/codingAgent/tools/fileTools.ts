/*
 * Lets the agent read, edit and write single files of the worktree through scripts in the sandbox.
 * A call first has its path resolved with links followed and checked against the root. Calls that
 * write also pass a check for git's own files and for encrypted ones. Only then does the tool's
 * own work begin, with the resolved file and the path as it was requested. Expected obstacles come
 * back as refusals, while a failing script or a path that isn't a regular file throws. Changes are
 * recorded only after the write has succeeded.
 */
import { relative, resolve } from 'node:path';

import * as z from 'zod';

import { defineTool } from '../../../core/tools/defineTool.ts';
import type { KelvoTool } from '../../../core/tools/toolTypes.ts';
import { isWithin } from '../../../data/localRepoServer/services/repoPathGuard.ts';
import { textField, type UnknownRecord } from '../../../shared/input.ts';
import { createTextHead } from '../../../shared/textHead.ts';
import type { ToolResult } from '../../../shared/toolResult.ts';
import { findFile, readFile, writeFile } from './files.ts';
import { refusal, type Workbench } from './workbench.ts';

/** An edit takes a few times as much memory. */
const MAX_FILE_BYTES = 64 * 1024 * 1024;

const path = z.string().describe("The file's path, from the worktree's root.");

export function fileTools(bench: Workbench): KelvoTool[] {
  const { sandbox, record, changes, queue, engineer, outputBudgetChars, diffBlockLineBudget } =
    bench;
  const { run } = sandbox;

  return [
    defineTool({
      name: 'mcp__kelvo__read_file',
      description: 'Reads a file of the worktree. The path is relative to its root.',
      input: { path },
      run: withFile(bench, async ({ path: file, problem }) => {
        if (problem) return refusal(problem);
        const head = createTextHead(4 * outputBudgetChars);
        await readFile(run, file, head.source());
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
      run: withOwnFile(bench, async ({ path: file, name, problem }, requested, args) => {
        if (problem) return refusal(problem);
        const oldString = textField(args, 'old_string') ?? '';
        // A missing new_string counts as empty, so the old text is simply deleted.
        const newString = textField(args, 'new_string') ?? '';
        // Works with bytes, so that the rest of a file in another encoding stays unchanged.
        const parts: Buffer[] = [];
        await readFile(run, file, (bytes) => void parts.push(bytes));
        const content = Buffer.concat(parts);
        const places = placesOf(Buffer.from(oldString), content);
        const [position] = places;
        // An empty old_string ends here too, because `placesOf` finds no places for it.
        if (position === undefined) return refusal(`old_string not found in ${requested}.`);
        if (places.length > 1) {
          return refusal(
            `old_string has ${places.length} matches in ${requested}; make it unique.`,
          );
        }
        const start = content.subarray(0, position);
        // Positions count bytes, not characters. An "é" in UTF-8 is one character but two bytes,
        // so when it is found at 10, the rest begins at 12.
        const rest = content.subarray(position + Buffer.byteLength(oldString));
        const edited = Buffer.concat([start, Buffer.from(newString), rest]);
        await writeFile(run, file, edited);
        record({ type: 'diff_block', file: name, source: 'edit', oldString, newString });
        queue.defer(() => changes.absorb());
        return { ok: true, text: `Edited ${name}.` };
      }),
    }),

    defineTool({
      name: 'mcp__kelvo__write_file',
      description: 'Creates or overwrites a file of the worktree with the content.',
      input: { path, content: z.string().describe('The whole content.') },
      run: withOwnFile(bench, async ({ path: file, name, isThere, isNew }, requested, args) => {
        const content = textField(args, 'content') ?? '';
        // Overwriting would drop changes that the agent hasn't seen. An edit needs no such check,
        // since it reads the current bytes and replaces only the text that matched. A missing file
        // is never new in this sense.
        if (isNew) {
          return refusal(
            `Not written: ${requested} has changed since your last step, probably because ${engineer} works on it too. Read it first, and keep what isn't yours.`,
          );
        }
        await writeFile(run, file, content);
        if (isThere) {
          // A patch says more than two whole files.
          queue.defer(() => bench.recordChanges('write'));
          return { ok: true, text: `Wrote ${name}.` };
        }
        // The last line break doesn't begin another line: "a\nb\n" counts as two lines. With a
        // budget of 50, a file of 60 lines is recorded with its first 50 and `truncatedLines: 10`.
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
        queue.defer(() => changes.absorb());
        return { ok: true, text: `Created ${name}.` };
      }),
    }),
  ];
}

interface NamedFile {
  /** Without links. */
  readonly path: string;
  /** The path from the root. */
  readonly name: string;
  /**
   * False only if nothing exists at the path, as anything else that isn't a regular file has
   * thrown before.
   */
  readonly isThere: boolean;
  /** Whether somebody else has changed it since the agent's last step. */
  readonly isNew: boolean;
  /** Why it can't be read. */
  readonly problem?: string | undefined;
}

type FileWork = (file: NamedFile, requested: string, args: UnknownRecord) => Promise<ToolResult>;

/** Passes on the file that a call names. Refuses files outside the worktree. */
function withFile(
  { sandbox: { run, root } }: Workbench,
  work: FileWork,
): (args: UnknownRecord) => Promise<ToolResult> {
  return async (args) => {
    const requested = textField(args, 'path') ?? '';
    // An absolute path replaces the root in `resolve`, so it works as long as it leads into the
    // worktree.
    const { path, kind, bytes, isNew } = await findFile(run, resolve(root, requested));
    // This has to look at the path that was found, not the requested one. If `out` is a link to
    // `/etc`, then `out/x` looks as if it were inside but leads to `/etc/x`.
    if (!isWithin(root, path)) {
      return refusal(`Refused: "${requested}" is outside the worktree (${root}).`);
    }
    if (kind === 'other') throw new Error(`Not a file: ${path}`);
    const isThere = kind === 'file';
    // Only passed on, not refused here, because write_file may create a missing file or replace
    // one that is too large to read.
    const problem = isThere ? sizeProblem(requested, bytes) : `No such file: ${requested}`;
    const file = { path, name: relative(root, path), isThere, isNew, problem };
    return await work(file, requested, args);
  };
}

function sizeProblem(path: string, bytes: number): string | undefined {
  if (bytes <= MAX_FILE_BYTES) return undefined;
  return `${path} has ${Math.round(bytes / 1024 ** 2)} MB, which is too much for this tool. Use a command such as head, grep or sed.`;
}

/** Prints the filter of a file at which git doesn't look. Without one, that is the engineer's own choice. */
const HIDDEN_BY = `
case $(git ls-files -v -- ":(literal)$1") in
  [Ss]*) git check-attr -z filter -- "$1" | tr '\\0' '\\n' | tail -n 1 ;;
esac`;

/** For writing. Also refuses git's own files, because git would obey what they say. */
function withOwnFile(
  bench: Workbench,
  work: FileWork,
): (args: UnknownRecord) => Promise<ToolResult> {
  return withFile(bench, async (file, requested, args) => {
    // Both paths count: the requested one may go through `.git`, and a link with a harmless name
    // may lead into it.
    const names = [...requested.split(/[/\\]+/), ...file.name.split('/')];
    // Case is ignored, as some file systems take `.GIT` for the same folder. Whole names are
    // compared, so `.gitignore` and `.github` can still be written.
    if (names.some((name) => name.toLowerCase() === '.git')) {
      return refusal(
        `Refused: "${requested}" is inside .git. Kelvo never edits git's own files (hooks, config); change the project files instead.`,
      );
    }
    const filter = await bench.sandbox.run(HIDDEN_BY, { args: [file.name] });
    // The output is empty for a file that git does look at. For one marked skip-worktree it is the
    // value of the filter attribute, and any name but `lfs` is taken for encryption.
    if (!/^(?:|unspecified|unset|lfs)$/.test(filter.trim())) {
      return refusal(
        `Refused: git doesn't look at "${requested}" here, because the repository encrypts it. Leave it to ${bench.engineer}, who can change it in their own checkout.`,
      );
    }
    return await work(file, requested, args);
  });
}

function placesOf(text: Buffer, content: Buffer): number[] {
  const places: number[] = [];
  // `indexOf` finds an empty text at every position, and the loop below would then never advance.
  if (text.length === 0) return places;
  // The search goes on behind each match, so matches don't overlap: "aa" in "aaaa" is found at 0
  // and 2.
  for (let at = content.indexOf(text); at >= 0; at = content.indexOf(text, at + text.length)) {
    places.push(at);
  }
  return places;
}
