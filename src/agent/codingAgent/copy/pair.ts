/** A worktree with the run's copy of it, and what Kelvo knows of both. */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { deserialize, serialize } from 'node:v8';

import { replaceFile } from '../../../shared/settingsFile.ts';
import type { Copy, Worktree } from '../checkout/checkout.ts';
import type { Refs, WorktreeLook } from '../checkout/look.ts';
import type { Found, State } from '../checkout/state.ts';
import { lastRef } from './branches.ts';
import type { Original } from './original.ts';
import type { Unfinished } from './undone.ts';

/** A worktree or one of its submodules, and the run's copy of it. */
export interface Pair {
  copy: Copy;
  readonly worktree: Worktree;
  readonly original: Original;
  /** What the names of the session's branches begin with. */
  readonly name: string;
  /** Called with what the engineer and the agent have to know. */
  readonly tell: (note: string) => void;
  readonly memory: Memory;
  /**
   * Files that the run's own tools have written since the last time, with the names that git may give to
   * their content.
   */
  readonly written: Map<string, readonly string[]>;
  /** What the copy contains, if it has been read since the last command. */
  latest?: Found;
  /** Whether the engineer has all of the run's work. */
  isOut: boolean;
  /** How the worktree looks if it still contains what both sides had last. */
  seen?: WorktreeLook | undefined;
  /** The branches that the engineer has checked out elsewhere. */
  elsewhere?: string;
  /** The run's latest commit that the worktree couldn't take. */
  waiting?: string;
}

/** What a follow-up run has to know of earlier ones. It is kept with the worktree, and goes with it. */
interface Memory {
  /** What both sides contained last. Its texts are empty if no run has worked there yet. */
  last: State;
  /** The branches, tags and stashes that each side had last. */
  theirs: Refs;
  ours: Refs;
  /** Those of them that the runs have created. */
  readonly own: Set<string>;
  /** The branch that the engineer has checked out in the worktree. */
  chosen: string;
  /** Their last commit that a run has had. */
  reviewed: string;
  /** What they have written there and not committed. */
  readonly unfinished: Unfinished;
}

const fileFor = ({ dir }: Worktree) => join(dir, 'kelvo-memory');

/** Returns undefined if no run has worked there yet, or if the last state is gone, as in another clone. */
export async function readMemory(worktree: Worktree): Promise<Memory | undefined> {
  try {
    const memory = deserialize(await readFile(fileFor(worktree))) as Memory;
    await worktree.run('git cat-file -e "$1^{tree}"', { args: [memory.last.id] });
    return memory;
  } catch {
    return undefined;
  }
}

/** The log keeps git from deleting what the copy may still need from its alternates. */
const KEEP = 'git update-ref --create-reflog -m kelvo "$1" "$2"';

/** Has to be called whenever both sides are the same, or their branches are. */
export async function remember(
  { worktree, name, memory }: Pick<Pair, 'worktree' | 'name' | 'memory'>,
  last = memory.last,
): Promise<void> {
  if (last !== memory.last) await worktree.run(KEEP, { args: [lastRef(name), last.id] });
  memory.last = last;
  await replaceFile(fileFor(worktree), serialize(memory));
}
