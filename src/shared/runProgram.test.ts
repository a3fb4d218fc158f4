import { readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { expect, it, vi } from 'vitest';

import { childEnvironment, environmentWithoutSecrets } from './childEnvironment.ts';
import { runProgram } from './runProgram.ts';
import { newTestFolder } from './testFolder.ts';
import { isRunning } from './testProcess.ts';
import { holdTimers } from './testTimers.ts';

const node = (script: string) => ['-e', script];

it('returns both outputs and the exit status, and passes arguments literally', async () => {
  const script = 'console.log(process.argv[1]); console.error("blåbær"); process.exitCode = 3';
  const result = await runProgram(process.execPath, [...node(script), '$HOME; "x" *'], {
    timeoutMs: 60_000,
  });
  expect(result).toEqual({ code: 3, stdout: '$HOME; "x" *\n', stderr: 'blåbær\n' });
});

it('returns a result for programs that can’t be started', async () => {
  const missing = { code: null, stdout: '', reason: 'missing' };
  const options = { timeoutMs: 60_000 };
  expect(await runProgram('kelvo-no-such-program', [], options)).toMatchObject(missing);
  expect(await runProgram('ls', ['a\0b'], options)).toMatchObject(missing);
  expect(await runProgram('ls', [], { ...options, cwd: '/no/such/folder' })).toMatchObject(missing);
});

it('kills a program at its time limit, with everything that it started', async () => {
  holdTimers();
  const stubborn = `sh -c 'trap "" TERM; echo $$; exec sleep 60' & wait`;
  let pid = 0;
  const result = await runProgram('sh', ['-c', stubborn], {
    timeoutMs: 300,
    onStdout(bytes) {
      pid = Number(bytes);
      vi.advanceTimersByTime(300);
    },
  });
  expect(result).toMatchObject({ code: null, reason: 'timeout' });
  expect(pid).toBeGreaterThan(0);
  await vi.waitFor(() => expect(isRunning(pid)).toBe(false));
});

it('kills programs when this one is killed, if requested', async () => {
  const folder = newTestFolder();
  const script = `
    import { runProgram } from ${JSON.stringify(join(import.meta.dirname, 'runProgram.ts'))};
    const options = { cwd: ${JSON.stringify(folder)}, timeoutMs: 60_000, endsWithUs: true };
    await runProgram('true', [], options);
    let started = 0;
    const onStdout = () => ++started === 2 && process.kill(process.pid, 'SIGKILL');
    const wait = 'echo $$ > "$0"; echo started; exec sleep 60';
    const start = (name) => runProgram('sh', ['-c', wait, name], { ...options, onStdout });
    await Promise.all([start('first'), start('second')]);
  `;
  const args = ['--import', 'tsx', '--input-type=module', '-e', script];
  expect((await runProgram(process.execPath, args, { timeoutMs: 60_000 })).code).toBeNull();
  for (const name of ['first', 'second']) {
    const pid = Number(await readFile(join(folder, name), 'utf8'));
    expect(pid).toBeGreaterThan(0);
    await vi.waitFor(() => expect(isRunning(pid)).toBe(false));
  }
});

it('does not wait for what a finished program left behind', async () => {
  // Otherwise it would end at its time limit, and say so.
  const result = await runProgram('sh', ['-c', 'sleep 600 & echo done'], { timeoutMs: 30_000 });
  expect(result).toEqual({ code: 0, stdout: 'done\n', stderr: '' });
});

it('kills a program that writes too much, and keeps the beginning intact', async () => {
  const result = await runProgram('yes', ['æø'], { timeoutMs: 60_000, maxOutputBytes: 1_002 });
  expect(result.reason).toBe('output');
  expect(result.stdout).toBe(`${'æø\n'.repeat(200)}æ`);
  const unlimited = await runProgram('yes', [], { timeoutMs: 60_000, maxOutputBytes: Infinity });
  expect(unlimited.reason).toBe('output');
});

it('kills a program when it is no longer wanted', async () => {
  const abort = new AbortController();
  const options = { timeoutMs: 60_000, signal: abort.signal };
  const run = runProgram('sleep', ['30'], options);
  abort.abort();
  expect(await run).toMatchObject({ code: null, reason: 'aborted' });
  expect(await runProgram('sleep', ['30'], options)).toMatchObject({ reason: 'aborted' });
});

it('passes on whole lines until there are enough', async () => {
  const lines: string[] = [];
  const all = await runProgram(
    process.execPath,
    node('process.stdout.write(Buffer.from("å\\n\\nbæ")); setTimeout(() => console.log("r"), 50)'),
    { timeoutMs: 60_000, onLine: (line) => void lines.push(line) },
  );
  expect([lines, all]).toEqual([['å', '', 'bær'], { code: 0, stdout: '', stderr: '' }]);

  const some: string[] = [];
  const stopped = await runProgram('yes', [], {
    timeoutMs: 60_000,
    onLine: (line) => some.push(line) < 10,
  });
  expect([some.length, stopped.reason]).toEqual([10, 'output']);
});

it('keeps keys and misleading variables from other programs', () => {
  const own = { PATH: '/bin', HOME: '/home/zarn', OPENAI_API_KEY: 'k', GIT_DIR: '/x', LC_ALL: 'C' };
  expect(childEnvironment(own, { EXTRA: '1' })).toEqual({
    PATH: '/bin',
    HOME: '/home/zarn',
    LC_ALL: 'C',
    EXTRA: '1',
  });
});

it('withholds only secrets from programs that show a window', () => {
  const desktop = {
    DBUS_SESSION_BUS_ADDRESS: 'unix:path=/run/bus',
    GNOME_KEYRING_CONTROL: '/run/keyring',
    HTTPS_PROXY: 'http://proxy',
    PWD: '/home/zarn',
    SSH_AUTH_SOCK: '/run/ssh',
    XAUTHORITY: '/run/x',
  };
  const secrets = {
    AWS_ACCESS_KEY_ID: 'k',
    CLAUDE_API_KEY: 'k',
    DB_PASSWORD: 'p',
    GITHUB_PAT: 't',
    GOOGLE_APPLICATION_CREDENTIALS: '/c.json',
    KELVO_SLACK_XOXC: 'x',
    SLACK_CLIENT_SECRET: 's',
    npm_config__authToken: 't',
  };
  expect(environmentWithoutSecrets({ ...desktop, ...secrets })).toEqual(desktop);
});
