/** A shell that stays open, because starting a sandbox takes much longer than most of what git does. */
import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { Readable, Writable } from 'node:stream';

import { endWithThisProgram } from '../../../shared/endWithThisProgram.ts';
import { clampTimerMs } from '../../../shared/env.ts';
import { createQueue } from '../../../shared/queue.ts';
import { shellWord } from '../../../shared/shellWord.ts';

export interface ScriptOptions {
  /** The script's `$1`, `$2` and so on. */
  readonly args?: readonly string[];
  readonly env?: Readonly<Record<string, string>>;
  /** Defaults to nothing. */
  readonly input?: string | Buffer;
  /**
   * Receives the output as it arrives; `stdout` then stays empty. The script waits while a returned
   * promise is pending.
   */
  readonly onStdout?: (bytes: Buffer) => void | Promise<void>;
  /** Defaults to 15 minutes. */
  readonly timeoutMs?: number;
  readonly signal?: AbortSignal;
}

export interface ScriptResult {
  readonly code: number;
  readonly stdout: Buffer;
  /** Only its beginning if it is very long. */
  readonly stderr: string;
}

export interface OpenShell {
  /**
   * Runs one script after the other, each in a process of its own. Rejects if the shell can't be started
   * or was stopped, for example at the time limit or after 64 MB of output. The next call then starts
   * another one.
   */
  run(script: string, options?: ScriptOptions): Promise<ScriptResult>;
  /** Ends the shell and what it has started. No other script runs. */
  close(): void;
}

export interface ShellStart {
  /** What comes before the shell on the command line, such as the sandbox. */
  readonly launcher: readonly string[];
  readonly cwd: string;
  /** Its `TMPDIR` takes the input of scripts. */
  readonly env: Readonly<Record<string, string>>;
}

const SCRIPT_MS = 15 * 60_000;
/** What a command has left in its home folder can make git print without end. */
const MAX_STDOUT_BYTES = 64 * 1024 * 1024;
const MAX_STDERR_BYTES = 1024 * 1024;

/**
 * Starts many processes about twice as fast as bash. Where it isn't installed, `sh` is another shell, and
 * bash in its place needs longer to read a script.
 */
export const SHELL = existsSync('/bin/dash') ? '/bin/dash' : '/bin/sh';

/**
 * Runs what comes in on 3, while scripts get their input from 0. Node's pipes are sockets, which a shell
 * can't open as a file, and only from a file or a real pipe does it read more than a byte at a time. The
 * search path may lead to another program called `cat`.
 */
const START = `{ { /bin/cat <&3 2> /dev/null & } | exec ${SHELL} /dev/fd/5 3<&- 5<&0 <&4 4<&-; } 4<&0`;

export function createOpenShell(start: ShellStart): OpenShell {
  const inTurn = createQueue();
  let shell: Shell | undefined;
  let isClosed = false;

  async function run(script: string, options: ScriptOptions): Promise<ScriptResult> {
    const { timeoutMs = SCRIPT_MS, signal } = options;
    if (isClosed || signal?.aborted) throw new Error(STOPPED);
    const words = [script, ...(options.args ?? []), ...Object.values(options.env ?? {})];
    // The shell would take the rest for another script.
    if (words.some((word) => word.includes('\0'))) {
      throw new Error('No argument of a command can contain a NUL.');
    }
    const current = shell?.isOpen() ? shell : (shell = startShell(start));
    let why = 'The shell in the sandbox ended.';
    const stop = (reason: string) => {
      why = reason;
      current.end();
    };
    const abort = () => stop(STOPPED);
    const limit = setTimeout(() => stop('The command took too long.'), clampTimerMs(timeoutMs));
    signal?.addEventListener('abort', abort, { once: true });
    const stdout: Buffer[] = [];
    const stderr: Buffer[] = [];
    let length = 0;
    let room = MAX_STDERR_BYTES;
    const takeStdout = (bytes: Buffer) => {
      length += bytes.length;
      if (length > MAX_STDOUT_BYTES) throw new Error('The command printed too much.');
      stdout.push(bytes);
    };
    // New each time, so nothing that is printed can look like the end.
    const mark = randomUUID();
    try {
      const { text, input } = request(script, options, mark);
      current.send(text, input);
      const [code] = await Promise.all([
        readUntil(mark, current.stdout, options.onStdout ?? takeStdout),
        readUntil(mark, current.stderr, (bytes) => {
          if (room > 0) stderr.push(bytes.subarray(0, room));
          room -= bytes.length;
        }),
      ]);
      const words = Buffer.concat(stderr).toString().replaceAll(UNWRITTEN, DISK_MAY_BE_FULL);
      return { code, stdout: Buffer.concat(stdout), stderr: words };
    } catch (error) {
      // If `onStdout` has failed, the rest of the output is still to come.
      current.end();
      if (!(error instanceof ShellEnded)) throw error;
      throw new Error([why, Buffer.concat(stderr).toString().trim()].filter(Boolean).join(' '));
    } finally {
      clearTimeout(limit);
      signal?.removeEventListener('abort', abort);
    }
  }

  return {
    run: (script, options = {}) => inTurn(() => run(script, options)),
    close() {
      isClosed = true;
      shell?.end();
    },
  };
}

const STOPPED = 'The command was stopped.';

/** All that dash says if it can't write something, whatever the reason. */
const UNWRITTEN = /: I\/O error$/gm;
const DISK_MAY_BE_FULL = ': write error, probably because there is no space left';

type Output = AsyncIterator<Buffer, unknown>;

interface Shell {
  /** Has to wait until the last script has ended. */
  send(script: string, input?: string | Buffer): void;
  readonly stdout: Output;
  readonly stderr: Output;
  isOpen(): boolean;
  end(): void;
}

function startShell({ launcher, cwd, env }: ShellStart): Shell {
  const [command, ...args] = [...launcher, SHELL, '-c', START];
  // In a separate group, so that it can be killed with everything that it starts.
  const child = spawn(command, args, {
    cwd,
    env,
    detached: true,
    stdio: ['pipe', 'pipe', 'pipe', 'pipe'],
  }) as ChildProcessWithoutNullStreams;
  const scripts = child.stdio[3] as Writable;
  const release = child.pid === undefined ? undefined : endWithThisProgram(-child.pid);
  let isOpen = true;
  const end = () => {
    if (!isOpen) return;
    isOpen = false;
    try {
      if (child.pid !== undefined) process.kill(-child.pid, 'SIGKILL');
    } catch {
      // Everything in it has already ended.
    }
    release?.();
    // A process that left the group may keep them open. What has already been written is read first.
    setImmediate(() => [child.stdout, child.stderr].forEach((stream) => stream.destroy()));
  };
  child.once('error', end);
  child.once('exit', end);
  for (const stream of [child.stdin, scripts]) stream.on('error', () => undefined);
  // Nothing that a script starts may read the next one.
  scripts.write('exec 5<&-\n');
  return {
    send(script, input = '') {
      scripts.write(script);
      child.stdin.write(input);
    },
    stdout: outputOf(child.stdout),
    stderr: outputOf(child.stderr),
    isOpen: () => isOpen,
    end,
  };
}

const outputOf = (stream: Readable): Output => stream.iterator() as AsyncIterableIterator<Buffer>;

/** With more, reading it as a part of the script takes longer than starting `head`. */
const SHORT_CHARS = 100_000;

/** Returns what the shell runs for a script, and what it reads meanwhile if the input is long. */
function request(
  script: string,
  options: ScriptOptions,
  mark: string,
): { text: string; input?: string | Buffer } {
  const { args = [], env = {}, input = '' } = options;
  const variables = Object.entries(env).map(([name, value]) => `${name}=${shellWord(value)}`);
  const lines = [
    '(',
    ...(variables.length > 0 ? [`export ${variables.join(' ')}`] : []),
    ['set --', ...args.map(shellWord)].join(' '),
    `eval ${shellWord(script)}`,
    ')',
  ].join('\n');
  const end = `printf '%s%03d\\n' ${mark} $code; printf '%s%03d\\n' ${mark} $code >&2\n`;
  if (input.length === 0) return { text: `${lines} < /dev/null\ncode=$?\n${end}` };
  if (typeof input === 'string' && input.length <= SHORT_CHARS && !input.includes('\0')) {
    return { text: `printf %s ${shellWord(input)} 2> /dev/null | ${lines}\ncode=$?\n${end}` };
  }
  // Through a file, because a script may end without reading everything.
  const file = `"$TMPDIR"/${mark}`;
  // If it went on with a full disk, the rest of the input would be taken for scripts.
  const save = `head -c ${Buffer.byteLength(input)} > ${file} || { rm -f ${file}; exit; }`;
  return { text: `${save}\n${lines} < ${file}\ncode=$?\nrm -f ${file}\n${end}`, input };
}

const CODE_LENGTH = 3;

class ShellEnded extends Error {}

/** Passes on what comes before the mark, and returns the exit code after it. */
async function readUntil(
  mark: string,
  output: Output,
  take: (bytes: Buffer) => void | Promise<void>,
): Promise<number> {
  let rest: Buffer = Buffer.alloc(0);
  for (;;) {
    const next = await output.next().catch(() => undefined);
    if (!next || next.done) {
      await take(rest);
      throw new ShellEnded();
    }
    rest = Buffer.concat([rest, next.value]);
    const at = rest.indexOf(mark);
    const end = at + mark.length;
    if (at >= 0 && rest.length < end + CODE_LENGTH) continue;
    const sure = at >= 0 ? at : rest.length - startLength(mark, rest);
    if (sure > 0) await take(rest.subarray(0, sure));
    if (at >= 0) return Number(rest.subarray(end, end + CODE_LENGTH));
    rest = rest.subarray(sure);
  }
}

/** Returns how many of the last bytes may be the beginning of the mark. */
function startLength(mark: string, bytes: Buffer): number {
  let end = bytes.subarray(-mark.length).toString('latin1');
  while (!mark.startsWith(end)) end = end.slice(1);
  return end.length;
}
