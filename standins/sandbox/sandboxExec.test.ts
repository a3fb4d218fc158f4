import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { mkdir } from 'node:fs/promises';
import { createServer } from 'node:net';
import { join } from 'node:path';

import { beforeEach, expect, onTestFinished, test } from 'vitest';

import { sandboxProfile } from '../../src/agent/codingAgent/sandbox/profile.ts';
import { runProgram } from '../../src/shared/runProgram.ts';
import { newTestFolder } from '../../src/shared/testFolder.ts';
import { SANDBOX_STANDIN } from './sandboxStandin.ts';
import { HAS_BUBBLEWRAP, HAS_SOCKET_SCOPES, newTestHome, openTestProfile } from './testSandbox.ts';

let home: string;
let run: ReturnType<typeof openTestProfile>;
// The worktree is `x/fix`, so the two other writable folders that `openTestProfile` makes next to
// it are `x/own` and `x/tmp`. All three lie within the home folder that the profile guards.
beforeEach(() => {
  home = newTestHome();
  run = openTestProfile(join(home, 'x/fix'), { engineersHome: home });
});

test.skipIf(!HAS_BUBBLEWRAP)('other programs’ temporary files and sockets are hidden', async () => {
  const containers = join(home, '.local/share/containers/podman');
  await mkdir(containers, { recursive: true });
  for (const socket of [join(newTestFolder(), 'agent.1'), join(containers, 'api.sock')]) {
    const program = createServer((client) => client.end('done')).listen(socket);
    onTestFinished(() => void program.close());
    await once(program, 'listening');
    // The client doesn't handle errors, so a refused connection ends Node with code 1. If it got
    // through, the output would be `done`.
    const connect = `require('net').connect('${socket}').on('data', (it) => console.log(String(it)))`;
    expect(await run(`node -e "${connect}"`)).toMatchObject({ code: 1, stdout: '' });
  }
  // The engineer's terminals.
  expect((await run('ls /dev/pts')).stdout).toBe('ptmx\n');
  // The process number keeps test runs that share the real `/tmp` apart.
  const name = `kelvo-planted-${process.pid}`;
  await run(`echo x | tee /tmp/${name} > /dev/shm/${name}`);
  expect(['/tmp', '/dev/shm'].filter((folder) => existsSync(join(folder, name)))).toEqual([]);
  // What a command writes to `/tmp` ends up in its own TMPDIR, so it is still there for the next
  // command.
  expect((await run(`cat $TMPDIR/${name}`)).stdout).toBe('x\n');
});

test.skipIf(!HAS_SOCKET_SCOPES)(
  'sockets without a file are closed, except between commands',
  async () => {
    const name = `kelvo-test-${process.pid}`;
    // A name that starts with a null byte makes a Linux socket without a file, so hiding folders
    // can't close it.
    const program = createServer((client) => client.end('done')).listen(`\0${name}`);
    onTestFinished(() => void program.close());
    await once(program, 'listening');
    // Bash leaves `\0` alone within double quotes, and the inner Node turns it into the null byte.
    // The explicit exit is needed below, where a server in the same process would keep it running.
    const connect = (to: string) =>
      `require('net').connect('\\0${to}').on('data', (it) => { console.log(String(it)); process.exit() })`;
    expect(await run(`node -e "${connect(name)}"`)).toMatchObject({ code: 1, stdout: '' });
    const serve = `require('net').createServer((it) => it.end('own')).listen('\\0${name}-own', () => { ${connect(`${name}-own`)} })`;
    expect(await run(`node -e "${serve}"`)).toMatchObject({ code: 0, stdout: 'own\n' });
  },
);

test.skipIf(!HAS_BUBBLEWRAP)('key rings and other programs’ shared memory are closed', async () => {
  const perl = (script: string) => runProgram('perl', ['-e', script], { timeoutMs: 60_000 });
  const memory = `shmget(${process.pid}, 8, 0)`;
  // Creates the segment under a key that the sandboxed script can ask for too. It outlives the
  // Perl process that made it, so it has to be removed when the test ends.
  await perl(`shmget(${process.pid}, 8, 01600)`);
  onTestFinished(() => void perl(`shmctl(${memory}, 0, 0)`));
  // Asks for the number of the session's.
  const keyRing = `syscall(${{ x64: 250, arm64: 219 }[process.arch as string]}, 0, -3, 0)`;
  const look = `print ${keyRing} > 0 ? "ring" : "none", defined ${memory} ? "memory" : "none"`;
  // Only the memory is certain to exist outside. Whether there is a key ring depends on the
  // session.
  expect((await perl(look)).stdout).toContain('memory');
  expect((await run(`perl -e '${look}'`)).stdout).toBe('nonenone');
});

test.skipIf(!HAS_BUBBLEWRAP)(
  'a command can reach neither its guard nor the kernel’s settings',
  async () => {
    // Signal 0 as the target means the whole process group. The shell ignores USR1, but a guard in
    // the same group would be ended by it, and the exit code would show that.
    const signal = 'trap "" USR1; kill -USR1 0; echo alive';
    // If the sandbox leaves these settings open, root can change them.
    const settings = 'find /proc/sys/kernel /run -maxdepth 1 -writable';
    expect(await run(`${signal}; ${settings}`)).toMatchObject({
      code: 0,
      stdout: 'alive\n',
      stderr: '',
    });
  },
);

test.skipIf(!HAS_BUBBLEWRAP)('a command can mount neither control groups nor folders', async () => {
  const [unshare, mount] = { x64: [272, 165], arm64: [97, 40] }[process.arch as string] ?? [];
  const newNamespaces = 0x12020000;
  const openTree = '428, -100, $to, 1';
  // Perl's `syscall` may write to its strings and so refuses literals, which is why they are in
  // variables. `qw` avoids quotes, because the script itself stands in single quotes. Each failed
  // call prints -1.
  const script = `my ($from, $to, $type) = qw(none /tmp cgroup2);
    syscall(${unshare}, ${newNamespaces});
    print syscall(${mount}, $from, $to, $type, 0, 0), syscall(${openTree})`;
  expect((await run(`perl -e '${script}'`)).stdout).toBe('-1-1');
});

test.skipIf(!HAS_BUBBLEWRAP)('a folder that a terminal has left open stays closed', async () => {
  const tmp = newTestFolder();
  const profile = sandboxProfile({ engineersHome: home, writable: [tmp] });
  const start = ['-c', 'exec 9< "$0"; ls /proc/self/fd/9 && exec "$@"', home];
  const command = [SANDBOX_STANDIN, '-p', profile, '/bin/ls', '/proc/self/fd/9'];
  const env = { ...process.env, TMPDIR: tmp };
  const result = await runProgram('sh', [...start, ...command], {
    cwd: tmp,
    env,
    timeoutMs: 60_000,
  });
  expect(result.stderr).toMatch(/^\S*ls: .* No such file or directory\n$/);
});

test('nothing runs with an unknown profile, or with one that opens the home folder', async () => {
  const tmp = newTestFolder();
  const profile = sandboxProfile({ engineersHome: home, writable: [tmp] });
  const start = async (text: string) =>
    await runProgram(SANDBOX_STANDIN, ['-p', text, '/bin/echo', 'ran'], {
      // The project may be among the temporary files, which are hidden.
      cwd: tmp,
      env: { ...process.env, TMPDIR: tmp },
      timeoutMs: 60_000,
    });
  const ran = { code: 0, stdout: 'ran\n', stderr: '' };
  if (HAS_BUBBLEWRAP) expect(await start(profile)).toMatchObject(ran);
  const writes = '(allow file-write*';
  // The first of these adds a line that isn't known in that place, and the second makes the home
  // folder writable.
  for (const other of [
    `${profile}\n${writes})`,
    profile.replace(writes, `${writes} (subpath "${home}")`),
    profile.replace('(allow file-read*', `(allow file-read* (subpath "${home}")`),
    profile.replace('(subpath "/dev")', '(subpath "/dev") (subpath "/")'),
  ]) {
    expect(await start(other)).toMatchObject({ code: 71, stdout: '' });
  }
  const { stderr } = await start(profile.replace('(deny file-read*', '(deny new-rule)\n$&'));
  expect(stderr).toContain('has (deny new-rule) where');
});
