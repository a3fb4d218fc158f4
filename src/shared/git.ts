import { childEnvironment } from './childEnvironment.ts';
import { type ProgramOptions, type ProgramResult, runProgram } from './runProgram.ts';

interface GitOptions extends Omit<ProgramOptions, 'cwd' | 'env' | 'timeoutMs'> {
  /** Variables in addition to the usual ones. */
  readonly env?: Readonly<Record<string, string>>;
  /** Defaults to 30 seconds. */
  readonly timeoutMs?: number;
}

const GIT_ENVIRONMENT = {
  // Takes paths literally, never as patterns: `app/[id]/page.tsx` must not match `app/i/page.tsx`.
  GIT_LITERAL_PATHSPECS: '1',
  // Reading a repository must not get in the way of the engineer's own git.
  GIT_OPTIONAL_LOCKS: '0',
  // Nobody could answer.
  GIT_TERMINAL_PROMPT: '0',
  // Failures are recognised by git's English messages.
  LC_ALL: 'C',
};

/** Returns the whole environment in which git runs. */
export const gitEnvironment = (added: Readonly<Record<string, string>> = {}) =>
  childEnvironment(process.env, { ...GIT_ENVIRONMENT, ...added });

/** Runs git in a folder. Never rejects. */
export function runGit(
  folder: string,
  args: readonly string[],
  { env, timeoutMs = 30_000, ...options }: GitOptions = {},
): Promise<ProgramResult> {
  return runProgram('git', args, {
    ...options,
    cwd: folder,
    env: gitEnvironment(env),
    timeoutMs,
  });
}

/** Returns what git prints. Rejects with git's own message if it fails or is ended. */
export async function gitOutput(
  folder: string,
  args: readonly string[],
  options?: GitOptions,
): Promise<string> {
  return outputOfGit(await runGit(folder, args, options));
}

/** Returns what git has printed. Throws git's own message if it failed or was ended. */
export function outputOfGit({ code, stdout, stderr, reason }: ProgramResult): string {
  if (code === 0 && !reason) return stdout;
  const words = stderr.trim() || `git ended with code ${code}`;
  throw new Error(reason && reason !== 'missing' ? `git was stopped (${reason}): ${words}` : words);
}
