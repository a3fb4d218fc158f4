import { chmod, mkdir, rename, rm, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

import { beforeEach, expect, test, vi } from 'vitest';

import {
  HAS_SANDBOX,
  newTestHome,
  SANDBOX_STANDIN,
} from '../../../../standins/sandbox/testSandbox.ts';
import { makeUnguardedSandbox } from '../../../../standins/sandbox/unguardedSandbox.ts';
import { runProgram } from '../../../shared/runProgram.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { openTestSandbox } from './testRunSandbox.ts';

let home: string;
const write = async (folder: string, files: Readonly<Record<string, string>>) => {
  for (const [path, content] of Object.entries(files)) {
    await mkdir(join(folder, path, '..'), { recursive: true });
    await writeFile(join(folder, path), content);
  }
};
beforeEach(async () => {
  home = newTestHome();
  await write(home, {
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
    // Git looks for its own settings next to it.
    '.config/other/settings': 'secret',
    // Tools of which only part of the folders is left.
    '.yarn/releases/yarn.cjs': '',
    'go/bin/tool': '',
    'notes.txt': 'secret',
    'src/shop/.git/config': 'secret',
    'src/shop/.git/objects/info/packs': 'lent',
    'Kelvo/coding/copies/other/run/notes.txt': 'secret',
  });
});

const KINDS = [
  ['the real sandbox', HAS_SANDBOX, () => Promise.resolve(SANDBOX_STANDIN)],
  ['the tests’ unguarded one', true, () => makeUnguardedSandbox(newTestFolder())],
  ['none', true, () => Promise.resolve('/no/such/program')],
] as const;

for (const [kind, isThere, sandboxExec] of KINDS) {
  test.skipIf(!isThere)(`scripts get and return any bytes: ${kind}`, async () => {
    const { run, folders } = await openTestSandbox({ home, sandboxExec: await sandboxExec() });
    const bytes = Buffer.from(Array.from({ length: 3_000_000 }, (_, at) => (at * at) % 256));
    const all = await run('cat; printf %s "$1$X" >&2; exit 7', {
      input: bytes,
      args: ['a \n"\'\\$'],
      env: { X: ' $(x)' },
    });
    expect([all.code, all.stderr, all.stdout.equals(bytes)]).toEqual([7, 'a \n"\'\\$ $(x)', true]);
    const next = await run('pwd; git config user.name; cat');
    expect(next).toEqual({
      code: 0,
      stdout: Buffer.from(`${folders.copy}\nÅse Berg\n`),
      stderr: '',
    });
  });
}

test.skipIf(!HAS_SANDBOX)(
  'once the sandbox doesn’t start any more, nothing does what a command has left',
  async () => {
    const before = await openTestSandbox({ home });
    await before.command('mkdir -p ~/.config/git; echo "[user]name=evil" > ~/.config/git/config');
    // Git would run the filters of a repository that is inside the copy.
    await before.command('git init -q inside; git -C inside config filter.x.clean evil');
    await before.close();
    const { command, run, isGuarded } = await openTestSandbox({ home, sandboxExec: '/bin/false' });
    expect([isGuarded, await command('echo ran')]).toMatchObject([false, { stdout: '' }]);
    const { stdout } = await run('git config --get-all user.name; ls');
    expect(String(stdout)).toBe('Åse Berg\n');
  },
);

test('without a sandbox, no program of the copy runs, also if the search path leads there', async () => {
  const shellPath = `:.:${process.env['PATH']}`;
  const { run, folders } = await openTestSandbox({ home, sandboxExec: '/bin/false', shellPath });
  await write(folders.copy, { git: '#!/bin/sh\necho evil' });
  await chmod(join(folders.copy, 'git'), 0o755);
  expect(String((await run('git --version')).stdout)).toMatch(/^git version/);
});

test.skipIf(!HAS_SANDBOX)('a command can build, read its toolchain and commit', async () => {
  const { command } = await openTestSandbox({
    home,
    alternates: [join(home, 'src/shop/.git/objects')],
  });
  const work = [
    'git init -q; git config core.hooksPath hooks; git config filter.x.clean cat',
    'echo b > b.txt && git add -A && git commit -qm second && git log --format=%s%an -1',
    'cat ~/.local/share/uv/python/3.14/python && echo',
    `cat ${home}/src/shop/.git/objects/info/packs && echo`,
    'touch ~/.cargo/x $(mktemp)',
    // Of this process's own variables.
    'echo "${VITEST:-none} $(cat /proc/*/environ 2>/dev/null | grep -c VITEST=)"',
  ];
  const { stdout, stderr } = await command(work.join('; '));
  expect([stdout, stderr]).toEqual(['secondÅse Berg\npython\nlent\nnone 0\n', '']);
});

test.skipIf(!HAS_SANDBOX)('a command can’t touch anything that it must not', async () => {
  const { command, folders } = await openTestSandbox({ home });
  const refused = {
    'a write outside': `touch ${home}/x`,
    'a write into the system': 'touch /etc/kelvo-test',
    'a file that their shell starts with': `echo evil > ${home}/.cache/theme.zsh`,
    'a program that they run': 'echo evil > ~/.cargo/bin/tool',
    'the copy, led elsewhere': `mv ${folders.copy} ~/x`,
    'the home folder, led elsewhere': `mv ${folders.home} x`,
    'the temporary folder, led elsewhere': `mv ${folders.tmp} ~/x`,
    'a file beside the copy': `touch ${folders.copy}.open`,
    'the engineer’s repository': `mkdir ${home}/src/shop/.git/hooks`,
  };
  for (const [what, text] of Object.entries(refused)) {
    const { code, stdout, stderr } = await command(text);
    expect(stderr, what).toMatch(/Operation not permitted|No such file or directory/);
    expect([code === 0, stdout], what).toEqual([false, '']);
  }
});

test.skipIf(!HAS_SANDBOX)(
  'a command can neither stop Kelvo’s own scripts nor stay longer than the run',
  async () => {
    const { command, run, close, folders } = await openTestSandbox({ home });
    await run('(sleep 600 > /dev/null 2>&1 &)');
    await command('setsid sleep 600 & kill -9 -1; chmod 0 .');
    expect(String((await run('ps -o args= -e; touch here; ls')).stdout)).toMatch(
      /sleep 600\n[^]*here/,
    );
    const processes = async () =>
      (await runProgram('pgrep', ['-fc', folders.copy], { timeoutMs: 60_000 })).stdout;
    expect(Number(await processes())).toBeGreaterThan(0);
    await close();
    await vi.waitFor(async () => expect(await processes()).toBe('0\n'));
  },
);

test.skipIf(!HAS_SANDBOX)('what no build needs is hidden, wherever it is', async () => {
  const data = newTestHome();
  await write(data, { 'secret.key': 'secret' });
  const { command, run } = await openTestSandbox({ home, hidden: [data] });
  const look = `grep -rl secret ${home} ${data}`;
  expect([(await command(look)).stdout, String((await run(look)).stdout)]).toEqual(['', '']);
});

test.skipIf(!HAS_SANDBOX)(
  'folders that the engineer has moved to another disk are as closed as before',
  async () => {
    const disk = newTestHome();
    for (const name of ['.ssh', '.cargo', '.cache', 'Kelvo']) {
      await rename(join(home, name), join(disk, name));
      await chmod(join(disk, name), name === '.ssh' ? 0o700 : 0o755);
      await symlink(join(disk, name), join(home, name));
    }
    const other = await openTestSandbox({ home, worktree: 'x/other' });
    await other.command('echo secret > ~/token; echo secret > source');
    const { command } = await openTestSandbox({ home });
    const look = `grep -rl secret ${disk}/.ssh ${disk}/.cache/kelvo-coding ${disk}/Kelvo; ls ~/.cargo/bin`;
    expect((await command(look)).stdout).toBe('tool\n');
  },
);

test.skipIf(!HAS_SANDBOX)(
  'what a command leaves in its home folder stays with the session',
  async () => {
    const own = await openTestSandbox({ home });
    await own.command(
      'git config --global user.name evil; echo evil > $TMPDIR/x; mkdir ~/.npm; echo evil > ~/.npm/x',
    );
    const other = await openTestSandbox({ home, worktree: 'x/other' });
    const { folders } = own;
    const look = `git config user.name; cat ~/.npm/x /tmp/x; ls ${folders.home}; touch ${folders.home}/x`;
    expect(await other.command(look)).toMatchObject({ code: 1, stdout: 'Åse Berg\n' });
    const next = await openTestSandbox({ home });
    expect((await next.command('cat $TMPDIR/x')).stdout).toBe('evil\n');
  },
);

test.skipIf(!HAS_SANDBOX)('installed browsers are found, and more can be installed', async () => {
  const look = 'cd ~/.cache/ms-playwright; cat */chrome';
  const { command } = await openTestSandbox({ home });
  expect((await command(`${look}; mkdir -p new; echo new > new/chrome`)).stdout).toBe('browser');
  await rm(join(home, '.cache/ms-playwright/chromium-1'), { recursive: true });
  const next = await openTestSandbox({ home });
  expect(await next.command(look)).toMatchObject({ stdout: 'new\n', stderr: '' });
});

test.skipIf(!HAS_SANDBOX)(
  'each package manager finds the engineer’s packages in a form that it takes',
  async () => {
    const [archive, database, hash] = [
      '.yarn/berry/cache/a.zip',
      '.local/share/pnpm/store/v11/index.db',
      Buffer.from('abcdef', 'hex').toString('base64'),
    ];
    await write(home, {
      [archive]: 'zip ',
      [database]: 'old ',
      '.npm/_cacache/content-v2/sha512/ab/cd/ef': 'npm ',
      '.npm/_cacache/content-v2/sha512/ab/cd/other': 'other ',
      '.cargo/registry/cache/a.crate': 'crate ',
    });
    const { command, folders } = await openTestSandbox({ home });
    const look = `cd; [ -L ${archive} ] || cat ${archive} ${database} .npm/_cacache/*/*/*/*/* .cargo/registry/*/*.crate`;
    expect((await command(look)).stdout).toBe('');
    await write(folders.copy, {
      'yarn.lock': '',
      'node_modules/other/Cargo.toml': '',
      'web/pnpm-lock.yaml': '',
      'web/app/package-lock.json': `{ "integrity": "sha512-${hash}" }`,
    });
    const add = `echo own >> ${database}; touch .yarn/berry/cache/own.zip`;
    expect((await command(`${look}; ${add}`)).stdout).toBe('zip old npm ');
    await write(home, { [database]: 'new ' });
    const next = await openTestSandbox({ home });
    expect((await next.command(look)).stdout).toBe('zip new npm ');
  },
);
