import { childEnvironment } from './childEnvironment.ts';
import { type ProgramOptions, type ProgramResult, runProgram } from './runProgram.ts';

export interface GitOptions extends Omit<ProgramOptions, 'cwd' | 'env' | 'timeoutMs'> {
  /** Variables beside the usual ones. */
  readonly env?: Readonly<Record<string, string>>;
  /** 30 seconds unless given. */
  readonly timeoutMs?: number;
}

const GIT_ENVIRONMENT = {
  // A path is a name, never a pattern: `app/[id]/page.tsx` must not match `app/i/page.tsx`.
  GIT_LITERAL_PATHSPECS: '1',
  // Looking at a repository must not get in the way of the engineer's own git.
  GIT_OPTIONAL_LOCKS: '0',
  // Nobody could answer.
  GIT_TERMINAL_PROMPT: '0',
  // Failures are told apart by git's English words.
  LC_ALL: 'C',
};

/** Runs git in a folder. Never rejects. */
export function runGit(
  folder: string,
  args: readonly string[],
  { env, timeoutMs = 30_000, ...options }: GitOptions = {},
): Promise<ProgramResult> {
  return runProgram('git', args, {
    ...options,
    cwd: folder,
    env: childEnvironment(process.env, { ...GIT_ENVIRONMENT, ...env }),
    timeoutMs,
  });
}

/** What git prints. Rejects with git's own words when it fails or is ended. */
export async function gitOutput(
  folder: string,
  args: readonly string[],
  options?: GitOptions,
): Promise<string> {
  const { code, stdout, stderr, reason } = await runGit(folder, args, options);
  if (code === 0 && !reason) return stdout;
  const words = stderr.trim() || `git ended with code ${code}`;
  throw new Error(reason && reason !== 'missing' ? `git was ended (${reason}): ${words}` : words);
}
