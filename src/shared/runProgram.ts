import { type ChildProcess, spawn } from 'node:child_process';
import { StringDecoder } from 'node:string_decoder';

import { childEnvironment } from './childEnvironment.ts';
import { endWithThisProgram } from './endWithThisProgram.ts';
import { clampTimerMs, type Env } from './env.ts';

export interface ProgramOptions {
  readonly cwd?: string | undefined;
  /** The whole environment; `childEnvironment()` unless given. */
  readonly env?: Env | undefined;
  readonly timeoutMs: number;
  /** Both streams together; the program ends when it writes more. 16 MB unless given. */
  readonly maxOutputBytes?: number | undefined;
  readonly signal?: AbortSignal | undefined;
  /**
   * Takes each line of the output as it comes; `stdout` stays empty then. The program ends when this
   * returns false.
   */
  readonly onLine?: ((line: string) => boolean | void) | undefined;
  /** These take the output as it comes; `stdout` or `stderr` stays empty then. */
  readonly onStdout?: ((bytes: Buffer) => void) | undefined;
  readonly onStderr?: ((bytes: Buffer) => void) | undefined;
  /**
   * Ends the program also when this one is killed: its time limit and its signal are gone then. Costs
   * another small process.
   */
  readonly endsWithUs?: boolean | undefined;
  /** How long the program may tidy up after it was told to end; 2 seconds unless given. */
  readonly graceMs?: number | undefined;
}

export interface ProgramResult {
  /** None when the program ended by a signal or never started. */
  readonly code: number | null;
  /** What came until the end, or until the program was ended. */
  readonly stdout: string;
  /** For a program that couldn't be started: why. */
  readonly stderr: string;
  /**
   * Why the program didn't end by itself. `output`: it wrote more than was wanted; `missing`: it
   * couldn't be started.
   */
  readonly reason?: 'timeout' | 'output' | 'aborted' | 'missing';
}

const MAX_OUTPUT_BYTES = 16 * 1024 * 1024;
const GRACE_MS = 2_000;
/** How long what it left running may keep its output open. */
const DRAIN_MS = 1_000;

const hasGroups = process.platform !== 'win32';
/** Groups of their own don't end with this process by themselves. */
const running = new Set<ChildProcess>();
process.once('exit', () => running.forEach((child) => endGroup(child, 'SIGKILL')));

/**
 * Runs a program to its end, without a shell. Never rejects. Whatever the program started goes with
 * it, at the time limit as at its own end.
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
      stdio: ['ignore', 'pipe', 'pipe'],
      // A group of its own, so that it can be ended with everything that it starts.
      detached: hasGroups,
      windowsHide: true,
    });
  } catch (error) {
    return Promise.resolve({ code: null, stdout: '', stderr: String(error), reason: 'missing' });
  }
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
    const watcher = options.endsWithUs && child.pid ? endWithThisProgram(-child.pid) : undefined;

    let room = options.maxOutputBytes ?? MAX_OUTPUT_BYTES;
    const withinLimit = (take: (bytes: Buffer) => void) => (bytes: Buffer) => {
      if (reason) return;
      take(bytes.length > room ? bytes.subarray(0, room) : bytes);
      room -= bytes.length;
      if (room < 0) end('output');
    };
    const stdout: Buffer[] = [];
    const stderr: Buffer[] = [];
    const lines = options.onLine && splitLines(options.onLine, () => end('output'));
    const takeStdout = lines?.take ?? options.onStdout ?? ((bytes) => stdout.push(bytes));
    const takeStderr = options.onStderr ?? ((bytes) => stderr.push(bytes));
    child.stdout?.on('data', withinLimit(takeStdout));
    child.stderr?.on('data', withinLimit(takeStderr));

    child.once('error', (error) => {
      if (child.pid !== undefined) return;
      reason = 'missing';
      startFailure = String(error);
    });
    child.once('exit', () => {
      running.delete(child);
      watcher?.kill('SIGKILL');
      endGroup(child, 'SIGKILL');
      // What got away from the group may hold the output open; what is written already is read first.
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

/** Cuts the output into lines; the last one may lack its line feed. */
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

/** A character that was cut in two at the limit is left out. */
function decode(chunks: readonly Buffer[]): string {
  return new StringDecoder('utf8').write(Buffer.concat(chunks));
}

function endGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return;
  try {
    if (hasGroups) process.kill(-child.pid, signal);
    else child.kill(signal);
  } catch {
    // All of it has ended already.
  }
}
