import { envText } from './env.ts';
import { runProgram } from './runProgram.ts';

const START = '__KELVO_PATH__';
const END = '__END__';

let ofEngineer: Promise<string | undefined> | undefined;

/**
 * Returns the search path of the engineer's terminal, which a program started from the Dock doesn't get.
 * It is read once. Returns undefined if it can't be read.
 */
export const terminalPath = (): Promise<string | undefined> =>
  (ofEngineer ??= loginShellPath(envText(process.env, 'SHELL') ?? '/bin/zsh'));

export async function loginShellPath(shell: string): Promise<string | undefined> {
  const command = `printf '${START}%s${END}' "$PATH"`;
  const { stdout } = await runProgram(shell, ['-lic', command], { timeoutMs: 10_000 });
  // Start-up files may print anything before and after it.
  const [, afterStart = ''] = stdout.split(START, 2);
  const at = afterStart.indexOf(END);
  return afterStart.slice(0, Math.max(at, 0)) || undefined;
}
