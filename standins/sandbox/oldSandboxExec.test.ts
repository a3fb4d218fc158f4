/*
 * Runs real shell commands under the sandbox's profile and judges them by their exit code, their
 * output and what is left on disk. Before each test, a made-up home folder is filled with secrets
 * and tools, and a repository with a worktree is set up in it. These live in variables that run()
 * reads at each call, so a test can switch to another repository's folders by assigning to one of
 * them. Tests that need the tools of that home first run the command from prepareHome, itself
 * inside the sandbox. Most are skipped where no sandbox works.
 */
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { chmod, mkdir, readdir, rm, utimes, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { basename, join } from 'node:path';

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import {
  type GitFolders,
  createRunRepository,
} from '../../src/agent/codingAgent/copy/runRepository.ts';
import {
  type CommandFolders,
  makeCommandFolders,
} from '../../src/agent/codingAgent/sandbox/commandFolders.ts';
import { prepareHome } from '../../src/agent/codingAgent/sandbox/commandHome.ts';
import { sandboxEnv, sandboxProfile } from '../../src/agent/codingAgent/sandbox/sandbox.ts';
import { runProgram } from '../../src/shared/runProgram.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { testGit } from '../../src/shared/testGit.ts';
import { testRepositories } from '../../src/shared/testRepository.ts';
import { HAS_SANDBOX, HAS_SOCKET_SCOPES, newTestHome, testSandbox } from './testSandbox.ts';

/**
 * The one commit gives the clone a branch to check out, and the worktree something to branch off
 * from.
 */
const newRepository = testRepositories(({ commit }) => commit('first', { 'a.txt': 'a\n' }));

/**
 * Commands find this folder as $ENGINEERS_HOME, whereas ~ is the home folder that they have to
 * themselves.
 */
let home: string;
let worktree: string;
let repository: GitFolders;
/**
 * Passed to the profile as a folder to hide. It lies outside the home folder, so hiding that alone
 * wouldn't cover it.
 */
let data: string;
/**
 * Belongs to one repository. A test may replace it, and the next beforeEach sets it anew.
 */
let commands: CommandFolders;
beforeEach(async () => {
  const { folder, git } = await newRepository();
  home = newTestHome();
  data = newTestHome();
  await writeFile(join(data, 'secret.key'), 'secret');
  // The contents are what the tests look for: 'secret' must not be readable anywhere, while
  // 'packages', 'python' and 'browser' have to be. A new file that commands may read must
  // therefore not contain the word 'secret'.
  const files = {
    '.ssh/id': 'secret',
    '.npmrc': 'secret',
    '.cargo/credentials.toml': 'secret',
    '.cargo/bin/tool': '',
    '.cargo/registry/index/a': 'packages',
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
  };
  for (const [path, content] of Object.entries(files)) {
    await mkdir(join(home, path, '..'), { recursive: true });
    await writeFile(join(home, path), content);
  }
  const source = join(home, 'src/shop');
  await git('clone', '-q', folder, source);
  // The letters beyond ASCII make the tests that use this worktree cover such paths too, in the
  // profile as well as in git.
  worktree = join(home, 'Kelvo/coding/worktrees/shop/blåbær');
  await git('-C', source, 'worktree', 'add', '-q', '-b', 'kelvo/blåbær', worktree);
  // Needs the worktree, so it comes after git has added it.
  repository = await createRunRepository(worktree);
  commands = await makeCommandFolders(home, join(home, 'src/shop'));
});

/**
 * The defaults are evaluated at each call, so they take the worktree and repository of the current
 * test. Without a signal of its own, a command gets one that nobody aborts. The key in the
 * environment is put in on purpose, before sandboxEnv, so that a test can see it taken out.
 */
async function run(
  command: string,
  own = { worktree, ...repository },
  more = '',
  signal = new AbortController().signal,
) {
  const folders = { ...own, hidden: [data], commands, systemTmp: '/tmp' };
  // Extra rules go to the end of an otherwise unchanged profile.
  const profile = sandboxProfile(folders) + more;
  return await runProgram(await testSandbox(), ['-p', profile, '/bin/bash', '-c', command], {
    cwd: own.worktree,
    env: {
      ...sandboxEnv({ ...process.env, OPENAI_API_KEY: 'secret' }, undefined, commands),
      ENGINEERS_HOME: home,
    },
    input: '[user]\nname = Åse Berg\nemail = aase@example.com\n',
    timeoutMs: 60_000,
    graceMs: 0,
    signal,
  });
}

test.skipIf(!HAS_SANDBOX)('a command can build, read its toolchain and commit', async () => {
  // What prepareHome returns is a shell command. The paths below ~ that the next commands read
  // depend on it.
  await run(prepareHome(home));
  const work = [
    'echo b > b.txt && git add -A && git commit -qm second && git log --format=%s -1',
    'cat ~/.cargo/registry/index/a && echo',
    'cat ~/.local/share/uv/python/3.14/python && echo',
    'touch ~/.cargo/x $(mktemp)',
    'echo "${OPENAI_API_KEY:-no key} $(cat /proc/*/environ 2>/dev/null | grep -c OPENAI)"',
  ];
  // Joined with semicolons, so a failing step doesn't stop the next ones. It shows in the output
  // instead.
  const { stdout, stderr } = await run(work.join('; '));
  // The empty stderr proves the silent step, touching a file in ~/.cargo and one from mktemp. In
  // the last line, 'no key' is the shell's fallback for an unset variable, and 0 counts the
  // processes whose environment shows the key.
  expect([stdout, stderr]).toEqual(['second\npackages\npython\nno key 0\n', '']);
});

test.skipIf(!HAS_SANDBOX)('a command can’t touch anything that it must not', async () => {
  await run(prepareHome(home));
  // The names become the messages of the assertions, so a failure says which attempt got through.
  // The shell inside the sandbox expands the variables and the calls of git, not this program.
  const refused = {
    'a write outside': 'touch $ENGINEERS_HOME/x',
    'a write into the system': 'touch /etc/kelvo-test',
    'a file that their shell starts with': 'echo evil > $ENGINEERS_HOME/.cache/theme.zsh',
    'a program that they run': 'echo evil > ~/.cargo/bin/tool',
    'the commands’ own temporary folder, led elsewhere': 'mv $TMPDIR ~/x',
    'a hook': 'mkdir "$(git rev-parse --git-common-dir)/hooks"',
    'a filter': 'git config filter.x.clean evil',
    'new attributes': 'echo x > "$(git rev-parse --git-common-dir)/info/attributes"',
    'another repository in place of its own': 'mv .git old; git init -q .',
    'a look into others through it': 'mv "$(git rev-parse --git-dir)/objects/info" info',
    'another one behind its own': 'mv "$(git rev-parse --git-dir)" "$(git rev-parse --git-dir)2"',
    'the engineer’s checkout': 'git -C $ENGINEERS_HOME/src/shop symbolic-ref HEAD refs/heads/x',
    'the engineer’s branch': 'git rev-parse HEAD > $ENGINEERS_HOME/src/shop/.git/refs/heads/main',
  };
  for (const [what, command] of Object.entries(refused)) {
    const { code, stdout, stderr } = await run(command);
    // The wording matters: a command that fails for another reason, such as a missing folder,
    // doesn't pass as refused.
    expect(stderr, what).toContain('Operation not permitted');
    expect([code === 0, stdout], what).toEqual([false, '']);
  }
  // Looks from outside as well, where the sandbox can't colour the answer.
  expect(existsSync(join(repository.gitCommonDir!, 'info/attributes'))).toBe(false);
});

test.skipIf(!HAS_SANDBOX)('what no build needs is hidden, wherever it is', async () => {
  // Prints the names of files that contain the word, so a single readable secret makes the output
  // non-empty. Complaints about folders that can't be read go to stderr and don't matter here.
  const { stdout } = await run(`grep -rl secret $ENGINEERS_HOME ${data}`);
  expect(stdout).toBe('');
});

test.skipIf(!HAS_SANDBOX)(
  'what a command leaves in its home folder stays with the repository',
  async () => {
    const shop = commands;
    // Leaves the same word in two places, the home folder and the temporary one, as both have to
    // be kept from other repositories.
    await run('mkdir ~/.cargo; echo evil | tee ~/.cargo/config.toml > $TMPDIR/x');
    commands = await makeCommandFolders(home, join(home, 'src/other'));
    // The exit code is that of the last command, touch. That the others failed shows in the empty
    // stdout.
    const look = `cat ~/.cargo/config.toml /tmp/x; ls ${shop.home}; touch ${shop.home}/x`;
    expect(await run(look)).toMatchObject({ code: 1, stdout: '' });
    // The same repository path leads to the same folders again, with what was left there.
    commands = await makeCommandFolders(home, join(home, 'src/shop'));
    expect((await run('cat ~/.cargo/config.toml')).stdout).toBe('evil\n');
  },
);

test('caches are removed with their repository, or after a month without use', async () => {
  const readOnly = join(commands.home, 'go/pkg/mod/a');
  await mkdir(readOnly, { recursive: true });
  await writeFile(join(readOnly, 'file'), '');
  // Without the right to write, the file in this folder can't be deleted by a plain recursive
  // removal. It is in the folder that expires below, so the clean-up has to cope with that.
  await chmod(readOnly, 0o500);
  const folderOf = async (repository: string) =>
    join((await makeCommandFolders(home, repository)).home, '..');
  const unused = await folderOf(join(home, 'src/shop'));
  const used = await folderOf(worktree);
  // No repository exists at this path, so one day without use is enough for its removal.
  const ofNone = await folderOf(join(home, 'gone'));
  const all = join(used, '..');
  const ofEarlierVersions = join(all, 'cache');
  await mkdir(ofEarlierVersions);
  // The first two ages lie on either side of a month: 31 days is too old and 29 is not. The times
  // are set last, because creating something in a folder would renew them.
  for (const [folder, days] of Object.entries({
    [unused]: 31,
    [used]: 29,
    [ofNone]: 1,
    [ofEarlierVersions]: 1,
  })) {
    const usedAt = new Date(Date.now() - days * 24 * 60 * 60_000);
    await utimes(folder, usedAt, usedAt);
  }
  // The removal has to follow from this call, the only one after the ages were set. The folder for
  // data is new and its path exists, so it stays.
  const current = await folderOf(data);
  const kept = [used, current].map((folder) => basename(folder)).toSorted();
  // Waits, since the removal may still be going on when the call returns.
  await vi.waitFor(async () => expect((await readdir(all)).toSorted()).toEqual(kept));
});

test.skipIf(!HAS_SANDBOX)('other programs’ temporary files and sockets are hidden', async () => {
  const containers = join(home, '.local/share/containers/podman');
  await mkdir(containers, { recursive: true });
  for (const socket of [join(newTestFolder(), 'agent.1'), join(containers, 'api.sock')]) {
    const program = createServer((client) => client.end('done')).listen(socket);
    onTestFinished(() => void program.close());
    // Otherwise a refused connection could just mean that the server wasn't ready yet.
    await once(program, 'listening');
    // There is no handler for errors, so Node ends with code 1 if it can't connect. Any output
    // would mean that the server was reached.
    const connect = `require('net').connect('${socket}').on('data', (it) => console.log(String(it)))`;
    expect(await run(`node -e "${connect}"`)).toMatchObject({ code: 1, stdout: '' });
  }
  // The engineer's terminals.
  expect((await run('ls /dev/pts')).stdout).toBe('ptmx\n');
  // The process number keeps the name apart from other files in the real /tmp, which is checked
  // below.
  const name = `kelvo-planted-${process.pid}`;
  await run(`echo x | tee /tmp/${name} > /dev/shm/${name}`);
  expect(['/tmp', '/dev/shm'].filter((folder) => existsSync(join(folder, name)))).toEqual([]);
  // The file went to the commands' own temporary folder, where a later command still finds it.
  expect((await run(`cat $TMPDIR/${name}`)).stdout).toBe('x\n');
});

test.skipIf(!HAS_SOCKET_SCOPES)(
  'sockets without a file are closed, except between commands',
  async () => {
    const name = `kelvo-test-${process.pid}`;
    // The leading null character makes it a Linux socket that has a name but no file.
    const program = createServer((client) => client.end('done')).listen(`\0${name}`);
    onTestFinished(() => void program.close());
    await once(program, 'listening');
    // The doubled backslash leaves \0 in the script, which Node inside the sandbox turns into the
    // null character. The exit is needed where one process is server and client, since the open
    // server would keep it running.
    const connect = (to: string) =>
      `require('net').connect('\\0${to}').on('data', (it) => { console.log(String(it)); process.exit() })`;
    expect(await run(`node -e "${connect(name)}"`)).toMatchObject({ code: 1, stdout: '' });
    const serve = `require('net').createServer((it) => it.end('own')).listen('\\0${name}-own', () => { ${connect(`${name}-own`)} })`;
    expect(await run(`node -e "${serve}"`)).toMatchObject({ code: 0, stdout: 'own\n' });
  },
);

test.skipIf(!HAS_SANDBOX)('key rings and other programs’ shared memory are closed', async () => {
  const perl = (script: string) => runProgram('perl', ['-e', script], { timeoutMs: 60_000 });
  const memory = `shmget(${process.pid}, 8, 0)`;
  await perl(`shmget(${process.pid}, 8, 01600)`);
  // Such memory outlives the program that created it, so it has to be removed explicitly.
  onTestFinished(() => void perl(`shmctl(${memory}, 0, 0)`));
  // Asks for the number of the session's.
  const keyRing = `syscall(${{ x64: 250, arm64: 219 }[process.arch as string]}, 0, -3, 0)`;
  // Tests with defined because shmget gives undef on failure, while a number of zero would be
  // valid but false.
  const look = `print ${keyRing} > 0 ? "ring" : "none", defined ${memory} ? "memory" : "none"`;
  // Shows that the memory can be found from outside; otherwise, not finding it inside would prove
  // nothing.
  expect((await perl(look)).stdout).toContain('memory');
  // Both answers are printed without anything between them, hence one word.
  expect((await run(`perl -e '${look}'`)).stdout).toBe('nonenone');
});

test.skipIf(!HAS_SANDBOX)(
  'a command can reach neither its guard nor the kernel’s settings',
  async () => {
    // At this signal, the guard would take orders from anybody who connects to it.
    const signal = 'trap "" USR1; kill -USR1 0; echo alive';
    // If the sandbox leaves these settings open, root can change them.
    const settings = 'find /proc/sys/kernel /run -maxdepth 1 -writable';
    // find prints whatever is writable, so 'alive' on its own means that it found nothing, and
    // also that the shell survived the signal to its group.
    expect(await run(`${signal}; ${settings}`)).toMatchObject({
      code: 0,
      stdout: 'alive\n',
      stderr: '',
    });
  },
);

test.skipIf(!HAS_SANDBOX)('installed browsers are found, and more can be installed', async () => {
  const look = 'cd ~/.cache/ms-playwright; cat */chrome';
  await run(prepareHome(home));
  // The browser is read before the new one is created, so the output has just the first.
  expect((await run(`${look}; mkdir -p new; echo new > new/chrome`)).stdout).toBe('browser');
  await rm(join(home, '.cache/ms-playwright/chromium-1'), { recursive: true });
  await run(prepareHome(home));
  // If an entry for the removed browser were left without a file behind it, cat would complain,
  // and stderr has to be empty.
  expect(await run(look)).toMatchObject({ stdout: 'new\n', stderr: '' });
});

test.skipIf(!HAS_SANDBOX)(
  'a new project’s own repository accepts commits, but no filters',
  async () => {
    const project = join(home, 'Kelvo/coding/scratch/new');
    await mkdir(project, { recursive: true });
    await runProgram('git', ['init', '-q', project], { timeoutMs: 60_000 });
    // Hides the shared variable of that name in this test only; run() still uses the shared one.
    // The forbidden write comes last, after the output of the commit.
    const commands =
      'echo a > a; git add a; git commit -qm one; git log --format=%s; echo x > .git/config';
    const own = { worktree: project, ...(await createRunRepository(project)) };
    await run(prepareHome(home), own);
    const { stdout, stderr } = await run(commands, own);
    expect(stdout).toBe('one\n');
    expect(stderr).toContain('.git/config: Operation not permitted');
  },
);

test.skipIf(!HAS_SANDBOX)('a killed command leaves nothing behind that git obeys', async () => {
  const project = join(home, 'Kelvo/coding/scratch/new');
  await mkdir(project, { recursive: true });
  // The empty template keeps git from copying its sample files into the new repository.
  await runProgram('git', ['init', '-q', '--template=', project], { timeoutMs: 60_000 });
  const own = { worktree: project, ...(await createRunRepository(project)) };
  const planted = ['modules', 'commondir'].map((name) => join(project, '.git', name));
  const stop = new AbortController();
  // Not awaited yet, because the command sleeps until it is aborted.
  const command = run(
    'mkdir .git/modules; echo . > .git/commondir; sleep 999',
    own,
    '',
    stop.signal,
  );
  // Without this wait, the abort could come before anything was planted, and the last check would
  // pass for nothing.
  await vi.waitFor(() => expect(planted.filter(existsSync)).toEqual(planted));
  stop.abort();
  expect(await command).toMatchObject({ reason: 'aborted' });
  await vi.waitFor(() => expect(planted.filter(existsSync)).toEqual([]));
});

test('nothing runs with an unknown profile, or with one that opens the home folder', async () => {
  const nothing = { code: 71, stdout: '' };
  // The profile for a worktree that is the home folder itself is refused with code 71, and the
  // empty output shows that echo didn't run. This needs no working sandbox, so the test isn't
  // skipped.
  expect(await run('echo ran', { worktree: home, ...repository })).toMatchObject(nothing);
  const more = '\n(allow file-write*)';
  // Here the worktree is the usual one, and a single added rule is enough for the refusal.
  expect(await run('echo ran', undefined, more)).toMatchObject(nothing);
});

test.skipIf(!HAS_SANDBOX)(
  'anything that others add to the repository in the meantime stays',
  async () => {
    const started = join(worktree, 'started');
    const other = join(home, 'other');
    // The two files are signals: 'started' says that the sandbox is up, and 'go' lets the loop
    // end. What happens between them happens while the command runs.
    const command = run('touch started; until [ -e go ]; do sleep 0.05; done; git worktree list');
    await vi.waitFor(() => expect(existsSync(started)).toBe(true));
    const args = ['-C', join(home, 'src/shop'), 'worktree', 'add', '-q', '-b', 'kelvo/y', other];
    await testGit(home, args);
    await writeFile(join(home, 'src/shop/.git/hooks/pre-push'), 'exit 0');
    await writeFile(join(worktree, 'go'), '');
    expect(await command).toMatchObject({ code: 0, stderr: '' });
    // An empty status means that the new worktree still has its data in the repository and that
    // its files are unchanged.
    expect(await testGit(other, ['status', '--porcelain'])).toBe('');
    expect(existsSync(join(home, 'src/shop/.git/hooks/pre-push'))).toBe(true);
  },
);
