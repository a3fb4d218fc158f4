/*
 * Writes and edits the notes files that a model names, and reports each failure as a result with
 * an error code. Both operations go through onHandoff, which checks the name, resolves it inside
 * the handoffs folder and queues the work behind earlier work on the same file. The shared map of
 * busy files makes an edit's reading and writing one unit, so edits in this process don't
 * overwrite each other. The disk is reached through the writer passed in, except for the time of
 * the last change.
 */
import { stat } from 'node:fs/promises';
import { dirname, resolve, sep } from 'node:path';

import { errorText } from '../../shared/errors.ts';
import { textField, type UnknownRecord } from '../../shared/input.ts';
import type { ToolResult } from '../../shared/toolResult.ts';
import { textArg } from './archive.ts';
import type { HandoffWriter } from './handoffWriter.ts';

interface HandoffDeps {
  readonly handoffsDir?: string | undefined;
  readonly handoffWriter?: HandoffWriter | undefined;
}

/** Creates a notes file in the handoffs folder, or replaces one. */
export async function writeHandoffImpl(
  args: UnknownRecord,
  deps: HandoffDeps,
): Promise<ToolResult> {
  return onHandoff(args, deps, async ({ path, filename, writer }) => {
    const failure = await failureOf(async () => {
      await writer.ensureDir(dirname(path));
      // Missing content gives an empty file.
      await writer.writeFile(path, textField(args, 'content') ?? '');
    });
    if (failure !== undefined) return refused('WRITE_FAILED', failure);
    return { ok: true, resultCount: 1, text: JSON.stringify({ written: true, filename }) };
  });
}

/** Replaces an exact string in a notes file that an earlier call created. */
export async function updateHandoffImpl(
  args: UnknownRecord,
  deps: HandoffDeps,
): Promise<ToolResult> {
  return onHandoff(args, deps, async ({ path, filename, writer }) => {
    const oldText = textField(args, 'old_string') ?? '';
    const newText = textField(args, 'new_string') ?? '';
    if (oldText === '') {
      return refused('INVALID_EDIT', 'old_string is required (the exact text to replace).');
    }
    if (oldText === newText) {
      return refused('NO_OP_EDIT', 'old_string and new_string are identical — nothing to change.');
    }
    // Assigned inside the callback, because failureOf passes on the error text but no result.
    let content = '';
    const missing = await failureOf(async () => {
      content = await writer.readFile(path);
    });
    if (missing !== undefined) {
      return refused(
        'NOT_FOUND',
        `Handoff file "${filename}" does not exist — use write_handoff to create it first. (${missing})`,
      );
    }
    // Splitting and joining takes both texts literally, where a replacement string would give "$&"
    // a meaning. Three pieces mean two matches.
    const pieces = content.split(oldText);
    const replacements = pieces.length - 1;
    if (replacements === 0) {
      return refused('OLD_STRING_NOT_FOUND', `old_string not found in "${filename}".`);
    }
    // Needs a literal true, so a "true" passed as text still refuses an ambiguous edit.
    if (replacements > 1 && args['replace_all'] !== true) {
      return refused(
        'OLD_STRING_NOT_UNIQUE',
        `old_string appears ${replacements} times in "${filename}" — add surrounding context to make it unique, or pass replace_all: true.`,
      );
    }
    const failure = await failureOf(() => writer.writeFile(path, pieces.join(newText)));
    if (failure !== undefined) return refused('WRITE_FAILED', failure);
    const text = JSON.stringify({ updated: true, filename, replacements });
    return { ok: true, resultCount: replacements, text };
  });
}

/** Returns when the named file was last changed, in epoch milliseconds, or undefined if there is none. */
export async function lastChangeOfHandoff(
  args: UnknownRecord,
  { handoffsDir }: { readonly handoffsDir: string },
): Promise<number | undefined> {
  // A refused name counts as no file. This doesn't wait in the queue, so during a write it may
  // still return the earlier time.
  const path = resolveInsideHandoffs(handoffsDir, textArg(args, 'filename'));
  if (typeof path !== 'string') return undefined;
  return (await stat(path).catch(() => undefined))?.mtimeMs;
}

/** Returns the path of the named file, or a refusal. Nothing outside the folder is ever touched. */
export function resolveInsideHandoffs(folder: string, requested: string): string | ToolResult {
  const name = requested.trim();
  if (name === '') return refused('INVALID_FILENAME', 'A filename is required.');
  const root = resolve(folder);
  // Resolving removes ".." and lets an absolute name replace the root, so the comparison below
  // sees the final path.
  const path = resolve(root, name);
  // With the separator, "/x/handoffs-2/a.md" isn't taken to be inside "/x/handoffs". The folder
  // itself is refused as well.
  return path.startsWith(root + sep)
    ? path
    : refused('PATH_OUTSIDE_HANDOFFS', 'Refusing to write outside the handoffs folder.');
}

interface Handoff {
  readonly path: string;
  /** As requested. */
  readonly filename: string;
  readonly writer: HandoffWriter;
}

/** The last operation on each file, since one model turn may contain several edits of the same file. */
const busy = new Map<string, Promise<unknown>>();

/**
 * Calls for one file run in the order in which they were made, because nothing is awaited before
 * the new promise is in the map. Calls for different files run side by side. The work should
 * return its failures: a rejection would also reject the calls already queued behind it, without
 * running them.
 */
async function onHandoff(
  args: UnknownRecord,
  { handoffsDir, handoffWriter: writer }: HandoffDeps,
  work: (handoff: Handoff) => Promise<ToolResult>,
): Promise<ToolResult> {
  if (!handoffsDir || !writer) {
    return refused(
      'HANDOFF_WRITER_UNAVAILABLE',
      'Local handoff writing is unavailable in this build.',
    );
  }
  const filename = textArg(args, 'filename');
  const path = resolveInsideHandoffs(handoffsDir, filename);
  // Two files that differ only in case then share a queue, which costs a little waiting but loses
  // no edit.
  if (typeof path !== 'string') return path;
  // A disk may treat names that differ only in case as the same.
  const key = path.toLowerCase();
  const done = (busy.get(key) ?? Promise.resolve()).then(() => work({ path, filename, writer }));
  busy.set(key, done);
  try {
    return await done;
  } finally {
    // A later call may have put its own promise here by now. Deleting that would let the next call
    // start beside it. The last one removes the entry, so the map doesn't grow with each file.
    if (busy.get(key) === done) busy.delete(key);
  }
}

/**
 * Returns undefined for success, so callers compare with undefined and an empty error message
 * still counts as a failure.
 */
async function failureOf(work: () => Promise<void>): Promise<string | undefined> {
  try {
    await work();
    return undefined;
  } catch (error) {
    return errorText(error);
  }
}

function refused(errorCode: string, text: string): ToolResult {
  return { ok: false, errorCode, text };
}
