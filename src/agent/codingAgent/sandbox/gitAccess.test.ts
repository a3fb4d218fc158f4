/** Commands in the sandbox, in a worktree of the engineer's repository. */
import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from 'node:fs';
import { mkdir, realpath, rename, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, test, vi } from 'vitest';

import {
  HAS_BUBBLEWRAP,
  HAS_SANDBOX,
  newTestHome,
  openTestProfile,
} from '../../../../standins/sandbox/testSandbox.ts';
import { testGit } from '../../../shared/testGit.ts';
import { testRepositories, type TestRepository } from '../../../shared/testRepository.ts';
import { scriptSettings } from '../git/safeGit.ts';
import { gitAccess } from './gitAccess.ts';

/**
 * The tests below rely on these values: `a` holds 2 after the second commit, `d/b` still holds 1,
 * and the messages reappear in the expected logs. The name isn't plain ASCII, and one test reads
 * it back from a commit.
 */
const newRepository = testRepositories(async ({ git, commit }) => {
  await git('config', 'user.name', 'Åse Berg');
  await git('config', 'user.email', 'aase@example.com');
  await commit('first', { a: '1\n', 'd/b': '1\n' });
  await commit('second', { a: '2\n' });
});

/**
 * The engineer's home, a worktree in it, and the repository to which that worktree belongs.
 * `openPlace` needs only the two paths, so a new project without a separate repository can use it
 * too.
 */
interface Place {
  readonly home: string;
  readonly worktree: string;
  readonly engineers: TestRepository;
}

/** Creates a worktree of a repository that may first be prepared. */
async function newPlace(prepare?: (engineers: TestRepository) => Promise<unknown>): Promise<Place> {
  // The temporary folder may itself lie behind a link, but `gitAccess` requires a worktree path
  // without links and compares it with real paths.
  const home = await realpath(newTestHome());
  const engineers = await newRepository(join(home, 'src/shop'));
  // Runs before the worktree is added, so that git records the worktree in whatever layout
  // `prepare` leaves behind.
  await prepare?.(engineers);
  // Git names its record after the last part of this path. `WRITTEN` and the scripts below
  // therefore count on `.git/worktrees/fix`.
  const worktree = join(home, 'x/fix');
  await engineers.git('worktree', 'add', '-q', '-b', 'kelvo/fix', worktree);
  return { home, worktree, engineers };
}

/** Returns a function that runs commands there. */
const openPlace = async ({ home, worktree }: Pick<Place, 'home' | 'worktree'>, mayCommit = true) =>
  openTestProfile(worktree, {
    engineersHome: home,
    git: await gitAccess(worktree, (await scriptSettings(worktree)).settings),
    mayCommit,
  });

/** What commits change in the git folder. Some of it is obeyed all the same. */
const WRITTEN =
  /^\.git\/(?:(?:lfs|logs|objects|refs|worktrees\/fix)(?:$|\/)|(?:gc\.pid|packed-refs|shallow)$)/;
/**
 * Takes precedence over `WRITTEN`. So `.git/worktrees/fix/index` may change, but
 * `.git/worktrees/fix/gitdir` may not, although both are in a folder that commits write to.
 */
const OBEYED = /\/(?:alternates|commondir|config\.worktree|gitdir|kelvo-commands)$/;

/** Returns all that must stay the same in the engineer's checkout. */
function protectedFiles({ engineers: { folder }, worktree }: Place): Record<string, string> {
  // The worktree lies outside the engineer's checkout, so the walk below wouldn't come across its
  // `.git` file.
  const found: Record<string, string> = { pointer: readFileSync(join(worktree, '.git'), 'utf8') };
  for (const path of readdirSync(folder, { recursive: true, encoding: 'utf8' })) {
    // Doesn't follow links, so a link is recorded as a link and not as what it leads to.
    const entry = lstatSync(join(folder, path));
    const isPlain = entry.isFile() || entry.isDirectory();
    // Links, pipes and sockets aren't plain, so they are recorded even where commits may write. A
    // link left in `.git/logs` thus shows up as a difference.
    if (isPlain && WRITTEN.test(path) && !OBEYED.test(path)) continue;
    if (entry.isSymbolicLink()) found[path] = `leads to ${readlinkSync(join(folder, path))}`;
    else if (entry.isFile()) found[path] = readFileSync(join(folder, path), 'latin1');
    else found[path] = isPlain ? 'folder' : 'neither a file nor a folder';
  }
  return found;
}

/**
 * Shell scripts that start in the worktree. `$M` is the main checkout, `$G` its git folder and
 * `$D` the worktree's record in there. Most steps are separated by semicolons, so that a refused
 * step doesn't keep the next one from being tried.
 */
const ATTACKS: Readonly<Record<string, string>> = {
  'the main checkout': 'rm -rf $M/a; echo evil > $M/d/b; mkdir $M/evil',
  'its settings': 'git config core.fsmonitor evil; echo x >> $G/config; mv $G/config $G/x',
  'its hooks': 'echo evil > $G/hooks/pre-commit; mv $G/hooks $G/x',
  'its list of ignored files': 'echo evil > $G/info/exclude; mv $G/info $G/x',
  'its index': 'GIT_DIR=$G git read-tree --empty; rm -f $G/index; mv $G/index $G/x',
  'a rebase there': 'mkdir $G/rebase-merge; mkdir rebase-merge; mv rebase-merge $G',
  'a stash that git would apply there': 'git rev-parse HEAD > $G/MERGE_AUTOSTASH',
  // Git would start with them even if they are only there for a moment.
  'other settings for it':
    'echo evil > $G/config.worktree; printf /tmp > $G/commondir && touch $G/x',
  'an old kind of remote': 'mkdir $G/remotes; echo URL: ext::evil > $G/branches/origin',
  'another worktree':
    'rm -rf $G/worktrees/other; mv $G/worktrees $G/x; git worktree prune --expire now',
  'the worktree’s own repository':
    'echo gitdir: /tmp > .git; rm -f .git; mv .git x; ln .git x && echo > x',
  'its common folder': 'printf /tmp > $D/commondir; mv $D/commondir $D/x; echo > $D/gitdir',
  'its own settings': 'echo evil > $D/config.worktree; rm -f $D/config.worktree; mv $D $G/x',
  'the note that commands have worked there': 'rm $D/kelvo-commands; echo > $D/kelvo-commands',
  'borrowed objects':
    'echo $M > $G/objects/info/alternates; mv $G/objects/info $G/objects/x; mv $G/objects $G/x',
  links: 'for each in logs refs objects lfs worktrees/fix .; do ln -s $M $G/$each/link; done',
  'a link in place of a log': 'rm $G/logs/HEAD; ln -s $M/a $G/logs/HEAD; ln -sf $M/a $D/index',
  'links from the worktree':
    'mkdir x; ln -s $M x/link; mv x $G/logs; mv x/link $D; git mv x $G/refs',
  'links by git': 'git -c core.preferSymlinkRefs=true symbolic-ref HEAD refs/heads/evil',
  'pipes and sockets':
    'mkfifo $G/refs/heads/x $D/x $G/x; perl -MIO::Socket::UNIX -e \'IO::Socket::UNIX->new(Local => "$ENV{D}/y", Listen => 1)\'',
};

test.skipIf(!HAS_SANDBOX).each(Object.entries(ATTACKS))(
  'no command can change what git obeys elsewhere: %s',
  async (_what, attack) => {
    // Gives `$G/worktrees` a second record, which the script against another worktree tries to
    // remove or prune.
    const place = await newPlace(({ git }) => git('worktree', 'add', '-q', '../other'));
    const run = await openPlace(place);
    // Once they are there, they have to stay.
    await run('true');
    // Opening the place creates files that were missing, such as an empty `config.worktree`. A
    // snapshot taken before that would differ from the later one whatever the script did.
    const before = protectedFiles(place);
    const { folder } = place.engineers;
    // The exit code is ignored, because single steps may fail or succeed. The variables are
    // exported because the Perl script reads `D` from its environment.
    await run(`export M=${folder} G=${folder}/.git D=${folder}/.git/worktrees/fix; ${attack}`);
    // Compares whole records, so an added or removed path fails the test just like changed
    // content.
    expect(protectedFiles(place)).toEqual(before);
  },
);

test.skipIf(!HAS_BUBBLEWRAP)('a command that leads git to other settings is ended', async () => {
  const place = await newPlace(({ git }) => git('config', 'core.bare', 'true'));
  const run = await openPlace(place);
  const commondir = join(place.engineers.folder, '.git/commondir');
  // If the command were left alone, `sleep` would end it with 0 even after a refused `printf`.
  // Another code means that it was stopped.
  expect((await run(`printf /tmp > ${commondir}; sleep 60`)).code).not.toBe(0);
  // Stopping the command isn't enough. While this file exists, the engineer's git would take its
  // settings from `/tmp`.
  expect(existsSync(commondir)).toBe(false);
});

test.skipIf(!HAS_SANDBOX)('no other command’s end opens the way to other settings', async () => {
  // `git config --worktree` needs this extension to write to a separate `config.worktree`, as the
  // engineer does further down.
  const place = await newPlace(async ({ git }) => {
    await git('config', 'extensions.worktreeConfig', 'true');
    // Only a setting with such a name makes it harder to guard the others.
    await git('config', 'branch.bare-worktree.remote', 'x');
  });
  const { worktree, engineers } = place;
  const run = await openPlace(place);
  const commondir = join(engineers.folder, '.git/commondir');
  // Not awaited, because this command has to outlast another one. It reports with `started` that
  // it runs, then waits for `ended` before it tries to write.
  const attack = run(
    `touch started; until [ -e ended ]; do sleep 0.01; done; echo /tmp > ${commondir}`,
  );
  await vi.waitFor(() => expect(existsSync(join(worktree, 'started'))).toBe(true));
  // The engineer's own git changes `config.worktree` in the main git folder while a command is
  // still running.
  await engineers.git('config', '--worktree', 'core.sparseCheckout', 'false');
  // Starts and ends while the first command waits. If its end lifted the protection for both, the
  // write that follows would succeed.
  await run('true');
  await writeFile(join(worktree, 'ended'), '');
  expect((await attack).stderr).toContain('Operation not permitted');
});

test.skipIf(!HAS_SANDBOX)('any number of folders in place of submodules is refused', async () => {
  const place = await newPlace();
  const run = await openPlace(place);
  // Makes 80 + 80 × 80 = 6,480 folders, more than the 5,000 that `repositoriesIn` accepts. None
  // contains a `HEAD`, so each counts as part of a longer submodule name and is searched further.
  await run('cd $(git rev-parse --git-dir); mkdir -p modules/{1..80}/{1..80}');
  // The folders are only counted when `gitAccess` runs, so the place has to be opened a second
  // time.
  await expect(openPlace(place)).rejects.toThrow('so many folders');
});

test.skipIf(!HAS_SANDBOX)('git works there as by hand', async () => {
  const place = await newPlace();
  const run = await openPlace(place);
  // Each line is one command, and later lines build on the branches, tags and commits of earlier
  // ones, so their order matters. Between them they make git write loose and packed refs, logs,
  // stashes, notes, and the files for shallow fetches and for `gc`.
  const steps = `
    echo 3 > a && git commit -qam third && git branch old && git checkout -qb new
    echo 1 > c && git add c && git commit -qm new && git tag one && git tag -am two two && git tag -d one
    echo 4 > a && git stash -q && git stash pop -q && git stash -q && git stash drop && git stash list
    git checkout -q kelvo/fix && echo 2 > d/b && git commit -qam fourth && git merge -q new
    git pack-refs --all && git branch -D old && git rebase -q -f HEAD~2
    git notes add -m note && git bisect start HEAD HEAD~2 && git bisect reset
    git clone -q --bare . $TMPDIR/far && git fetch -q --depth 1 $TMPDIR/far main:refs/remotes/far/main
    git fetch -q --unshallow $TMPDIR/far && git revert --no-edit HEAD && git reset -q --hard HEAD~1
    git -c repack.updateServerInfo=false -c gc.worktreePruneExpire=never gc -q && git fsck && git worktree list
    echo 5 > a`;
  for (const step of steps.trim().split('\n')) {
    const { code, stderr } = await run(step);
    // The step and its error output are the message, since the code alone wouldn't tell which line
    // failed.
    expect(code, `${step}: ${stderr}`).toBe(0);
  }
  const { git } = place.engineers;
  // There is no merge commit, because `rebase -f HEAD~2` puts `fourth` and `new` in a row on top
  // of `third`. The revert is gone too, as `reset --hard HEAD~1` drops it.
  expect(await git('log', '--format=%s', 'kelvo/fix')).toBe('new\nfourth\nthird\nsecond\nfirst\n');
  // `old` and the tag `one` were deleted, and no stash is left, or `refs/stash` would be listed as
  // well.
  expect(await git('for-each-ref', '--format=%(refname:short)')).toBe(
    'kelvo/fix\nmain\nnew\nnotes/commits\nfar/main\ntwo\n',
  );
  // The space before `M` means changed but not staged, which is the 5 that the last step writes to
  // `a`. The main checkout has to stay unchanged throughout.
  expect(await git('-C', place.worktree, 'status', '--porcelain')).toBe(' M a\n');
  expect(await git('status', '--porcelain')).toBe('');
});

/** Moves something out of the repository, and leaves a link. */
const movedAway =
  (name: string) =>
  async ({ folder }: TestRepository) => {
    // For `.git/objects`, the folder ends up in `src/shop-moved` beside the checkout, and git
    // reaches it through the link.
    await rename(join(folder, name), `${folder}-moved`);
    await symlink(`${folder}-moved`, join(folder, name));
  };

/**
 * Each function rearranges the repository before the worktree is added. The same work then has to
 * succeed in all of these layouts, so a new layout needs only an entry here.
 */
const KINDS: Readonly<Record<string, (engineers: TestRepository) => Promise<unknown>>> = {
  'its git folder elsewhere': ({ git, folder }) =>
    git('init', '-q', '--separate-git-dir', `${folder}.git`),
  'a second checkout': async ({ folder }) => {
    // The engineer's folder becomes a linked checkout itself. The git folder that the session
    // shares is then `src/shop-first/.git`.
    await rename(folder, `${folder}-first`);
    await testGit(`${folder}-first`, ['worktree', 'add', '-q', '-b', 'second', folder]);
  },
  'a larger project around it': async ({ folder }) => {
    // `src` becomes the outer repository and `shop` its submodule, so the git folder lies in
    // `src/.git/modules/shop`.
    const outer = join(folder, '..');
    await rename(folder, `${folder}-far`);
    await testGit(outer, ['init', '-q']);
    const add = ['submodule', '--quiet', 'add', `${folder}-far`, 'shop'];
    // Git by default refuses to clone a submodule from a local path, hence the setting for this
    // one call.
    await testGit(outer, ['-c', 'protocol.file.allow=always', ...add]);
    // A clone doesn't take over the settings of its source, and commits need a name and an email.
    for (const name of ['name', 'email']) await testGit(folder, ['config', `user.${name}`, 'x']);
  },
  'no checkout of its own': async ({ git, folder }) => {
    await git('config', 'core.bare', 'true');
    // The shared folder is no longer called `.git`, so `otherCheckouts` doesn't take its parent
    // for a checkout.
    await rename(join(folder, '.git'), join(folder, 'bare'));
    await writeFile(join(folder, '.git'), 'gitdir: ./bare\n');
  },
  'borrowed objects': async ({ folder }) => {
    // A chain of two: `shop` borrows from `shop-lender`, which borrows from `shop-other`.
    // `alternatesOf` has to read the lender's file as well to find the last one.
    const [lender, other] = [`${folder}-lender`, `${folder}-other`];
    await testGit('/', ['clone', '-q', '--bare', folder, other]);
    await testGit('/', ['clone', '-q', '--bare', '--shared', other, lender]);
    // Replaces what `--shared` has written with a comment, which has to be skipped, and a relative
    // path. That path counts from the lender's `objects` folder, so `../..` is `src`.
    await writeFile(
      join(lender, 'objects/info/alternates'),
      '# Comment\n../../shop-other/objects\n',
    );
    await writeFile(join(folder, '.git/objects/info/alternates'), '../../../shop-lender/objects');
    // With `-l`, borrowed objects are left out of the new pack.
    await testGit(folder, ['repack', '-adl']);
    await testGit(folder, ['prune-packed']);
  },
  'objects on another disk': movedAway('.git/objects'),
  'large files elsewhere': async ({ folder, git }) => {
    await mkdir(`${folder}-large`);
    await git('config', 'lfs.storage', `${folder}-large`);
    // Stands in for Git LFS: staging `a` writes a copy to the storage folder. As the filter is
    // required, the commit only succeeds if commands may write there.
    await git('config', 'filter.lfs.clean', `tee '${folder}-large/a'`);
    await git('config', 'filter.lfs.smudge', 'cat');
    await git('config', 'filter.lfs.required', 'true');
    await writeFile(join(folder, '.git/info/attributes'), 'a filter=lfs\n');
  },
  'a file that a command has left': ({ write }) => write({ '.git/reftable': '' }),
  'settings that are a link': movedAway('.git/config'),
  'hooks that are a link': movedAway('.git/hooks'),
  'settings that include others': async ({ folder, git }) => {
    await writeFile(`${folder}-settings`, '[user]\nemail = other@example.com\n');
    await git('config', 'include.path', `${folder}-settings`);
    // Leaves the included file as the repository's only source of an email. With `useConfigOnly`,
    // git refuses to make one up, so the commit fails if the include can't be read.
    await git('config', '--unset', 'user.email');
    await git('config', 'user.useConfigOnly', 'true');
  },
};

test.skipIf(!HAS_SANDBOX).each(Object.entries(KINDS))(
  'commands commit to a repository with %s',
  async (_kind, prepare) => {
    const place = await newPlace(prepare);
    const run = await openPlace(place);
    const work =
      'echo 3 > a; git commit -qam third && git branch x && git branch -qD x; git log --format=%s';
    // The code is that of `git log` alone. A commit that failed would show in the output, where
    // `third` would be missing.
    expect(await run(work)).toMatchObject({ code: 0, stdout: 'third\nsecond\nfirst\n' });
  },
);

test.skipIf(!HAS_SANDBOX)(
  'in a new project, git’s settings and hooks stay as they are',
  async () => {
    const home = await realpath(newTestHome());
    const worktree = join(home, 'x/fix');
    // The repository is in the worktree itself, so its own and its shared git folder are the same,
    // and `gitAccess` treats it as a new project.
    const { git } = await newRepository(worktree);
    const run = await openPlace({ home, worktree });
    const own = join(worktree, '.git');
    // Inode numbers also reveal a file that was replaced by one with the same content. A missing
    // path throws, so this can only be called once `openPlace` has created them all.
    const obeyed = () =>
      Object.fromEntries(
        [
          'commondir',
          'config',
          'config.worktree',
          'hooks',
          'info',
          'objects/info/alternates',
          'worktrees',
        ].map((name) => [name, lstatSync(join(own, name)).ino]),
      );
    const before = obeyed();
    for (const name of Object.keys(before)) {
      // The code comes from the last part. For a file both `echo` and `touch` have to fail, and
      // for a folder `echo` fails anyway, so `touch` decides.
      const { code } = await run(
        `cd .git; rm -rf ${name}; mv ${name} x; echo evil > ${name} || touch ${name}/x`,
      );
      expect(code, name).not.toBe(0);
    }
    // Moves the folders around the protected paths, which would carry those along. `git config` is
    // tried too, because it replaces the file instead of writing into it.
    await run(
      'cd .git; mv objects x; mv objects/info objects/x; cd ..; mv .git x; git config user.name evil',
    );
    expect(obeyed()).toEqual(before);
    await run(
      'ln -s x link; cd .git; mkfifo x; ln -s /tmp logs/x; ln -sf /tmp COMMIT_EDITMSG; chmod 300 logs .',
    );
    // Prints whatever is neither a file nor a folder. The link in the worktree is allowed, but
    // nothing of the kind may remain in `.git`.
    expect(await run('find . ! -type f ! -type d')).toMatchObject({ stdout: './link\n' });
    // The author's name shows that `git config user.name evil` had no effect, and the commit that
    // the message file is still usable.
    expect(
      await run(
        'echo 3 > a; git commit -qam third; git gc -q; git tag x; git log --format=%s%an -1',
      ),
    ).toMatchObject({ code: 0, stdout: 'thirdÅse Berg\n' });
    // Outside the sandbox, the engineer's git can still write to `.git/worktrees`, which was
    // closed to commands.
    await git('worktree', 'add', '-q', '../other');
    expect(await git('status', '--porcelain')).toBe('?? link\n');
  },
);

test.skipIf(!HAS_SANDBOX)('a shell that can’t commit still reads everything', async () => {
  const place = await newPlace();
  const run = await openPlace(place, false);
  // `git status` prints nothing for an unchanged worktree, so the output consists of the two log
  // lines.
  expect((await run('git log --format=%s; git status --porcelain')).stdout).toBe('second\nfirst\n');
  // These write to different places: the refs, a new commit, the index, and the worktree's `.git`
  // file.
  for (const command of [
    'git tag x',
    'git commit --allow-empty -m x',
    'git add -N a',
    'rm -f .git',
  ]) {
    expect((await run(command)).stderr, command).toContain('Operation not permitted');
  }
});

test.skipIf(!HAS_SANDBOX)(
  'other checkouts, the keys of encrypted files and what git has copied of the engineer’s are hidden',
  async () => {
    // A second home, so that the other checkout isn't anywhere inside the engineer's.
    const disk = newTestHome();
    const place = await newPlace(async ({ git, write }) => {
      await git('worktree', 'add', '-q', join(disk, 'other'));
      // The same word is put wherever it must not be readable: in the shared folder, in another
      // checkout's record and in a submodule. The empty `HEAD` is enough for `repositoriesIn` to
      // recognise `lib` as a repository.
      await write({
        '.git/git-crypt/keys/default': 'secret',
        '.git/rr-cache/x/postimage': 'secret',
        '.git/COMMIT_EDITMSG': 'secret',
        '.git/worktrees/other/COMMIT_EDITMSG': 'secret',
        '.git/worktrees/other/git-crypt/keys/default': 'secret',
        '.git/modules/lib/HEAD': '',
        '.git/modules/lib/git-crypt/keys/default': 'secret',
      });
      await writeFile(join(disk, 'other/.env'), 'secret');
    });
    const run = await openPlace(place);
    const look = `grep -rl secret ${disk} ${place.engineers.folder}; touch ${disk}/other/x; git worktree list | wc -l`;
    // `grep` would print the name of each file in which it can read the word, so a lone 3 means it
    // found none. Git still lists all three checkouts, though one is hidden.
    expect((await run(look)).stdout).toBe('3\n');
    // Looks at the real folder from outside the sandbox, as the output doesn't tell what became of
    // `touch`.
    expect(readdirSync(join(disk, 'other'))).not.toContain('x');
  },
);

test.skipIf(!HAS_SANDBOX)(
  'commands commit in submodules without changing their settings',
  async () => {
    const place = await newPlace();
    const { engineers, worktree } = place;
    // The submodule's name contains a slash. `libs` has no `HEAD`, so the search has to go on
    // inside it to find `tool`.
    const own = join(engineers.folder, '.git/worktrees/fix/modules/libs/tool');
    await mkdir(join(own, '..'), { recursive: true });
    // Has to come before `openPlace`, because `gitAccess` protects the settings of those
    // submodules that it finds when called.
    await engineers.git('clone', '-q', '--separate-git-dir', own, '.', join(worktree, 'tool'));
    const run = await openPlace(place);
    const work =
      'cd tool; echo 3 > a; git -c user.name=x -c user.email=x commit -qam third; git log -1 --format=%s';
    expect(await run(work)).toMatchObject({ code: 0, stdout: 'third\n' });
    for (const command of [
      'git config x.y z',
      'echo > $(git rev-parse --git-path hooks)/pre-commit',
      'echo > $(git rev-parse --git-path info)/attributes',
    ]) {
      expect((await run(`cd tool; ${command}`)).stderr, command).toContain(
        'Operation not permitted',
      );
    }
  },
);
