/*
 * Exercises one long-lived shell through its public calls, with real processes and real files.
 * Each test gets a new folder that is both the working directory and `TMPDIR`, so a plain `ls`
 * shows whatever a script or its saved input has left behind. Scripts in a test share a shell
 * until something stops it, which is how leaks from one to the next come to light.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout } from 'node:timers/promises';

import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';

import { isDiskFull } from '../../../shared/diskFull.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import { isRunning } from '../../../shared/testProcess.ts';
import { createOpenShell, type OpenShell } from './openShell.ts';

let folder: string;
let shell: OpenShell;
beforeEach(() => {
  folder = newTestFolder();
  const env = { PATH: process.env['PATH']!, TMPDIR: folder };
  // With an empty launcher, the shell starts directly, without a sandbox around it.
  shell = createOpenShell({ launcher: [], cwd: folder, env });
  onTestFinished(() => shell.close());
});
const run = async (...args: Parameters<OpenShell['run']>) => {
  const { code, stdout, stderr } = await shell.run(...args);
  return [code, String(stdout), stderr];
};

test('no script changes the next one, whatever it does to its own shell', async () => {
  // At 34 bytes times 50,000, this is 1.7 MB, far over the limit for short input, so it goes
  // through a file in `TMPDIR`. Any part left unread would run as a command and print.
  const input = 'echo input was taken for a script\0'.repeat(50_000);
  // Exit codes keep only their low eight bits: 300 - 256 = 44. The second script shows that `x`,
  // the folder and the redirection of the first are gone.
  const scripts: (readonly [string, readonly unknown[]])[] = [
    ['cd /; x=1; exec 1>&2; set -e; false', [1, '', '']],
    ['echo "x$x"; pwd', [0, `x\n${folder}\n`, '']],
    ['head -c 4', [0, 'echo', '']],
    ['exit 300', [44, '', '']],
    // Bash warns of it, and dash doesn't.
    ['cat <<END\nan open document\n', [0, 'an open document\n', expect.any(String)]],
    ['if then (', [2, '', expect.stringMatching(/syntax error/i)]],
    ['printf "%s" "$#" "$@"', [0, '0', '']],
  ];
  for (const [script, result] of scripts) {
    expect(await run(script, { input }), script).toEqual(result);
  }
  expect(await run('ls')).toEqual([0, '', '']);
});

test('short input arrives as it is, and nobody has to read it', async () => {
  // The input with a NUL takes the way through a file, however short; the others are piped from
  // `printf`.
  for (const input of ["%s \\n ' å\n\n", 'a\0b', '\u0001\u007F', '-n', 'x'.repeat(5_000)]) {
    expect(await run('cat; exit 3', { input })).toEqual([3, input, '']);
    expect(await run('exit 4', { input })).toEqual([4, '', '']);
  }
});

test.skipIf(!existsSync('/dev/full'))('a full disk is recognised as one', async () => {
  const { code, stderr } = await shell.run('printf %s text > /dev/full');
  expect([code, isDiskFull(stderr)]).toEqual([1, true]);
});

test('no argument can be taken for a script', async () => {
  // The NUL is refused before anything is sent to the shell.
  await expect(run('echo "$1"', { args: ['a\0touch planted\0'] })).rejects.toThrow('NUL');
  expect(await run('ls; echo "$1"', { args: ["$(touch planted)'`"] })).toEqual([
    0,
    "$(touch planted)'`\n",
    '',
  ]);
  expect(await run('ls')).toEqual([0, '', '']);
});

test('scripts run in turn, and output waits until it is taken', async () => {
  const end = join(folder, 'end');
  let length = 0;
  const large = run('head -c 5000000 /dev/zero; touch end', {
    async onStdout(bytes) {
      // Five megabytes don't fit into the buffers on the way, so `head` blocks and `touch` can't
      // run yet.
      if (length === 0) {
        await setTimeout(50);
        expect(existsSync(end)).toBe(false);
      }
      length += bytes.length;
    },
  });
  // Queued while the large script is still running, so seeing `end` proves that it waited.
  expect(await run('ls')).toEqual([0, 'end\n', '']);
  expect([await large, length]).toEqual([[0, '', ''], 5_000_000]);
});

test('a shell that was stopped is replaced, and what it started ends', async () => {
  const stop = new AbortController();
  const wait = 'echo started; sleep 600';
  // In a subshell, `$$` is still the outer shell, so `kill` hits the shell itself. The first row
  // also expects what was on stderr after the reason.
  const stopped: readonly (readonly [string, ...Parameters<OpenShell['run']>])[] = [
    ['took too long. why', 'echo why >&2; sleep 600', { timeoutMs: 500 }],
    ['was stopped', wait, { signal: stop.signal, onStdout: () => stop.abort() }],
    ['ended', 'kill -9 $$'],
    ['printed too much', 'yes'],
    [
      'The disk is full',
      wait,
      {
        onStdout() {
          throw new Error('The disk is full');
        },
      },
    ],
  ];
  for (const [why, ...script] of stopped) {
    // Starts a new shell after each round, with a background process in its group.
    const [, pid] = await run('sleep 600 > /dev/null 2>&1 & echo $!');
    expect(isRunning(Number(pid))).toBe(true);
    await expect(run(...script)).rejects.toThrow(why);
    await vi.waitFor(() => expect(isRunning(Number(pid))).toBe(false));
  }
  shell.close();
  await expect(run('echo again')).rejects.toThrow('was stopped');
});
