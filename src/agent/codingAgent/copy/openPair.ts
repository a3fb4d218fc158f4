import { lookAtWorktree } from '../checkout/look.ts';
import { fillCopy, NONE, readWorktree } from '../checkout/state.ts';
import { type Pair, readMemory } from './pair.ts';
import { updateRepository, renewRepository } from './prepareCopy.ts';
import { markCheckedOut } from './refs.ts';
import { keepAll, noteTheirs, removeLocks } from './sync.ts';

type PairParts = Pick<Pair, 'copy' | 'worktree' | 'original' | 'name' | 'tell'>;

/**
 * Prepares a worktree and its copy. `hasWork` says whether an earlier run has left work in the copy, which
 * the first sync then brings out. Otherwise, the copy becomes the same as the worktree.
 */
export async function openPair(parts: PairParts, hasWork: boolean): Promise<Pair> {
  const { copy, worktree } = parts;
  await removeLocks(worktree, parts.name);
  const look = await lookAtWorktree(worktree);
  const { state: theirs, isSame } = await readWorktree(worktree, look);
  const known = await readMemory(worktree);
  const refs = { theirs: look.refs, ours: look.refs };
  const memory = known ?? {
    ...refs,
    last: NONE,
    own: new Set(),
    chosen: '',
    reviewed: '',
    unfinished: new Map(),
  };
  const pair: Pair = { ...parts, memory, written: new Map(), isOut: true };
  if (hasWork) {
    // If it is damaged, the first sync finds that out, and gives the copy a new one.
    await updateRepository(pair).catch(() => undefined);
    if (known) return pair;
    memory.last = theirs;
    await keepAll(pair);
    memory.last = NONE;
  }
  Object.assign(memory, refs);
  await renewRepository(pair);
  await fillCopy(copy, theirs);
  await noteTheirs(pair, theirs);
  await markCheckedOut(pair, look);
  // The first command doesn't have to wait for another look at everything.
  if (isSame) pair.seen = look;
  return pair;
}
