/** What a worktree consists of: its repository, and the submodules that are checked out there. */
import { readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { openMark } from '../sandbox/runFolders.ts';
import { type Checkout, engineersCheckout, OUTERMOST, type Submodule } from './checkout.ts';
import { type Original, readOriginal } from './prepareCopy.ts';
import { findSubmodules } from './worktreeSubmodules.ts';

/** Each is handed over on its own. */
export interface Part extends Submodule {
  readonly worktree: Checkout;
  readonly original: Original;
}

/** Returns the innermost parts first. `spare` is a folder for files that are needed for a while. */
export async function readParts(root: string, spare: string): Promise<Part[]> {
  const all = [OUTERMOST, ...(await findSubmodules(root))].toReversed();
  return await Promise.all(all.map((each, index) => readPart(root, each, join(spare, `${index}`))));
}

export async function readPart(root: string, each: Submodule, spareIndex: string): Promise<Part> {
  const worktree = await engineersCheckout(join(root, each.path), spareIndex);
  return { ...each, worktree, original: await readOriginal(worktree) };
}

/**
 * Returns the parts whose work may only be in the copy, by their paths, and the branch that each had checked out when
 * the run began.
 */
export async function readOpenParts(copy: string): Promise<Map<string, string>> {
  const text = await readFile(openMark(copy), 'utf8').catch(() => '{}');
  return new Map(Object.entries(JSON.parse(text) as Record<string, string>));
}

export async function keepOpenParts(
  copy: string,
  parts: ReadonlyMap<string, string>,
): Promise<void> {
  if (parts.size === 0) await rm(openMark(copy), { force: true });
  else await writeFile(openMark(copy), JSON.stringify(Object.fromEntries(parts)));
}
