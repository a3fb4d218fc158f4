import { runProgram } from '../../../shared/runProgram.ts';
import { unpackedPath } from '../../../shared/unpackedPath.ts';

const TIMEOUT_MS = 30_000;

export class RipgrepError extends Error {
  /** Null if it was killed or couldn't be started. */
  readonly exitCode: number | null;

  constructor(exitCode: number | null, words: string) {
    super(`ripgrep exited with code ${exitCode}: ${words}`);
    this.exitCode = exitCode;
  }
}

/**
 * Returns the lines that ripgrep prints when it runs in the folder, at most `maxLines`. Skips files
 * that can't be read. Rejects for invalid arguments and at the time limit.
 */
export async function runRipgrep(
  folder: string,
  args: readonly string[],
  maxLines: number,
): Promise<string[]> {
  // If the package has no program for this platform, it throws when it is loaded.
  const { rgPath } = await import('@vscode/ripgrep');
  const lines: string[] = [];
  const { code, stderr, reason } = await runProgram(
    unpackedPath(rgPath),
    // The engineer's own settings could lead it out of the folder. Without messages about single files,
    // the only thing it reports is why it can't search at all.
    ['--no-config', '--no-messages', ...args],
    {
      cwd: folder,
      timeoutMs: TIMEOUT_MS,
      onLine(line) {
        if (line !== '') lines.push(line.replace(/^\.\//, ''));
        return lines.length < maxLines;
      },
    },
  );
  const hasSearched = code === 0 || code === 1 || (code === 2 && stderr === '');
  if (reason === 'output' || (hasSearched && !reason)) return lines;
  throw new RipgrepError(code, reason === 'timeout' ? 'timeout' : stderr);
}
