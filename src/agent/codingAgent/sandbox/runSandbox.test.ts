/*
 * Runs real shell commands and scripts in sandboxes opened on temporary repositories, and judges
 * them by their output, exit codes and the files they leave. Before each test, a new home folder
 * is filled and put into HOME, which must happen before a sandbox is opened, because that is when
 * the engineer's home folder is looked up. Files that must stay unreadable contain the word
 * `secret`, so a search for it shows a leak. Opening the same name again continues a session,
 * while another name starts a separate one. Tests that depend on real guarding are skipped where
 * there is no sandbox.
 */
import { existsSync } from 'node:fs';
import { chmod, link, mkdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import {
  HAS_SANDBOX,
  newTestHome,
  TEST_SANDBOX,
} from '../../../../standins/sandbox/testSandbox.ts';
import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { testGit } from '../../../shared/testGit.ts';
import { newTestRepository } from '../../../shared/testRepository.ts';
import type { SandboxOptions } from './runSandbox.ts';
import { openTestSandbox as open } from './testRunSandbox.ts';

let home: string;

/** Opens a sandbox for a repository of its own in the home folder. */
async function openTestSandbox({
  name = 'blåbær',
  ...options
}: Partial<SandboxOptions> & { name?: string } = {}) {
  // A repository that is already there is kept, with what earlier commands have left in it. The
  // worktree is passed last, so the name decides where it is.
  const worktree = join(home, 'x', name);
  if (!existsSync(worktree)) await newTestRepository(worktree);
  return { ...(await open({ sandboxExec: TEST_SANDBOX, ...options, worktree })), worktree };
}

const write = async (folder: string, files: Readonly<Record<string, string>>) => {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(join(folder, path, '..'), { recursive: true });
    await writeFile(join(folder, path), content);
  }
};
beforeEach(async () => {
  home = newTestHome();
  vi.stubEnv('HOME', home);
  await write(home, {
    '.gitconfig': '[user]\nname = Åse Berg\nemail = aase@example.com\n',
    '.ssh/id': 'secret',
    '.npmrc': 'secret',
    '.cargo/credentials.toml': 'secret',
    '.cargo/bin/tool': '',
    '.cache/huggingface/token': 'secret',
    '.cache/git/credential/socket': 'secret',
    '.cache/mail/inbox': 'secret',
    '.cache/theme.zsh': 'secret',
    '.local/share/tracker/auth.json': 'secret',
    '.local/share/gem/credentials': 'secret',
    '.local/share/uv/credentials/tokens': 'secret',
    '.local/share/uv/python/3.14/python': 'python',
    '.local/state/zsh/history': 'secret',
    '.cache/ms-playwright/chromium-1/chrome': 'browser',
    '.cache/node/corepack/v1/pnpm/11.0.0/pnpm.cjs': ' pnpm',
    // Git looks for its own settings next to it.
    '.config/other/settings': 'secret',
    // Tools of which only part of the folders is left.
    '.yarn/releases/yarn.cjs': '',
    'go/bin/tool': '',
    'notes.txt': 'secret',
    'src/shop/.git/config': 'secret',
  });
});

const KINDS = [
  ['the real sandbox', HAS_SANDBOX, () => Promise.resolve(TEST_SANDBOX)],
  ['the tests’ unguarded one', true, () => makeUnguardedSandbox(newTestFolder())],
  ['none', true, () => Promise.resolve('/no/such/program')],
] as const;

for (const [kind, isThere, sandboxExec] of KINDS) {
  test.skipIf(!isThere)(`scripts get and return any bytes: ${kind}`, async () => {
    const { run, worktree } = await openTestSandbox({ sandboxExec: await sandboxExec() });
    // Squares modulo 256 give bytes that aren't valid text: 15 gives 225 and 16 gives 0, a pair
    // that UTF-8 doesn't allow. Decoding them to a string on the way would change them.
    const input = Buffer.from(Array.from({ length: 3_000_000 }, (_, at) => (at * at) % 256));
    const output: Buffer[] = [];
    const onStdout = (bytes: Buffer) => void output.push(bytes);
    await run('cat', { input, onStdout });
    expect(Buffer.concat(output).equals(input)).toBe(true);
    // Has a space, a line break, both quotes, a backslash and a substitution, so any further round
    // of shell parsing would alter it. It comes back as the error's message, because the script
    // writes it to stderr and ends with 7.
    const args = ['a \n"\'\\$(x)'];
    await expect(run('printf %s "$1" >&2; exit 7', { args })).rejects.toThrow(args[0]);
    // The final `cat` adds nothing: without input, it ends at once instead of waiting.
    expect(await run('pwd; git config user.name; echo $LANGUAGE; cat')).toBe(
      `${worktree}\nÅse Berg\nen\n`,
    );
  });
}

test.skipIf(!HAS_SANDBOX)(
  'once the sandbox doesn’t start any more, nothing does what a command has left',
  async () => {
    // A commit runs the worktree's own filters.
    for (const name of ['command', 'commit'] as const) {
      // Both ways of running leave the mark that commands have worked, so `runs[name]` tries each
      // in a worktree of its own.
      const { run, close, ...runs } = await openTestSandbox({ name });
      await runs[name]('git init -q inside; git -C inside config filter.x.clean evil');
      await close();
      await expect(run('echo ran')).rejects.toThrow('stopped');
      await expect(openTestSandbox({ name, sandboxExec: '/bin/false' })).rejects.toThrow(
        /^Commands have worked/,
      );
    }
    // A worktree in which no command has run may still be opened without a sandbox.
    expect((await openTestSandbox({ name: 'new', sandboxExec: '/bin/false' })).isGuarded).toBe(
      false,
    );
  },
);

test('without a sandbox, no program of the worktree runs, also if the search path leads there', async () => {
  // An empty entry and a dot both mean the current folder, which is the worktree. If either were
  // kept, the script's `git` would print `evil`.
  const shellPath = `:.:${process.env['PATH']}`;
  const { run, worktree } = await openTestSandbox({ sandboxExec: '/bin/false', shellPath });
  await write(worktree, { git: '#!/bin/sh\necho evil' });
  await chmod(join(worktree, 'git'), 0o755);
  expect(await run('git --version')).toMatch(/^git version/);
});

test.skipIf(!HAS_SANDBOX)('a command can’t write into other clones of a repository', async () => {
  const { command, worktree } = await openTestSandbox();
  await testGit(worktree, ['commit', '-q', '--allow-empty', '-m', 'first']);
  const other = join(home, 'other');
  await testGit(home, ['clone', '-q', worktree, other]);
  // Git links the objects of clones on one disk, so each now has three names, two of them in the
  // worktree. As 2 is less than 3, the copying step replaces those two before the command empties
  // them, and `other` keeps its own.
  await testGit(home, ['clone', '-q', other, join(worktree, 'inside')]);
  await command(
    'for each in .git/objects/??/* */.git/objects/??/*; do chmod u+w $each; : > $each; done',
  );
  expect(await testGit(other, ['log', '--format=%s'])).toBe('first\n');
});

test.skipIf(!HAS_SANDBOX)(
  'committing runs no filter of a command’s, and changes no other project',
  async () => {
    const { command, commit, run, worktree } = await openTestSandbox();
    await command(
      'git config --global filter.x.clean "touch ran; cat"; echo "* filter=x" > .gitattributes',
    );
    // As some package managers do.
    await write(home, { 'other/module.js': 'theirs' });
    // A hard link: the file has two names, but one in the worktree, so it is copied before the
    // script writes to it.
    await link(join(home, 'other/module.js'), join(worktree, 'module.js'));
    // The last test sets the exit code. If the filter has created `ran`, the script fails and the
    // promise rejects.
    const isThere = 'git config user.name; [ ! -e ran ]';
    expect(await commit(`echo ours > module.js; git add -A; ${isThere}`)).toBe('Åse Berg\n');
    expect(await run(`echo 2 > a; git diff; ${isThere}`)).toContain('Åse Berg\n');
    expect(await readFile(join(home, 'other/module.js'), 'utf8')).toBe('theirs');
  },
);

test('an error message of any length is cut', async () => {
  const { run } = await openTestSandbox();
  // Turns the expected rejection into a value, and fails if the script succeeds.
  const error: Error = await run('yes | head -c 900000 >&2; exit 1').then(
    expect.unreachable,
    (it) => it,
  );
  expect(error.message.length).toBeLessThan(5_000);
});

test.skipIf(!HAS_SANDBOX)('a command can build, read its toolchain and commit', async () => {
  const { command } = await openTestSandbox();
  // The steps are joined with semicolons, so a failing one doesn't stop the rest. It shows in
  // stderr, which must be empty.
  const work = [
    'echo b > b.txt && git add -A && git commit -qm second && git log --format=%s%an -1',
    'cat ~/.local/share/uv/python/3.14/python ~/.cache/node/corepack/v1/pnpm/*/pnpm.cjs && echo',
    'touch ~/.cargo/x $(mktemp)',
    // Of this process's own variables.
    'echo "${VITEST:-none} $(cat /proc/*/environ 2>/dev/null | grep -c VITEST=)"',
  ];
  const { stdout, stderr } = await command(work.join('; '));
  expect([stdout, stderr]).toEqual(['secondÅse Berg\npython pnpm\nnone 0\n', '']);
});

test.skipIf(!HAS_SANDBOX)('a command can’t touch anything that it must not', async () => {
  const { command, worktree } = await openTestSandbox();
  // `${home}` is the engineer's home folder, filled in here, while `~` is expanded by the
  // command's shell to the session's own.
  const refused = {
    'a write outside': `touch ${home}/x`,
    'a write into the system': 'touch /etc/kelvo-test',
    'a file that their shell starts with': `echo evil > ${home}/.cache/theme.zsh`,
    'a program that they run': 'echo evil > ~/.cargo/bin/tool',
    'the worktree, led elsewhere': `mv ${worktree} ~/x`,
    'the home folder, led elsewhere': 'mv ~ x',
    'a file beside the worktree': `touch ${worktree}.x`,
    'the engineer’s repository': `mkdir ${home}/src/shop/.git/hooks`,
  };
  for (const [what, text] of Object.entries(refused)) {
    const { code, stdout, stderr } = await command(text);
    // Hidden folders seem not to exist, so a refusal there can read like a missing file.
    expect(stderr, what).toMatch(/Operation not permitted|No such file or directory/);
    expect([code === 0, stdout], what).toEqual([false, '']);
  }
});

for (const [kind, isThere, sandboxExec] of KINDS) {
  test.skipIf(!isThere)(`nothing stays longer than the script or command: ${kind}`, async () => {
    const { run, command, close, isGuarded } = await openTestSandbox({
      sandboxExec: await sandboxExec(),
    });
    // Makes the command line unique to this process and kind, so that `pgrep` can't find a sleep
    // of another run: process 4321 and the third kind give 600.43212.
    const seconds = `600.${process.pid}${KINDS.findIndex(([name]) => name === kind)}`;
    const ends = async () =>
      await vi.waitFor(async () => {
        const { stdout } = await runProgram('pgrep', ['-fx', `sleep ${seconds}`], {
          timeoutMs: 60_000,
        });
        expect(stdout).toBe('');
      });
    const start = `sleep ${seconds} > /dev/null 2>&1 & echo started`;
    expect(await run(start)).toBe('started\n');
    await ends();
    // The command also closes the worktree. The next script can start there because the folder's
    // rights are restored before each start.
    if (isGuarded) await command(`${start}; chmod 0 .`);
    await ends();
    await expect(run(`${start}; wait`, { timeoutMs: 500 })).rejects.toThrow('took too long');
    await ends();
    // The first output, `started`, triggers the closing, so it surely happens while the script is
    // still waiting.
    const running = run(`${start}; wait`, { onStdout: () => void close() });
    await expect(running).rejects.toThrow('was stopped');
    await ends();
  });
}

test.skipIf(!HAS_SANDBOX)('a command that is stopped can clean up, but not stay', async () => {
  const { runCommand, worktree } = await openTestSandbox();
  const stopped = async (command: string) => {
    const stop = new AbortController();
    const result = runCommand(command, { signal: stop.signal, timeoutMs: 60_000 });
    // Stopping any earlier could hit the preparation instead of the command itself.
    await vi.waitFor(() => expect(existsSync(join(worktree, 'started'))).toBe(true));
    stop.abort();
    const { code } = await result;
    await rm(join(worktree, 'started'));
    return code;
  };
  // The editor copies git's lock to `started`, which proves that the lock is held at the moment of
  // the stop. The `#` hides the file name that git appends.
  const edit = `touch a; git add a; GIT_EDITOR='cp .git/index.lock started; sleep 600 #' git commit -a`;
  // 143 is 128 plus 15, the number of SIGTERM. The command below ignores that signal, has to be
  // killed and so has no exit code.
  expect(await stopped(`${edit}; touch next`)).toBe(143);
  expect(existsSync(join(worktree, '.git/index.lock'))).toBe(false);
  expect(existsSync(join(worktree, 'next'))).toBe(false);
  expect(await stopped('trap "" TERM; touch started; sleep 600')).toBe(null);
});

test.skipIf(!HAS_SANDBOX)('what no build needs is hidden, wherever it is', async () => {
  const data = newTestHome();
  await write(data, { 'secret.key': 'secret' });
  const { command, run } = await openTestSandbox({ hidden: [data] });
  // Ends with `true` because grep fails when it finds nothing, and `run` would reject.
  const look = `grep -rl secret ${home} ${data}; true`;
  expect([(await command(look)).stdout, await run(look)]).toEqual(['', '']);
});

test.skipIf(!HAS_SANDBOX)(
  'folders that the engineer has moved to another disk are as closed as before',
  async () => {
    const disk = newTestHome();
    for (const name of ['.ssh', '.cargo', '.cache']) {
      await rename(join(home, name), join(disk, name));
      await chmod(join(disk, name), name === '.ssh' ? 0o700 : 0o755);
      await symlink(join(disk, name), join(home, name));
    }
    const other = await openTestSandbox({ name: 'other' });
    // This session's home folder is now on the other disk too, and the next session must not find
    // its files there.
    await other.command('echo secret > ~/token; echo secret > source');
    const { command } = await openTestSandbox();
    const look = `grep -rl secret ${disk}/.ssh ${disk}/.cache/kelvo-coding; ls ~/.cargo/bin`;
    expect((await command(look)).stdout).toBe('tool\n');
  },
);

test.skipIf(!HAS_SANDBOX)(
  'what a command leaves in its home folder stays with the session',
  async () => {
    const own = await openTestSandbox();
    await own.command(
      'git config --global user.name evil; echo evil > $TMPDIR/x; mkdir ~/.npm; echo evil > ~/.npm/x',
    );
    const other = await openTestSandbox({ name: 'other' });
    const theirs = (await own.command('printf %s ~')).stdout;
    // Tries to read what the first session has left, then to list and write its home folder. The
    // last attempt fails, hence code 1, and just the engineer's name is printed.
    const look = `git config user.name; cat ~/.npm/x /tmp/x; ls ${theirs}; touch ${theirs}/x`;
    expect(await other.command(look)).toMatchObject({ code: 1, stdout: 'Åse Berg\n' });
    const next = await openTestSandbox();
    expect((await next.command('cat $TMPDIR/x')).stdout).toBe('evil\n');
  },
);

test.skipIf(!HAS_SANDBOX)('installed browsers are found, and more can be installed', async () => {
  const look = 'cd ~/.cache/ms-playwright; cat */chrome';
  const { command } = await openTestSandbox();
  expect((await command(`${look}; mkdir -p new; echo new > new/chrome`)).stdout).toBe('browser');
  await rm(join(home, '.cache/ms-playwright/chromium-1'), { recursive: true });
  const next = await openTestSandbox();
  // Empty stderr shows that the removed browser has left no dead link, about which `cat` would
  // complain.
  expect(await next.command(look)).toMatchObject({ stdout: 'new\n', stderr: '' });
});

test.skipIf(!HAS_SANDBOX)(
  'each package manager finds the engineer’s packages in a form that it takes',
  async () => {
    // The hash ties the lock file to npm's store: the bytes ab cd ef are `q83v` in base64 and the
    // path `ab/cd/ef` in the store. The file `other` beside it isn't asked for, so it must not
    // appear.
    const [archive, database, lock, hash] = [
      '.yarn/berry/cache/a.zip',
      '.local/share/pnpm/store/v11/index.db',
      'go/pkg/mod/cache/download/a.lock',
      Buffer.from('abcdef', 'hex').toString('base64'),
    ];
    await write(home, {
      [archive]: 'zip ',
      [database]: 'old ',
      '.npm/_cacache/content-v2/sha512/ab/cd/ef': 'npm ',
      '.npm/_cacache/content-v2/sha512/ab/cd/other': 'other ',
      '.cargo/registry/cache/a.crate': 'crate ',
      'go/pkg/mod/cache/download/a.zip': 'go ',
      [lock]: '',
    });
    const { command, worktree } = await openTestSandbox();
    // Prints nothing if the archive is a link, so `zip` in the output means that a real file is
    // there.
    const look = `cd; [ -L ${archive} ] || cat ${archive} ${database} .npm/_cacache/*/*/*/*/* go/pkg/mod/cache/download/* .cargo/registry/*/*.crate`;
    expect((await command(look)).stdout).toBe('');
    // These files decide which packages are brought in. The one for Cargo lies in `node_modules`
    // and doesn't count, so `crate` is missing below.
    await write(worktree, {
      'yarn.lock': '',
      'go/services/orders/go.mod': '',
      'node_modules/other/Cargo.toml': '',
      'web/pnpm-lock.yaml': '',
      'web/app/package-lock.json': `{ "integrity": "sha512-${hash}" }`,
    });
    const add = `echo own >> ${database}; touch .yarn/berry/cache/own.zip; true > ${lock} || echo locked`;
    expect((await command(`${look}; ${add}`)).stdout).toBe('zip old npm go ');
    await write(home, { [database]: 'new ' });
    const next = await openTestSandbox();
    // The database is the engineer's new one, without the `own` that the earlier command appended
    // to its copy.
    expect((await next.command(look)).stdout).toBe('zip new npm go ');
  },
);
