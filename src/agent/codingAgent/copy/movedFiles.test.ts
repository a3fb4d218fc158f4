/** What the engineer or the agent still wants isn't lost when hidden settings leave a worktree. */
import { existsSync } from 'node:fs';
import { mkdir, readdir, readFile, readlink, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { resultText } from '../../../core/tools/toolTypes.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import {
  newTestRepository,
  testRepositories,
  type TestRepository,
} from '../../../shared/testRepository.ts';
import { createCodingTools } from '../tools/codingTools.ts';
import { movedFolder } from './movedFiles.ts';

/**
 * The patterns differ on purpose: `.vscode/` matches only folders, `.zed` also matches a link, and
 * `/clones/` matches only at the top.
 */
const newRepository = testRepositories(({ commit }) =>
  commit('first', { '.gitignore': '.vscode/\n.zed\n/clones/\n' }),
);

let repository: TestRepository;
let worktree: string;
// The worktree is one level inside its test folder, so that the folder for moved files, which is
// next to it, is also inside and starts out missing.
beforeEach(async () => {
  repository = await newRepository();
  worktree = join(newTestFolder(), 'fix');
  await repository.git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
});

const inWorktree = (path: string) => join(worktree, path);
const inMoved = (path: string) => join(movedFolder(worktree), path);

/**
 * Starts one run in the worktree. A test that calls `dispose` itself has it called again when it
 * finishes, so a second call must do no harm. Without the first call, the run counts as cut off
 * until then.
 */
async function start() {
  const sandboxExec = await makeUnguardedSandbox(newTestFolder());
  const { tools, events, dispose } = await createCodingTools({
    worktree,
    sandboxExec,
    answer: () => Promise.resolve('Go on'),
  });
  onTestFinished(dispose);
  return {
    dispose,
    // Finds a tool by the end of its name, whereas `bash` relies on its tool being the first in
    // the list.
    async call(name: string, args: Record<string, string>) {
      return resultText(await tools.find((tool) => tool.name.endsWith(name))!.execute(args));
    },
    bash: async (command: string) => resultText(await tools[0]!.execute({ command })),
    messages: () => events.flatMap((event) => (event.type === 'message' ? [event.text] : [])),
  };
}

test('settings that the engineer asked for are kept, and both they and the agent learn where', async () => {
  await mkdir(inWorktree('.vscode'));
  await writeFile(inWorktree('.vscode/settings.json'), 'the engineer’s');
  const { call, bash, dispose, messages } = await start();
  const file = { path: '.vscode/launch.json', content: 'first' };
  expect(await call('write_file', file)).toContain(movedFolder(worktree));
  expect(await bash('cat .vscode/settings.json')).toBe('exit 0\nthe engineer’s');
  expect(await bash('echo new > .vscode/settings.json')).toContain(movedFolder(worktree));
  await dispose();
  expect(messages()).toEqual([expect.stringContaining(inMoved('1'))]);
  // Both paths are equally deep, so the note lists them by text, with `launch.json` before
  // `settings.json`.
  expect(messages()[0]).toContain('_.vscode/launch.json, _.vscode/settings.json.');
  expect(await readFile(inMoved('1/_.vscode/launch.json'), 'utf8')).toBe('first');
  expect(await readFile(inMoved('1/_.vscode/settings.json'), 'utf8')).toBe('new\n');
  // The changed version went to the moved folder, and the worktree has the text from before the
  // run again.
  expect(await readFile(inWorktree('.vscode/settings.json'), 'utf8')).toBe('the engineer’s');
  expect((await stat(movedFolder(worktree))).mode & 0o777).toBe(0o700);

  // A later run is cut off, and the engineer goes on without it.
  await (await start()).call('write_file', { ...file, content: 'second' });
  await writeFile(inWorktree('.vscode/settings.json'), 'the engineer’s, later');
  // Nothing was disposed of in between, so this run has to deal with what the previous one left,
  // even though its own command changes nothing.
  const next = await start();
  await next.bash('true');
  await next.dispose();
  // Folder 1 exists already, so the new one gets the highest number plus one, and the files of the
  // first run aren't overwritten.
  expect(next.messages()).toEqual([expect.stringContaining(inMoved('2'))]);
  expect(await readFile(inMoved('1/_.vscode/launch.json'), 'utf8')).toBe('first');
  expect(await readFile(inMoved('2/_.vscode/launch.json'), 'utf8')).toBe('second');
  expect(await readFile(inMoved('2/_.vscode/settings.json'), 'utf8')).toBe('the engineer’s, later');
});

test('nothing is lost, whatever a command does to the files', async () => {
  await mkdir(inWorktree('.vscode'));
  await writeFile(inWorktree('.vscode/settings.json'), 'the engineer’s');
  const { bash, dispose } = await start();
  // The raw string leaves `\n` and `\345` for the shell's `printf`, which makes a file name with a
  // line break and a byte that isn't valid UTF-8. The command also puts a link in place of
  // `.vscode`, makes `x` unreadable in a folder that can't be written to, and gives `y` a second
  // name, `clones/second`.
  await bash(
    String.raw`mkdir clones; mv .vscode clones/old; ln -s clones/old .vscode; ln -s /nowhere .zed
    mkdir -p clones/a/.vscode clones/_.vscode/.vscode; cd clones/a/.vscode
    echo unreadable > x; chmod 0 x; chmod 555 .
    cd ../../_.vscode/.vscode; echo shared > y; ln y ../../second; printf odd > "$(printf 'a\nb\345')"`,
  );
  await dispose();
  expect(await readFile(inWorktree('.vscode/settings.json'), 'utf8')).toBe('the engineer’s');
  // A link is moved as a link, with its target unchanged, even if that leads nowhere.
  expect(await readlink(inMoved('1/_.vscode'))).toBe('clones/old');
  expect(await readlink(inMoved('1/_.zed'))).toBe('/nowhere');
  expect(await readFile(inMoved('1/clones/a/_.vscode/x'), 'utf8')).toBe('unreadable\n');
  // A name that already starts with an underscore gets another one, so `_.vscode` becomes
  // `__.vscode` and can't collide with a moved `.vscode`.
  const folder = inMoved('1/clones/__.vscode/_.vscode');
  expect((await readdir(folder)).toSorted()).toEqual([expect.stringMatching(/^a\nb/), 'y']);
  // A file with two names is copied rather than renamed. After a rename, this write would also
  // change the moved `y`.
  await writeFile(inWorktree('clones/second'), 'changed later');
  expect(await readFile(join(folder, 'y'), 'utf8')).toBe('shared\n');
});

test('a file that can’t be moved can’t be read either, and is moved as soon as that is possible', async () => {
  const error = vi.spyOn(console, 'error').mockReturnValue();
  onTestFinished(() => error.mockRestore());
  const { bash, dispose } = await start();
  // A file where the folder belongs makes `mkdir` fail, so nothing can be moved.
  await writeFile(movedFolder(worktree), 'in the way');
  await bash('mkdir .vscode; echo planted > .vscode/tasks.json');
  await dispose();
  // Taking away all permissions needs no disk space, and the content is kept for a later attempt.
  expect((await stat(inWorktree('.vscode/tasks.json'))).mode & 0o777).toBe(0);
  await rm(movedFolder(worktree));
  const next = await start();
  // No command runs here: starting and ending a run is enough to move what was left behind.
  await next.dispose();
  expect(next.messages()).toEqual([expect.stringContaining('_.vscode/tasks.json')]);
  expect(await readFile(inMoved('1/_.vscode/tasks.json'), 'utf8')).toBe('planted\n');
});

/**
 * The `-f` also adds ignored files, and the name and email are given inline so that the commit
 * doesn't depend on any git settings.
 */
const COMMIT = 'git add -Af; git -c user.name=x -c user.email=x commit -qm own';

// The last item of each row lists what must be in folder 1, sorted and relative to it. An empty
// list means that nothing may be moved.
test.each([
  ['a clone keeps what its commit contains', `git clone -q "$LIBRARY" clones/library`, []],
  [
    'a change that isn’t committed',
    `git clone -q "$LIBRARY" library; cd library; echo more >> CLAUDE.md; git update-index --assume-unchanged CLAUDE.md`,
    ['library/_AGENTS.md', 'library/_CLAUDE.md'],
  ],
  [
    'a clone in which editors look for the worktree’s settings',
    `git init -q .vscode; cd .vscode; echo > tasks.json; ${COMMIT}`,
    ['_.vscode/tasks.json'],
  ],
  [
    'a link from the worktree into a clone',
    `git clone -q "$LIBRARY" library; ln -s library/.cursor .cursor`,
    ['_.cursor'],
  ],
  [
    'a clone made of the engineer’s own folder',
    `git init -q own; cd own; mkdir .vscode; echo > .vscode/tasks.json; ${COMMIT}`,
    ['own/_.vscode/tasks.json'],
  ],
  [
    'a link out of a clone',
    `git init -q library; cd library; echo > ../clones-a; ln -s ../clones-a .envrc; ${COMMIT}`,
    ['library/_.envrc'],
  ],
])('hidden files are moved only if no history shows them: %s', async (_what, command, moved) => {
  // Makes `own` a folder of the engineer's own history. The worktree's branch began before this
  // commit, so it has to merge `main` to get it.
  await repository.commit('own', { 'own/code': '' });
  await repository.git('-C', worktree, 'merge', '-q', 'main');
  const library = await newTestRepository();
  await library.commit('first', {
    'AGENTS.md': 'rules',
    '.envrc': 'export A=1',
    '.cursor/rules/a': 'rules',
  });
  // Because this is a link, the row that appends to `CLAUDE.md` really changes `AGENTS.md`, and
  // expects both to be moved.
  await symlink('AGENTS.md', join(library.folder, 'CLAUDE.md'));
  await library.commit('second');
  const { bash, dispose } = await start();
  await bash(`LIBRARY=${library.folder}; ${command}`);
  await dispose();
  // Folder 1 is missing if nothing was moved, which has to count as an empty list.
  const files = existsSync(inMoved('1'))
    ? await readdir(inMoved('1'), { recursive: true, withFileTypes: true })
    : [];
  // Keeps files and links, as paths below folder 1, such as `library/_.envrc`. The contents of a
  // moved `.git` folder are left out, since the rows don't list them.
  const names = files
    .filter((entry) => !entry.isDirectory())
    .map((entry) => join(entry.parentPath, entry.name).slice(inMoved('1/').length))
    .filter((name) => !name.includes('_.git/'));
  expect(names.toSorted()).toEqual(moved);
});
