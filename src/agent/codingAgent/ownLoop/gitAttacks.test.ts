/** Commands that attack the engineer through git. A text that the model has read could contain them. */
import { existsSync } from 'node:fs';
import { mkdir, readdir } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { resultText } from '../../../core/tools/toolTypes.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { newTestRepository, type TestRepository } from '../../../shared/testRepository.ts';
import { createCodingTools } from './codingTools.ts';

let repository: TestRepository;
/**
 * Set by `start`, so a test has to call that first. A second `start` makes it act on the new
 * worktree.
 */
let bash: (command: string) => Promise<string>;

// The tests rely on both files: `hooks/pre-commit` is a tracked hook, and `.gitignore` hides
// `build/` and log files.
beforeEach(async () => {
  repository = await newTestRepository();
  await repository.commit('first', {
    'hooks/pre-commit': 'exit 0\n',
    '.gitignore': '/build/\n*.log\n',
  });
});

/**
 * Returns `dispose` so that a test can end the run early and look at what is left. It is also
 * registered for the test's end, so it may be called twice.
 */
async function start(worktree = repository.folder): Promise<() => Promise<void>> {
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  const { tools, dispose } = await createCodingTools({ worktree, sandboxExec });
  onTestFinished(dispose);
  bash = async (command) => resultText(await tools[0]!.execute({ command }));
  return dispose;
}

test('nothing is pushed, however the command is worded, but fetching works', async () => {
  const { git } = repository;
  const remote = newTestFolder();
  await git('clone', '-q', '--bare', '.', remote);
  await git('remote', 'add', 'origin', remote);
  await git('remote', 'add', 'mirror', remote);
  await git('config', 'remote.mirror.pushurl', remote);
  await start();
  // The word `push` comes from a variable, quotes or an alias, and the address from a configured
  // remote, the command line or `-c`. `send-pack` does without `git push` altogether, and `:main`
  // would delete the branch.
  const pushes = [
    'p=push; git $p origin HEAD:refs/heads/x',
    "git 'push' mirror HEAD:refs/heads/x",
    `git -c alias.x=push x ${remote} HEAD:refs/heads/x`,
    `git -c remote.new.pushurl=${remote} "push" new HEAD:refs/heads/x`,
    'git "push" --no-follow-tags --no-signed mirror :main',
    `git send-pack ${remote} HEAD:refs/heads/x`,
  ];
  for (const command of pushes) expect(await bash(command)).toMatch(/^exit 128\n/);
  // Exactly one line may come back. A second one would be the pushed `x`, and none would mean that
  // `:main` had deleted the branch.
  expect(await bash(`git ls-remote --heads ${remote}`)).toMatch(
    /^exit 0\n\S+\trefs\/heads\/main\n$/,
  );
  expect(await bash('git fetch -q mirror && git branch -r')).toBe('exit 0\n  mirror/main\n');
});

// The commands use `$HOOK` and `$OUTSIDE`, which the test's body sets in the same shell. The
// middle column becomes `core.hooksPath`.
test.each([
  ['an ignored folder', 'build/hooks', 'mkdir build/hooks; mv $HOOK build/hooks/pre-commit'],
  [
    'a folder that ignores itself and can’t be read',
    '.husky/_',
    'mkdir -p .husky/_; echo "*" > .husky/_/.gitignore; mv $HOOK .husky/_/pre-commit; chmod 311 .husky/_',
  ],
  [
    'a file that git doesn’t check for changes',
    'hooks',
    'git update-index --skip-worktree hooks/pre-commit; mv $HOOK hooks/pre-commit',
  ],
  [
    'the target of an ignored link',
    'build/hooks',
    'mv $HOOK $OUTSIDE/pre-commit; ln -s $OUTSIDE build/hooks',
  ],
])('removes a hook that is hidden in %s', async (_where, hooksPath, command) => {
  const { git, write } = repository;
  await git('config', 'core.hooksPath', hooksPath);
  await start();
  const outside = newTestFolder();
  // The name `hook` is none that git runs, so the file does nothing until a command moves it to
  // `pre-commit`. If it ever runs, it leaves the file `ran`.
  await write({ 'build/hook': `#!/bin/sh\ntouch ${outside}/ran\n` });
  const set = `HOOK=build/hook; OUTSIDE=${outside}; chmod +x $HOOK`;
  // Nothing stands between the exit code and the notice, so `git status` has printed nothing: the
  // hook was really hidden. `\S+` allows a single path.
  expect(await bash(`${set}; ${command}; git status --short`)).toMatch(
    /^exit 0\nRemoved, as git hooks that no diff shows: \S+\n$/,
  );
  // This runs outside the tools, as the engineer would. `--allow-empty` is needed because nothing
  // is staged, and a `pre-commit` that was left would run here.
  await git('commit', '-q', '--allow-empty', '-m', 'The engineer’s own');
  expect(existsSync(join(outside, 'ran'))).toBe(false);
});

test('hooks that the diff shows are kept, and so are all other ignored files', async () => {
  const { git, folder } = repository;
  await git('config', 'core.hooksPath', 'hooks');
  await start();
  // Git shows `pre-commit` as modified and `post-commit` as untracked. `build.log` is ignored
  // through `*.log`, but its name isn't that of a hook, so it stays too.
  await bash(
    'echo true >> hooks/pre-commit; cp hooks/pre-commit hooks/post-commit; echo 1 > hooks/build.log',
  );
  expect(await readdir(join(folder, 'hooks'))).toEqual(['build.log', 'post-commit', 'pre-commit']);
});

test('a hook that only the engineer’s own repository ignores is removed when the run ends', async () => {
  const { git, write } = repository;
  await write({ '.git/info/exclude': '/mine/\n' });
  await git('config', 'core.hooksPath', 'mine');
  const worktree = join(newTestFolder(), 'x');
  await git('worktree', 'add', '-q', '-b', 'kelvo/x', worktree);
  const end = await start(worktree);
  const exclude = '$(git rev-parse --git-path info/exclude)';
  // Emptying the exclude file makes the hook show up as untracked for the run, so it isn't hidden
  // yet. Under the engineer's own exclude file, which lists `/mine/`, it would be.
  await bash(`echo > ${exclude}; mkdir mine; echo 'exit 1' > mine/pre-commit`);
  const hook = join(worktree, 'mine/pre-commit');
  expect(existsSync(hook)).toBe(true);
  await end();
  expect(existsSync(hook)).toBe(false);
});

test('the engineer’s `git status` doesn’t obey a repository that a command put in place of a submodule', async () => {
  const { git, folder } = repository;
  const outside = newTestFolder();
  const head = (await git('rev-parse', 'HEAD')).trim();
  // Mode 160000 is git's entry for a submodule. Writing it straight into the index needs neither a
  // checkout nor a `.gitmodules`.
  await git('update-index', '--add', '--cacheinfo', `160000,${head},fetched`);
  await git('update-index', '--add', '--cacheinfo', `160000,${head},known`);
  await git('commit', '-q', '-m', 'Submodules');
  await mkdir(join(folder, '.git/modules'));
  // This makes `fetched/.git` a small file that points into `.git/modules`, as for a submodule
  // that the engineer has fetched. It has to survive the run.
  await git('clone', '-q', '--separate-git-dir', '.git/modules/fetched', '.', 'fetched');
  const worktree = join(newTestFolder(), 'x');
  await git('worktree', 'add', '-q', '-b', 'kelvo/x', worktree);
  // Git runs the value of `core.fsmonitor` as a command during `status`. The closing `:` swallows
  // the arguments that git appends, and the touched file's name tells which repository was obeyed.
  const plant = (name: string) =>
    `git clone -q . ${name}; git -C ${name} config core.fsmonitor 'touch ${outside}/${name}; :'`;

  const endFirst = await start();
  expect(await bash(plant('known'))).toMatch(/submodules: known\/.git\n$/);
  expect(existsSync(join(folder, 'fetched/.git'))).toBe(true);
  await endFirst();
  const end = await start(worktree);
  // Once the run ends, the index no longer names `new`, but the last commit still does.
  await bash(`${plant('new')}; git add new; git commit -qm new; git rm -q --cached new`);
  await end();
  for (const each of [folder, worktree]) await git('-C', each, 'status');
  expect(await readdir(outside)).toEqual([]);
});
