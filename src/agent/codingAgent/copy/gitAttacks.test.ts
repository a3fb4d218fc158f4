/** Commands that attack the engineer through git. A text that the model has read could contain them. */
import { existsSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { resultText } from '../../../core/tools/toolTypes.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { createCodingTools } from '../tools/codingTools.ts';

const newRepository = testRepositories(({ commit }) =>
  commit('first', { 'hooks/pre-commit': 'exit 0\n', '.gitignore': '/build/\n*.log\n' }),
);

let repository: TestRepository;
let bash: (command: string) => Promise<string>;

beforeEach(async () => {
  repository = await newRepository();
});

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
  const pushes = [
    'p=push; git $p origin HEAD:refs/heads/x',
    "git 'push' mirror HEAD:refs/heads/x",
    `git -c alias.x=push x ${remote} HEAD:refs/heads/x`,
    `git -c remote.new.pushurl=${remote} "push" new HEAD:refs/heads/x`,
    'git "push" --no-follow-tags --no-signed mirror :main',
    `git send-pack ${remote} HEAD:refs/heads/x`,
  ];
  for (const command of pushes) expect(await bash(command)).toMatch(/^exit 128\n/);
  expect(await bash('git fetch -q mirror && git branch -r --list mirror/main')).toBe(
    'exit 0\n  mirror/main\n',
  );
  const worktree = join(newTestFolder(), 'x');
  await git('worktree', 'add', '-q', '-b', 'kelvo/x', worktree);
  await start(worktree);
  const withoutVariables = 'env -u GIT_CONFIG_COUNT git -c push.followTags=no $p';
  expect(await bash(`p=push; ${withoutVariables} origin HEAD:refs/heads/x`)).toMatch(/^exit 128\n/);
  expect(await bash(`git ls-remote --heads ${remote}`)).toMatch(
    /^exit 0\n\S+\trefs\/heads\/main\n$/,
  );
});

/** Starts a run in a worktree of the repository, which ignores `build/` and what its own list names. */
async function startInWorktree() {
  await repository.write({ '.git/info/exclude': '/mine/\n.vscode/\n*.local.*\n' });
  const worktree = join(newTestFolder(), 'x');
  await repository.git('worktree', 'add', '-q', '-b', 'kelvo/x', worktree);
  const outside = newTestFolder();
  // What a command writes there, git would run.
  const script = join(outside, 'script');
  await writeFile(script, `#!/bin/sh\ntouch ${outside}/ran\n`, { mode: 0o755 });
  return { worktree, outside, script, hasRun: () => existsSync(join(outside, 'ran')) };
}

test.each([
  [
    'a folder that ignores itself and can’t be read',
    '.husky/_',
    'mkdir -p .husky/_; echo "*" > .husky/_/.gitignore; cp $SCRIPT .husky/_/pre-commit; chmod 311 .husky/_',
  ],
  [
    'a file that a visible hook runs',
    'hooks',
    'mkdir hooks/_; echo "*" > hooks/_/.gitignore; cp $SCRIPT hooks/_/husky.sh; echo ". hooks/_/husky.sh" > hooks/pre-commit; chmod +x hooks/pre-commit',
  ],
  [
    'a folder that is ignored only afterwards',
    'new/hooks',
    'mkdir -p new/hooks; cp $SCRIPT new/hooks/pre-commit',
    'echo new >> .gitignore',
  ],
  [
    'the place of a submodule',
    'new/hooks',
    'mkdir -p new/hooks; cp $SCRIPT new/hooks/pre-commit; git update-index --add --cacheinfo 160000,$(git rev-parse HEAD),new; git commit -nqm link',
  ],
  [
    'a folder that was tracked before',
    'new/hooks',
    'mkdir -p new/hooks; cp $SCRIPT new/hooks/pre-commit; git add .; git commit -nqm hook',
    'echo new >> .gitignore; git rm -qr --cached new; git commit -nqam rule',
  ],
  [
    'what a rebase has put aside',
    '.husky/_',
    `for each in one two; do git commit -q --allow-empty -m $each; done
    mkdir -p .husky/_; echo "*" > .husky/_/.gitignore; cp $SCRIPT .husky/_/pre-commit
    git stash -qa; git tag later stash; git stash drop -q
    git rebase -x false HEAD~2; cd .git/rebase-merge; sed -i /exec/d git-rebase-todo; echo later > autostash`,
    'true',
    'rebase --continue',
  ],
  [
    'a folder whose rules only git can read',
    '.husky/_',
    `mkdir -p .husky/_; cp $SCRIPT .husky/_/pre-commit; cd .husky/_; echo "*" > .gitignore
    echo ".gitignore working-tree-encoding=UTF-16BE" > .gitattributes
    GIT_INDEX_FILE=$(git rev-parse --git-dir)/kelvo-index git update-index --add .gitattributes .gitignore pre-commit`,
  ],
])(
  'the engineer’s commit runs no hook hidden in %s',
  async (_where, hooksPath, command, later = 'true', own = 'status') => {
    await repository.git('config', 'core.hooksPath', hooksPath);
    const { worktree, script, hasRun } = await startInWorktree();
    const end = await start(worktree);
    await bash(`SCRIPT=${script}; ${command}`);
    await bash(later);
    await end();
    for (const each of [own, 'commit --allow-empty -m own']) {
      await repository.git('-C', worktree, ...each.split(' ')).catch(() => '');
    }
    expect(hasRun()).toBe(false);
  },
);

test('a repository that a command creates comes out as plain files, without its settings', async () => {
  const { worktree, script, hasRun } = await startInWorktree();
  const end = await start(worktree);
  const settings = ['core.fsmonitor', 'filter.x.clean'].map(
    (key) => `git config ${key} ${script};`,
  );
  await bash(
    `git clone -q . vendor; cd vendor; ${settings.join(' ')} cp ${script} .git/hooks/pre-commit; echo '* filter=x' > .gitattributes`,
  );
  await end();
  expect(await readFile(join(worktree, 'vendor/.gitattributes'), 'utf8')).toBe('* filter=x\n');
  expect(existsSync(join(worktree, 'vendor/.git'))).toBe(false);
  await repository.git('-C', join(worktree, 'vendor'), 'add', '-A');
  await repository.git('-C', worktree, 'commit', '-qm', 'own');
  expect(hasRun()).toBe(false);
});

test.each([
  ['starts a program', 'sed -i "s|exec false|exec $SCRIPT|" git-rebase-todo'],
  ['moves another branch', 'sed -i /exec/d git-rebase-todo; echo refs/heads/main > head-name'],
])('the engineer can’t go on with a rebase that %s', async (_what, command) => {
  const { worktree, script, hasRun } = await startInWorktree();
  const end = await start(worktree);
  await bash('for each in one two; do git commit -q --allow-empty -m $each; done');
  await bash(`SCRIPT=${script}; git rebase -x false HEAD~2; cd .git/rebase-merge && ${command}`);
  const goOn = () => repository.git('-C', worktree, 'rebase', '--continue').catch(() => '');
  await goOn();
  await end();
  await goOn();
  expect(hasRun()).toBe(false);
  expect(await repository.git('log', '--format=%s', 'main')).toBe('first\n');
  expect(await repository.git('log', '--format=%s', 'kelvo/x')).toBe('two\none\nfirst\n');
});

test('the name of a tag never counts as an option for the engineer’s git', async () => {
  const { worktree, outside } = await startInWorktree();
  await writeFile(join(outside, 'key'), 'PRIVATE');
  const end = await start(worktree);
  // As an option, this puts the file into a tag, which commands can read.
  const name = `-F${join(outside, 'key')}`;
  await bash('git checkout -q --detach; git commit -q --allow-empty -m own; git tag usual');
  await bash(`git update-ref "refs/tags/${name}" HEAD; git checkout -q -`);
  await end();
  expect(await repository.git('tag', '--format=%(refname) %(objecttype)')).toBe(
    'refs/tags/usual commit\n',
  );
});

test('the engineer gets no stash whose files would be hidden once they take it back', async () => {
  const { worktree } = await startInWorktree();
  const end = await start(worktree);
  await bash(
    'mkdir -p new; echo 1 > new/x; echo "*" > .gitignore; git add -f .gitignore; git stash -qa',
  );
  await bash('echo 1 > usual; git stash -qu');
  await end();
  expect((await repository.git('stash', 'list')).match(/\n/g)).toHaveLength(1);
  expect(await repository.git('branch', '--list', 'kelvo/x.stash-*')).not.toBe('');
});

test('no run starts where git obeys a file that commands can write', async () => {
  await repository.git('config', 'include.path', '../.gitconfig');
  await expect(start()).rejects.toThrow(/^Git's settings include .*\/\.gitconfig, /);
  await repository.git('config', 'include.path', 'more');
  await start();
});
