/**
 * What a worktree consists of: its repository, and the submodules that are checked out there. Each is
 * handed over on its own, the innermost first, because the outer ones name the commits of the inner
 * ones.
 */
import { readFile, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';

import { errorText } from '../../../shared/errors.ts';
import { replaceFile } from '../../../shared/settingsFile.ts';
import { openMark } from '../sandbox/runFolders.ts';
import type { RunSandbox } from '../sandbox/runSandbox.ts';
import { lastRef, runName } from './branches.ts';
import {
  copyCheckout,
  type EngineersCheckout,
  engineersCheckout,
  OUTERMOST,
  type Submodule,
} from './checkout.ts';
import { createHandOver, type HandOver, keepState } from './handOver.ts';
import { mendCopy } from './mendCopy.ts';
import { type Original, prepareCopy, readOriginal } from './prepareCopy.ts';
import { reasonOf } from './reasonOf.ts';
import { findShared, findState, readState, type State } from './state.ts';
import { findSubmodules, passOnCommits } from './worktreeSubmodules.ts';

export interface Part extends Submodule {
  readonly worktree: EngineersCheckout;
  readonly original: Original;
}

/** Returns the innermost parts first. `spare` is a folder for files that are needed for a while. */
export async function readParts(root: string, spare: string): Promise<Part[]> {
  const outermost = await readPart(root, OUTERMOST, join(spare, 'outermost'));
  const submodules = (await findSubmodules(root, outermost.worktree)).toReversed();
  const inner = submodules.map((each, index) => readPart(root, each, join(spare, `${index}`)));
  return [...(await Promise.all(inner)), outermost];
}

async function readPart(root: string, each: Submodule, spareIndex: string): Promise<Part> {
  const folder = join(root, each.path);
  const worktree = await engineersCheckout(folder, spareIndex);
  return { ...each, worktree, original: await readOriginal(worktree) };
}

interface PartsOptions {
  readonly sandbox: RunSandbox;
  /** The worktree's folder. */
  readonly root: string;
  readonly parts: readonly Part[];
  /** Whether the copy is what a run of an earlier version has left. */
  readonly isFormer: boolean;
  readonly tell: (note: string) => void;
  readonly onTakenIn: () => void;
}

/** Makes the copy the same as the worktree, after bringing out what an earlier run has left there. */
export async function handOverParts(options: PartsOptions): Promise<HandOver> {
  const { sandbox, root, parts, isFormer, tell, onTakenIn } = options;
  const { copy } = sandbox.folders;
  const name = runName(basename(root));
  const outermost = parts.at(-1)!;
  const open = await readOpenParts(copy);
  const handOvers = new Map<Part, HandOver>();
  const copyOf = (part: Part) => copyCheckout(sandbox, part, part.worktree.filters);

  function handOverFrom(part: Part, last: State, branch: string, seen?: string): HandOver {
    const { path, worktree } = part;
    return createHandOver({
      copy: copyOf(part),
      repository: copyCheckout(sandbox, { ...part, path: '' }),
      worktree,
      name,
      original: { ...part.original, branch },
      last,
      seen,
      onTakenIn,
      tell: (note) => tell(path ? `In ${path}: ${note}` : note),
    });
  }

  async function beginFrom(part: Part, state: State, seen?: string): Promise<HandOver> {
    await keepState(part.worktree, name, state);
    open.set(part.path, part.original.branch);
    return handOverFrom(part, state, part.original.branch, seen);
  }

  /** Brings out what is left of a run that was cut off, or whose work git refused. */
  async function finishFormer(): Promise<void> {
    for (const part of parts) {
      const branch = open.get(part.path);
      if (branch === undefined) continue;
      const last = await findState(part.worktree, lastRef(name)).catch(async () => {
        // The engineer has removed it, or has cloned their repository again.
        await mendCopy(copyOf(part), part.original);
        return await findShared(copyOf(part), part.worktree);
      });
      const cutOff = handOverFrom(part, last, branch);
      if (!(await cutOff.finish())) handOvers.set(part, cutOff);
    }
    const left = new Set(Array.from(handOvers.keys(), ({ path }) => path));
    for (const path of open.keys()) if (!left.has(path)) open.delete(path);
    await keepOpenParts(copy, open);
  }

  async function begin(): Promise<void> {
    if (isFormer) {
      await beginFrom(outermost, await readState(outermost.worktree));
      await keepOpenParts(copy, open);
    }
    await finishFormer();
    if (isFormer) await copyOf(outermost).run('rm -rf .git');
    for (const part of parts.toReversed()) {
      if (handOvers.has(part)) continue;
      const { state, trace } = await prepareCopy(copyOf(part), part.worktree, part.original);
      handOvers.set(part, await beginFrom(part, state, trace));
    }
    // From here on, the copy can contain work that the engineer doesn't have.
    await keepOpenParts(copy, open);
  }

  async function forEach(move: (handOver: HandOver) => Promise<unknown>): Promise<void> {
    for (const part of parts) await move(handOvers.get(part)!);
  }

  async function passOn(): Promise<void> {
    if (parts.length > 1) await passOnCommits(root, outermost.worktree);
  }

  async function finish(): Promise<boolean> {
    // What fails is tried again by the next run.
    const attempt = (move: () => Promise<void>) =>
      move().catch((error: unknown) => {
        console.error('[coding-agent] work stays in its copy:', errorText(error));
        const why = reasonOf(error);
        tell(`The agent's latest work stays in its copy for now: ${why}`);
      });
    for (const part of parts) {
      await attempt(async () => {
        if (await handOvers.get(part)!.finish()) open.delete(part.path);
      });
    }
    await attempt(passOn);
    await attempt(() => keepOpenParts(copy, open));
    return open.size === 0;
  }

  await begin();
  return {
    read: () => handOvers.get(parts.at(-1)!)!.read(),
    takeIn: () => forEach((each) => each.takeIn()),
    async handOut() {
      await forEach((each) => each.handOut());
      await passOn();
      return true;
    },
    handOutCommits: () => forEach((each) => each.handOutCommits()),
    finish,
  };
}

/**
 * Returns the parts whose work may only be in the copy, by their paths, and the branch that each had
 * checked out when the run began.
 */
async function readOpenParts(copy: string): Promise<Map<string, string>> {
  const text = await readFile(openMark(copy), 'utf8').catch(() => '{}');
  return new Map(Object.entries(JSON.parse(text) as Record<string, string>));
}

async function keepOpenParts(copy: string, parts: ReadonlyMap<string, string>): Promise<void> {
  if (parts.size === 0) await rm(openMark(copy), { force: true });
  else await replaceFile(openMark(copy), JSON.stringify(Object.fromEntries(parts)));
}
