import { type ChildProcess, spawn } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';

import { childEnvironment } from './childEnvironment.ts';
import { endWithThisProgram } from './endWithThisProgram.ts';
import { clampTimerMs, type Env } from './env.ts';

export interface ProgramOptions {
  readonly cwd?: string | undefined;
  /** The whole environment. Defaults to `childEnvironment()`. */
  readonly env?: Env | undefined;
  readonly timeoutMs: number;
  /**
   * The limit for both streams together; the program is killed if it writes more. Defaults to 16 MB.
   */
  readonly maxOutputBytes?: number | undefined;
  readonly signal?: AbortSignal | undefined;
  /** What the program reads, maybe later. Defaults to nothing. */
  readonly input?: string | Buffer | Promise<string> | undefined;
  /**
   * Receives each line of the output as it arrives; `stdout` then stays empty. If it returns false, the
   * program is killed.
   */
  readonly onLine?: ((line: string) => boolean | void) | undefined;
  /** These receive the output as it arrives; `stdout` or `stderr` then stays empty. */
  readonly onStdout?: ((bytes: Buffer) => void) | undefined;
  readonly onStderr?: ((bytes: Buffer) => void) | undefined;
  /**
   * Whether the program is also killed if this one is, since nothing would enforce its time limit then.
   */
  readonly endsWithUs?: boolean | undefined;
  /** How long the program may take to clean up after the signal to end. Defaults to 2 seconds. */
  readonly graceMs?: number | undefined;
}

export interface ProgramResult {
  /** Null if a signal ended the program, or if it never started. */
  readonly code: number | null;
  /** Everything written until the end, or until the program was killed. */
  readonly stdout: string;
  /** If the program couldn't be started, this says why. */
  readonly stderr: string;
  /**
   * Why the program was stopped or didn't start. `output`: it wrote more than allowed. `missing`: it
   * couldn't be started.
   */
  readonly reason?: 'timeout' | 'output' | 'aborted' | 'missing';
}

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
/** Whatever the limit, what isn't passed on has to fit into a text, or this program would crash. */
const MAX_KEPT_BYTES = 256 * 1024 * 1024;
const GRACE_MS = 2_000;
/** How long processes that it left running may keep its output open. */
const DRAIN_MS = 1_000;

const hasGroups = process.platform !== 'win32';
/** Processes in separate groups don't end automatically with this one. */
const running = new Set<ChildProcess>();
process.once('exit', () => running.forEach((child) => endGroup(child, 'SIGKILL')));

/**
 * Runs a program to its end, without a shell. Never rejects. Anything that the program started ends
 * with it, whether at the time limit or at its own end.
 */
export function runProgram(
  command: string,
  args: readonly string[],
  options: ProgramOptions,
): Promise<ProgramResult> {
  if (options.signal?.aborted) {
    return Promise.resolve({ code: null, stdout: '', stderr: '', reason: 'aborted' });
  }
  let child: ChildProcess;
  try {
    child = spawn(command, args, {
      cwd: options.cwd,
      env: options.env ?? childEnvironment(),
      stdio: [options.input === undefined ? 'ignore' : 'pipe', 'pipe', 'pipe'],
      // In a separate group, so that it can be killed with everything that it starts.
      detached: hasGroups,
      windowsHide: true,
    });
  } catch (error) {
    return Promise.resolve({ code: null, stdout: '', stderr: String(error), reason: 'missing' });
  }
  // A program may end without reading everything.
  const stdin = child.stdin?.on('error', () => undefined);
  if (options.input instanceof Promise) void options.input.then((input) => stdin?.end(input));
  else stdin?.end(options.input);
  const { graceMs = GRACE_MS } = options;
  return new Promise((resolve) => {
    let reason: ProgramResult['reason'];
    let startFailure = '';
    let killTimer: NodeJS.Timeout | undefined;

    const closeStreams = () => {
      child.stdout?.destroy();
      child.stderr?.destroy();
    };
    const end = (why: NonNullable<ProgramResult['reason']>) => {
      if (reason) return;
      reason = why;
      if (graceMs > 0) endGroup(child, 'SIGTERM');
      killTimer = setTimeout(() => {
        endGroup(child, 'SIGKILL');
        closeStreams();
      }, graceMs);
    };
    const abort = () => end('aborted');
    const timeLimit = setTimeout(() => end('timeout'), clampTimerMs(options.timeoutMs));
    options.signal?.addEventListener('abort', abort, { once: true });
    running.add(child);
    const release = options.endsWithUs && child.pid ? endWithThisProgram(-child.pid) : undefined;

    let room = options.maxOutputBytes ?? MAX_OUTPUT_BYTES;
    const withinLimit = (take: (bytes: Buffer) => void) => (bytes: Buffer) => {
      if (reason) return;
      take(bytes.length > room ? bytes.subarray(0, room) : bytes);
      room -= bytes.length;
      if (room < 0) end('output');
    };
    let keptBytes = 0;
    const keepIn = (parts: Buffer[]) => (bytes: Buffer) => {
      keptBytes += bytes.length;
      if (keptBytes > MAX_KEPT_BYTES) end('output');
      else parts.push(bytes);
    };
    const stdout: Buffer[] = [];
    const stderr: Buffer[] = [];
    const lines = options.onLine && splitLines(options.onLine, () => end('output'));
    const takeStdout = lines?.take ?? options.onStdout ?? keepIn(stdout);
    const takeStderr = options.onStderr ?? keepIn(stderr);
    child.stdout?.on('data', withinLimit(takeStdout));
    child.stderr?.on('data', withinLimit(takeStderr));

    child.once('error', (error) => {
      if (child.pid !== undefined) return;
      reason = 'missing';
      startFailure = String(error);
    });
    child.once('exit', () => {
      running.delete(child);
      endGroup(child, 'SIGKILL');
      release?.();
      // A process that left the group may keep the output open. What has already been written is read
      // first.
      killTimer ??= setTimeout(() => setImmediate(closeStreams), DRAIN_MS);
    });
    child.once('close', (code) => {
      running.delete(child);
      clearTimeout(timeLimit);
      clearTimeout(killTimer);
      options.signal?.removeEventListener('abort', abort);
      if (!reason) lines?.finish();
      resolve({
        code: reason === 'missing' ? null : code,
        stdout: decode(stdout),
        stderr: startFailure || decode(stderr),
        ...(reason && { reason }),
      });
    });
  });
}

/** Splits the output into lines. The last one may lack its line feed. */
function splitLines(onLine: (line: string) => boolean | void, stop: () => void) {
  const decoder = new StringDecoder('utf8');
  let rest = '';
  let isStopped = false;
  const give = (line: string) => {
    if (isStopped || onLine(line) !== false) return;
    isStopped = true;
    stop();
  };
  return {
    take(bytes: Buffer) {
      const parts = decoder.write(bytes).split('\n');
      parts[0] = rest + parts[0];
      rest = parts.pop() ?? '';
      parts.forEach(give);
    },
    finish() {
      if (rest) give(rest);
    },
  };
}

/** Leaves out a character that the limit cut in two. */
function decode(chunks: readonly Buffer[]): string {
  const decoder = new StringDecoder('utf8');
  return chunks.reduce((text, bytes) => text + decoder.write(bytes), '');
}

function endGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  try {
    if (hasGroups) process.kill(-child.pid, signal);
    else child.kill(signal);
  } catch {
    // Everything in it has already ended.
  }
}
