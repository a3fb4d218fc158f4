/** What the engineer has written and not committed, so that nothing of it disappears without a word. */
import type { Worktree } from '../checkout/checkout.ts';
import type { State } from '../checkout/state.ts';

/** The lines that they have added, by their files' names. With null, any line may be theirs. */
export type Unfinished = Map<string, Set<string> | null>;

interface ChangedLines {
  readonly added: Set<string>;
  readonly removed: Set<string>;
}

/** Nobody writes that much by hand. */
const MAX_DIFF_BYTES = 16_000_000;

/** Any file is compared as a text, and no repository decides how. */
const LIST_LINES = `
git diff-tree -r -p -U0 --text --no-renames --no-ext-diff --no-textconv --no-color --submodule=short "$1" "$2" |
  head -c ${MAX_DIFF_BYTES}`;

async function changedLines(
  { run }: Worktree,
  from: string,
  to: string,
): Promise<{ files: Map<string, ChangedLines>; isCut: boolean }> {
  const files = new Map<string, ChangedLines>();
  const text = await run(LIST_LINES, { args: [from, to] });
  for (const patch of text.split(/^diff --git /m)) {
    const start = patch.indexOf('\n@@ ');
    const names = Array.from(patch.slice(0, start).matchAll(/^(?:---|\+\+\+) ("?)[ab]\/(.+)$/gm));
    const [, quote = '', name] = names.at(-1) ?? [];
    if (start < 0 || name === undefined) continue;
    const [added, removed] = ['+', '-'].map(
      (sign) =>
        new Set(
          patch
            .slice(start)
            .split('\n')
            .flatMap((line) =>
              line.startsWith(sign) && line.trim() !== sign ? [line.slice(1)] : [],
            ),
        ),
    );
    files.set(quote + name.trimEnd(), { added: added!, removed: removed! });
  }
  return { files, isCut: Buffer.byteLength(text) >= MAX_DIFF_BYTES };
}

const LIST_UNCOMMITTED =
  'git diff-tree -r --name-only --no-renames "${2:-$(git mktree < /dev/null)}" "$1:files"';

/** Notes what the engineer has changed between two states. If there is no first one, all is theirs. */
export async function noteUnfinished(
  worktree: Worktree,
  unfinished: Unfinished,
  from: State,
  to: State,
): Promise<void> {
  const { id, head } = to;
  const list = await worktree.run(LIST_UNCOMMITTED, { args: [id, head] });
  const uncommitted = new Set(list.split('\n').filter(Boolean));
  for (const path of unfinished.keys()) if (!uncommitted.has(path)) unfinished.delete(path);
  if (list === '') return;
  const start = from.id ? `${from.id}:files` : head || (await emptyTree(worktree));
  const { files, isCut } = await changedLines(worktree, start, `${id}:files`);
  for (const path of uncommitted) {
    const found = files.get(path);
    const lines = unfinished.get(path);
    if (found && lines !== null) {
      const left = [...(lines ?? [])].filter((line) => !found.removed.has(line));
      unfinished.set(path, new Set([...left, ...found.added]));
    } else if (isCut) {
      unfinished.set(path, null);
    }
  }
}

const emptyTree = async ({ run }: Worktree) => (await run('git mktree < /dev/null')).trim();

/** Returns a file in which the second state lacks some of these lines, unless they are elsewhere in it. */
export async function findUndone(
  worktree: Worktree,
  unfinished: Unfinished,
  from: State,
  to: State,
): Promise<string | undefined> {
  if (unfinished.size === 0) return undefined;
  const { files, isCut } = await changedLines(worktree, `${from.id}:files`, `${to.id}:files`);
  // Any of them may be in the rest.
  if (isCut) return [...unfinished.keys()][0];
  const added = new Set(Array.from(files.values(), (file) => [...file.added]).flat());
  for (const [path, { removed }] of files) {
    const lines = unfinished.get(path);
    const isUndone = (line: string) =>
      (lines === null || lines?.has(line)) && !added.has(line) && /[\p{L}\p{N}]/u.test(line);
    if ([...removed].some(isUndone)) return path;
  }
  return undefined;
}
