/** The repository of a run's copy. */
import { valueOf } from '../git/foundSettings.ts';
import { settingsOfRepository } from '../sandbox/gitSettings.ts';
import type { Pair } from './pair.ts';
import { CHANGE_REFS, REPOSITORY } from './scripts.ts';

type Pieces = Pick<Pair, 'copy' | 'worktree' | 'original'>;

/** Gives the copy the engineer's latest settings, and their objects as alternates. */
export const updateRepository = (pieces: Pieces): Promise<void> => setRepository(pieces, 'known');

/** Gives the copy a new repository with the engineer's branches, tags and stashes. Its files stay. */
export async function renewRepository(pair: Pair): Promise<void> {
  const { copy, memory } = pair;
  let refs = '';
  let stashes = '';
  for (const [name, commit] of memory.theirs) {
    if (name.startsWith('stash/')) stashes += `${name} ${commit}\n`;
    else refs += `${commit} ${name}\n`;
  }
  await setRepository(pair, 'new', refs);
  if (stashes !== '') await copy.run(CHANGE_REFS, { input: stashes });
  memory.ours = memory.theirs;
}

async function setRepository(
  { copy, worktree: { settings }, original }: Pieces,
  kind: 'known' | 'new',
  input = '',
): Promise<void> {
  const { objects, largeFiles, shallow, sparse, exclude, attributes } = original;
  const format = valueOf(settings, 'extensions.objectformat') ?? 'sha1';
  const files = [shallow, sparse, exclude, attributes];
  const args = [
    kind,
    format,
    objects[0] ?? '',
    largeFiles,
    settingsOfRepository(settings),
    ...files,
  ];
  await copy.run(REPOSITORY, { args, input });
}
