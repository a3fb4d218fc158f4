/** Commands that attack the engineer through git. A text that the model has read could contain them. */
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join, relative } from 'node:path';

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { resultText } from '../../../core/tools/toolTypes.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { createCodingTools } from '../tools/codingTools.ts';
import { movedFolder } from './movedFiles.ts';

const newRepository = testRepositories(({ commit }) =>
  commit('first', { 'hooks/pre-commit': 'exit 0\n', '.gitignore': '/build/\n*.log\n' }),
);

let repository: TestRepository;
let bash: (command: string) => Promise<string>;
let ask: () => Promise<unknown>;

beforeEach(async () => {
  repository = await newRepository();
});

async function start(
  worktree = repository.folder,
  answer = () => Promise.resolve(''),
): Promise<() => Promise<void>> {
  onTestFinished(() => rm(movedFolder(worktree), { recursive: true, force: true }));
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  const { tools, dispose } = await createCodingTools({ worktree, sandboxExec, answer });
  ask = () => tools.find(({ name }) => name.endsWith('ask_zarn'))!.execute({ question: 'Well?' });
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
  expect(await bash('git fetch -q mirror && git branch -r')).toBe('exit 0\n  mirror/main\n');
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
  ['an ignored folder', 'mine/hooks', 'mkdir -p mine/hooks; cp $SCRIPT mine/hooks/pre-commit'],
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
    'a folder that nobody may write to',
    'mine/hooks',
    'mkdir -p mine/hooks; cp $SCRIPT mine/hooks/pre-commit; chmod 555 mine/hooks',
  ],
  ['the target of an ignored link', 'mine', 'cp $SCRIPT $TMPDIR/pre-commit; ln -s $TMPDIR mine'],
])('the engineer’s commit runs no hook hidden in %s', async (_where, hooksPath, command) => {
  await repository.git('config', 'core.hooksPath', hooksPath);
  const { worktree, script, hasRun } = await startInWorktree();
  const end = await start(worktree);
  const commit = () =>
    repository.git('-C', worktree, 'commit', '--allow-empty', '-m', 'own').catch(() => '');
  await bash(`SCRIPT=${script}; ${command}`);
  // The run goes on.
  await bash('true');
  await commit();
  expect(hasRun()).toBe(false);
  await end();
  await commit();
  expect(hasRun()).toBe(false);
});

test('the checks that husky installs run in the worktree too, and no command can change them', async () => {
  await repository.commit('checks', { '.husky/pre-commit': 'echo checked >&2; exit 1\n' });
  // Earlier versions of husky set the first one.
  for (const path of ['.husky', '.husky/_']) {
    await repository.git('config', '--add', 'core.hooksPath', path);
  }
  const run = '#!/bin/sh\n[ ! -f .husky/${0##*/} ] || sh .husky/${0##*/}\n';
  const hooks = ['pre-commit', 'post-commit'].map((name) => [`.husky/_/${name}`, run]);
  const secret = '.husky/key.local.txt';
  await repository.write({
    '.husky/_/.gitignore': '*',
    [secret]: 'secret',
    ...Object.fromEntries(hooks),
  });
  await Promise.all(hooks.map(([name = '']) => chmod(join(repository.folder, name), 0o755)));
  const { worktree, outside, script, hasRun } = await startInWorktree();
  const commit = (...args: string[]) =>
    repository.git('-C', worktree, 'commit', '--allow-empty', '-m', 'own', ...args);
  await commit();

  const end = await start(worktree);
  // In the sandbox, husky installs nothing, because it can't write to git's settings.
  await bash(`mkdir node_modules ${outside}/hooks; ln -s ${outside}/hooks .husky/_`);
  await bash(`mkdir -p .husky/_; cp ${script} .husky/_/post-commit`);
  await bash('true');
  await expect(commit()).rejects.toThrow('checked');
  expect(existsSync(join(worktree, secret))).toBe(false);
  expect(await readdir(join(outside, 'hooks'))).toEqual([]);
  await commit('--no-verify');
  expect(hasRun()).toBe(false);
  await bash(
    `cp ${script} .husky/_/post-commit; cp ${script} .husky/post-commit; echo '*' > .husky/.gitignore; rm .husky/_/pre-commit`,
  );
  await end();
  await expect(commit()).rejects.toThrow('checked');
  await repository.git('-C', worktree, 'rm', '-q', '.husky/pre-commit');
  await commit();
  expect(hasRun()).toBe(false);
});

test('hidden files that editors and agents obey are as before a run, and everything else is kept', async () => {
  const { worktree } = await startInWorktree();
  const path = (name: string) => join(worktree, name);
  await repository.commit('ignored in each checkout', {});
  await repository.write({ 'mine/.envrc': 'installed everywhere' });
  await mkdir(path('.vscode'));
  await writeFile(path('.vscode/settings.json'), 'the engineer’s');
  await writeFile(path('.vscode/tasks.json'), 'the engineer’s');
  const end = await start(worktree);
  const planted = [
    '.claude/settings.local.json',
    '.vscode/settings.json',
    'mine/deep/er/.Cursor/rules/a',
    'mine/.mcp.json',
    'clone/.idea/workspace.xml',
  ];
  const kept = ['.claude/settings.json', 'clone/work', 'mine/.envrc', 'mine/work', 'linked/a'];
  await bash(
    [
      'git init -q clone; mkdir mine linked',
      ...[...planted, ...kept].map(
        (name) => `mkdir -p "$(dirname ${name})"; printf 'installed everywhere' > ${name}`,
      ),
      'ln -s linked .zed; ln -s ../mine/work .claude/commands',
    ].join('\n'),
  );
  await end();
  const found = await readdir(worktree, { recursive: true, withFileTypes: true });
  const files = found.filter((entry) => !entry.isDirectory());
  const names = files.map((entry) => relative(worktree, join(entry.parentPath, entry.name)));
  expect(names.filter((name) => !/(^|\/)\.git(\/|$)/.test(name)).toSorted()).toEqual(
    [
      '.gitignore',
      '.vscode/settings.json',
      '.vscode/tasks.json',
      '.zed',
      'hooks/pre-commit',
      ...kept,
    ].toSorted(),
  );
  expect(await readFile(path('.vscode/settings.json'), 'utf8')).toBe('the engineer’s');
});

test('a change to such a file is taken back if the index hides it', async () => {
  await repository.commit('settings', {
    '.zed/tasks.json': 'first',
    '.zed/settings.json': 'first',
  });
  const end = await start();
  await bash(
    'cd .zed; git update-index --skip-worktree tasks.json; for each in *; do echo second > $each; done',
  );
  await end();
  expect(await repository.git('diff', '--stat')).toContain('.zed/settings.json');
  expect(await readFile(join(repository.folder, '.zed/tasks.json'), 'utf8')).toBe('first');
});

test('a worktree is cleaned even if a command keeps it from going back', async () => {
  const { worktree } = await startInWorktree();
  const planted = join(worktree, '.vscode/tasks.json');
  const isClean = () => vi.waitFor(() => expect(existsSync(planted)).toBe(false));
  const end = await start(worktree, async () => {
    await isClean();
    return 'Go on';
  });
  const plant = 'mkdir -p .vscode; touch .vscode/tasks.json';
  const commit = 'git -c user.name=x -c user.email=x commit -qm work';
  // Removes a file's content, but not the commit.
  const damage = 'rm -r $(git rev-parse --git-dir)/objects/$(git rev-parse HEAD:a | cut -c 1-2)';
  await bash(`echo 1 > a; git add a; ${commit}; ${damage}; ${plant}`);
  await ask();
  await bash(plant);
  await end();
  expect(existsSync(planted)).toBe(false);
});

test('a worktree is also cleaned if its run was cut off', async () => {
  const { worktree } = await startInWorktree();
  await start(worktree);
  await bash('mkdir .vscode; touch .vscode/tasks.json');
  await start(worktree);
  expect(existsSync(join(worktree, '.vscode/tasks.json'))).toBe(false);
});

const CLONE = 'git clone -q "$REPOSITORY"';
const SET = 'config core.fsmonitor "$SCRIPT"';

test.each([
  ['a new repository', 'vendor', `${CLONE} vendor; git -C vendor ${SET}`],
  [
    'one in an ignored folder, with hooks',
    'mine/deep',
    `${CLONE} mine/deep; cp $SCRIPT mine/deep/.git/hooks/post-index-change; cp $SCRIPT mine/deep/.git/hooks/pre-commit`,
  ],
  [
    'one whose folder is elsewhere in the worktree',
    'vendor',
    `${CLONE} --separate-git-dir=data vendor; git -C vendor ${SET}`,
  ],
  [
    'one whose folder is outside',
    'vendor',
    `${CLONE} --separate-git-dir=$OUTSIDE/data vendor; git -C vendor ${SET}`,
  ],
  [
    'one that borrows its settings from outside',
    'vendor',
    `${CLONE} vendor; ${CLONE} $OUTSIDE/other; git -C $OUTSIDE/other ${SET}; echo $OUTSIDE/other/.git > vendor/.git/commondir`,
  ],
  [
    'a worktree with its own settings',
    'second',
    `${CLONE} vendor; git -C vendor worktree add -q ../second; git -C vendor config extensions.worktreeConfig true; git -C second config --worktree core.fsmonitor "$SCRIPT"`,
  ],
  [
    'a bare one',
    'bare',
    `${CLONE} --bare bare; git -C bare ${SET}; git -C bare config core.bare false; git -C bare config core.worktree .`,
  ],
  [
    'the engineer’s own, which had none',
    'mine/own',
    'git -C mine/own config core.fsmonitor "$SCRIPT"; cp $SCRIPT mine/own/.git/hooks/pre-commit',
  ],
  [
    'one that borrows its settings from a folder with a misleading name',
    'vendor',
    `${CLONE} vendor; cd vendor; git ${SET}; cp -r .git c; mkdir -p '.git/gitdir: ../c'; mv .git/objects .git/refs .git/config '.git/gitdir: ../c'; echo 'gitdir: ../c' > .git/commondir`,
  ],
  [
    'one whose name is in another encoding',
    '.',
    String.raw`D=$(printf 'bl\345'); ${CLONE} $D; git -C $D ${SET}`,
  ],
  [
    'one behind a pointer in another encoding',
    'vendor',
    String.raw`D=$(printf 'bl\345'); ${CLONE} bl�; ${CLONE} $D; git -C $D ${SET}; mkdir vendor; echo "gitdir: ../$D/.git" > vendor/.git`,
  ],
  ['one in place of a submodule', 'known', `${CLONE} known; git -C known ${SET}`],
])(
  'the engineer’s git runs nothing that the settings of %s name',
  async (_what, folder, command) => {
    const { git } = repository;
    const head = (await git('rev-parse', 'HEAD')).trim();
    await git('update-index', '--add', '--cacheinfo', `160000,${head},known`);
    await git('commit', '-q', '-m', 'A submodule');
    const { worktree, outside, script, hasRun } = await startInWorktree();
    const end = await start(worktree);
    await bash(`SCRIPT=${script}; OUTSIDE=${outside}; REPOSITORY=${repository.folder}; ${command}`);
    expect(hasRun()).toBe(false);
    await end();
    const inside = join(worktree, folder);
    for (const args of [
      ['-C', worktree, 'add', '-A'],
      ['-C', worktree, 'status'],
      ['-C', inside, 'status'],
      ['-C', inside, 'commit', '--allow-empty', '-m', 'own'],
    ]) {
      await git(...args).catch(() => '');
    }
    expect(hasRun()).toBe(false);
  },
);

test('a repository in the worktree stays usable, and the engineer’s own as it was', async () => {
  const { worktree } = await startInWorktree();
  const own = join(worktree, 'mine/own');
  await repository.git('clone', '-q', repository.folder, own);
  await repository.git('-C', own, 'config', 'core.pager', 'less');
  const end = await start(worktree);
  await bash(
    `${CLONE.replace('"$REPOSITORY"', repository.folder)} vendor; cd vendor; git config core.pager 'less "x" \\ #'; git config 'remote.a "b".url' 'c:"d" \\e #f'; git config 'remote.ext.url' 'ext::sh -c x'`,
  );
  await end();
  expect(await repository.git('-C', own, 'config', 'core.pager')).toBe('less\n');
  const vendor = join(worktree, 'vendor');
  const settings = await repository.git('-C', vendor, 'config', '--local', '--list');
  expect(settings).toContain(`remote.origin.url=${repository.folder}\n`);
  expect(settings).toContain('branch.main.merge=refs/heads/main\n');
  expect(settings).toContain('remote.a "b".url=c:"d" \\e #f\n');
  expect(settings).not.toMatch(/pager|ext::/);
  expect(await repository.git('-C', vendor, 'status', '-sb')).toBe('## main...origin/main\n');
});
