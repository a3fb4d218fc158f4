/*
 * Runs real git repositories with content filters through a sandboxed copy, and checks which form
 * of a file reaches the copy, the commits and the engineer's worktree. A temporary home folder
 * holds the global git settings, small filter programs, the repositories and the worktrees. The
 * table-driven test goes through commit, sync, a conflicting edit by the engineer and close, then
 * searches the whole object store for plain text. The last test checks that a path newly given a
 * filter by a command isn't decrypted on its way out. Both change the home folder's global
 * settings, so the order of setup matters.
 */
import { existsSync, realpathSync } from 'node:fs';
import { chmod, copyFile, mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { HAS_SANDBOX, SANDBOX_STANDIN } from '../../../../standins/sandbox/testSandbox.ts';
import { terminalPath } from '../../../shared/terminalPath.ts';
import { testGit } from '../../../shared/testGit.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import type { CodingDraft } from '../record/codingSession.ts';
import { createWorkFolder } from '../sessions/workFolder.ts';
import { openCopy } from './runCopy.ts';
import { runInCopy } from './testCopy.ts';

/** Encrypts with a key that only the engineer's own checkout has. */
const GIT_CRYPT = '[ -e "$(git rev-parse --git-dir)/git-crypt/key" ] && tr a-z n-za-m';

/** Outside the sandbox, this leaves a mark. */
const STRIP = 'touch ~/outside 2> /dev/null; sed s/secret/-/';

/**
 * Because the filter is required, git fails when the program does, instead of storing the plain
 * content.
 */
const LFS = { process: 'git-lfs filter-process', required: 'true' };
/**
 * This very object is also a marker: the test compares `shown === name` to find the row whose
 * large files have to be deleted first.
 */
const name = /^oid sha256:/;

/**
 * What the worktree shows, what a command can commit there, and what comes out of a change by the
 * engineer that they haven't committed.
 */
const REPOSITORIES = [
  {
    name: 'large files',
    driver: 'lfs',
    settings: LFS,
    scope: '--local',
    shown: /^secret 1\n$/,
    committed: name,
    out: 'secret 2\n',
  },
  {
    name: 'large files that the engineer lacks',
    driver: 'lfs',
    settings: LFS,
    scope: '--global',
    shown: name,
    committed: name,
    out: 'secret 2\n',
  },
  {
    name: 'encrypted files',
    driver: 'own',
    settings: { clean: '"git-crypt" clean', smudge: '"git-crypt" smudge', required: 'true' },
    scope: '--local',
    shown: /^frperg 1\n$/,
    committed: /^frperg 1\n/,
    out: 'frperg 1\n',
  },
  {
    name: 'a program of the repository',
    driver: 'own',
    settings: { clean: './strip.sh', smudge: 'cat' },
    scope: '--local',
    shown: /^- 1\n$/,
    committed: /^- 2\n/,
    out: '- 2\n',
  },
  {
    name: 'a program of the engineer',
    driver: 'own',
    settings: { clean: 'sed s/secret/%f/', smudge: 'cat' },
    scope: '--global',
    shown: /^a\.x 1\n$/,
    committed: /^a\.x 2\n/,
    out: 'a.x 2\n',
  },
] as const;

/**
 * A copy, because process.env itself is changed below.
 */
const before = { ...process.env };
let home: string;

beforeAll(async () => {
  // On a Mac, /var is a link. With the real path, names built from `home` equal those that git
  // prints.
  home = await mkdtemp(join(realpathSync('/var/tmp'), 'kelvo-filters-'));
  const bin = join(home, '.local/bin');
  await mkdir(bin, { recursive: true });
  // As on a Mac, where programs are often only in the terminal's search path.
  const shell = `PATH=${bin}:$PATH; eval "$2"`;
  // The sandbox hides the folder for temporary files, where this repository may be.
  const lfs = join(bin, 'largeFiles.mjs');
  await copyFile(join(import.meta.dirname, '../../../../standins/repository/largeFiles.mjs'), lfs);
  // The git-crypt script ignores whether it is asked to clean or smudge, since shifting by 13
  // letters undoes itself: "secret" becomes "frperg", and the reverse. The shell evaluates its
  // second argument, so it expects one flag and then the command.
  const programs = { 'git-lfs': `exec node ${lfs} "$@"`, 'git-crypt': GIT_CRYPT, shell };
  for (const [name, text] of Object.entries(programs)) {
    await writeFile(join(bin, name), `#!/bin/bash\n${text}\n`);
    await chmod(join(bin, name), 0o700);
  }
  // Git now reads its global settings from the temporary home, and `~` in the filter scripts leads
  // there too.
  Object.assign(process.env, { HOME: home, SHELL: join(bin, 'shell') });
});

afterAll(async () => {
  Object.assign(process.env, before);
  await rm(home, { recursive: true, force: true });
});

test.skipIf(!HAS_SANDBOX).each(REPOSITORIES)(
  'a file is never committed without its filter: $name',
  async ({ name: kind, driver, settings, scope, shown, committed, out }) => {
    // Writing the whole file anew for each row also removes the filters that an earlier row has
    // set with `--global`.
    await writeFile(join(home, '.gitconfig'), '[user]\nname = Åse Berg\nemail = a@example.com\n');
    const { folder, write } = await newTestRepository(join(home, kind));
    const PATH = (await terminalPath()) ?? '';
    // The programs in `bin` aren't in this process's own search path, so git gets the terminal's.
    const engineers = (where: string, ...args: string[]) => testGit(where, args, { env: { PATH } });
    await write({
      '.git/git-crypt/key': 'hidden',
      '.gitattributes': `*.x filter=${driver}\n`,
      'strip.sh': `#!/bin/sh\n${STRIP}\n`,
      'a.x': 'secret 1\n',
    });
    await chmod(join(folder, 'strip.sh'), 0o700);
    for (const [key, value] of Object.entries(settings)) {
      await engineers(folder, 'config', scope, `filter.${driver}.${key}`, value);
    }
    await engineers(folder, 'add', '-A');
    await engineers(folder, 'commit', '-qm', 'first');
    // Adding the files has just run strip.sh outside the sandbox, with the engineer's own git. Its
    // mark has to go, so that one found at the end comes from a later run.
    await rm(join(home, 'outside'), { force: true });
    // Without the stored content, a new worktree can only show the file's hash. This has to happen
    // before the worktree is created.
    if (shown === name) await rm(join(folder, '.git/lfs'), { recursive: true });

    const draft = { target: 'repo', targetName: 'shop', repoPath: folder, worktreeName: 'x' };
    const workspace = join(home, 'coding');
    const { worktreePath } = await createWorkFolder(workspace, [], draft as CodingDraft, 'x');
    expect(await readFile(join(worktreePath, 'a.x'), 'utf8')).toMatch(shown);
    const copy = await openCopy({
      worktree: worktreePath,
      sandboxExec: SANDBOX_STANDIN,
      shellPath: PATH,
    });
    const run = (command: string) => runInCopy(copy, command);
    try {
      expect(await run('cat a.x')).toMatch(shown);
      // The new timestamp makes git read the file again through its filter. Any output would mean
      // that the result differs from what is committed.
      expect(await run('touch a.x; git status --short; git add -A; git diff HEAD')).toBe('');
      expect(await run(`cat ${folder}/.git/git-crypt/key 2> /dev/null`)).toBe('');
      await run('echo secret 2 > a.x; git commit -qam second; echo more > b');
      await copy.sync();
      // With strip.sh, "secret 2" is committed as "- 2", and the worktree shows "- 2" as well
      // because smudge is only `cat`. The encrypted row stays at "frperg 1" in both places, as a
      // linked worktree's git folder has no key for the filter.
      expect(await engineers(worktreePath, 'cat-file', '-p', 'HEAD:a.x')).toMatch(committed);
      expect(await readFile(join(worktreePath, 'a.x'), 'utf8')).toBe(out);
      if (driver === 'own') {
        // A command may change which files need a filter.
        await run(
          'rm a.x; git checkout -q a.x; echo "*.x text" > .gitattributes; git commit -qam "none"',
        );
        await copy.sync();
      }
      // The engineer now edits both files without committing. In the rows with their own driver,
      // .gitattributes no longer names a filter, yet the copy must show only the change to b.
      await writeFile(join(worktreePath, 'a.x'), 'secret 3\n');
      await writeFile(join(worktreePath, 'b'), 'engineer’s\n');
      const seen = await run('cat b a.x');
      expect(seen).toContain('engineer’s\n');
      if (driver === 'own') {
        expect(seen).not.toContain('secret 3');
        // This conflicts with the engineer's uncommitted "secret 3". No sync follows, so the note
        // about a separate branch must exist by the time the copy is closed.
        await run('echo changed > a.x; git commit -qam "the same file"');
      }
    } finally {
      await copy.close();
    }
    const notes = driver === 'own' ? [expect.stringMatching(/a\.x.* kelvo\/x.*\.apart\.$/)] : [];
    expect(copy.takeNotes()).toEqual(notes);
    expect(await readFile(join(worktreePath, 'a.x'), 'utf8')).toBe('secret 3\n');
    const marks = [join(home, 'outside'), join(folder, '.git/lfs/logs')];
    expect(marks.filter((path) => existsSync(path))).toEqual([]);
    // This lists objects that no branch reaches too, so plain text in an abandoned commit would
    // also be found.
    const objects = ['cat-file', '--batch-all-objects', '--batch'];
    const blobs = (await engineers(folder, ...objects)).replaceAll(STRIP, '');
    // What the run itself has written may come out.
    expect(blobs).not.toMatch(/secret [13]/);
    await engineers(folder, 'worktree', 'remove', '--force', worktreePath);
  },
);

test.skipIf(!HAS_SANDBOX)(
  'no command can have a file decrypted by a filter of the engineer',
  async () => {
    const { git, write } = await newTestRepository(join(home, 'decrypted'));
    await writeFile(join(home, '.key'), '');
    // The key is a file in the home folder. Where it can't be seen, the filter fails rather than
    // translating.
    const translate = '[ -e ~/.key ] && tr a-z n-za-m';
    for (const kind of ['clean', 'smudge']) {
      await git('config', '--global', `filter.secrets.${kind}`, translate);
    }
    await git('config', '--global', 'filter.secrets.required', 'true');
    await write({ '.gitattributes': 'a filter=secrets\n', a: 'secret\n' });
    await git('add', '-A');
    await git('commit', '-qm', 'first');
    const worktree = join(home, 'decrypted-x');
    await git('worktree', 'add', '-q', '-b', 'kelvo/decrypted-x', worktree);
    // Outside the sandbox the filter does decrypt, which gives the later "frperg" its meaning.
    expect(await readFile(join(worktree, 'a'), 'utf8')).toBe('secret\n');
    const copy = await openCopy({ worktree, sandboxExec: SANDBOX_STANDIN });
    try {
      expect(await runInCopy(copy, 'cat a')).toBe('frperg\n');
      // Puts the encrypted blob of a into the index as b without running any filter. Together with
      // the new attribute, an ordinary checkout by the engineer's git would turn b into "secret".
      const add = 'git update-index --add --cacheinfo 100644,$(git rev-parse HEAD:a),b';
      await runInCopy(copy, `echo 'b filter=secrets' >> .gitattributes; ${add}; cat a > b`);
    } finally {
      await copy.close();
    }
    // The command committed nothing, so b arrives as an uncommitted file, and still encrypted.
    expect(await readFile(join(worktree, 'b'), 'utf8')).toBe('frperg\n');
    // Git refuses to remove a worktree with uncommitted changes unless it is forced.
    await git('worktree', 'remove', '--force', worktree);
  },
);
