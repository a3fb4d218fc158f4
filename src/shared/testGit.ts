import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import type { Readable } from 'node:stream';

import { gitEnvironment } from './git.ts';
import { createQueue } from './queue.ts';
import { shellWord } from './shellWord.ts';

const LIMIT_MS = 30_000;

const inTurn = createQueue();
let shell: ReturnType<typeof startShell> | undefined;

/** Starts a shell that runs what it reads, and ends with this process. */
function startShell() {
  const started = spawn('/bin/sh', { detached: true, env: {} });
  started.stdout.setEncoding('utf8');
  started.stderr.setEncoding('utf8');
  return started;
}

/**
 * Does what `gitOutput` does, for the tests' own use of git. One small shell starts all their commands,
 * because a start from the process of the tests, which is large, takes longer than most of what git does.
 */
export const testGit = (
  folder: string,
  args: readonly string[],
  { env }: { readonly env?: Readonly<Record<string, string>> } = {},
): Promise<string> =>
  inTurn(async () => {
    const { pid, stdin, stdout, stderr } = (shell ??= startShell());
    const variables = Object.entries(gitEnvironment(env)).map(
      ([name, value]) => `${name}=${shellWord(value)}`,
    );
    const command = [...variables, 'git', ...args.map(shellWord)].join(' ');
    const end = randomUUID();
    stdin.write(
      `cd ${shellWord(folder)} && ${command} < /dev/null; printf '%03d${end}' $? >&2; printf ${end}\n`,
    );
    const limit = setTimeout(() => {
      shell = undefined;
      process.kill(-pid!, 'SIGKILL');
    }, LIMIT_MS);
    try {
      const [output, words] = await Promise.all([readUntil(end, stdout), readUntil(end, stderr)]);
      const [code, message] = [Number(words.slice(-3)), words.slice(0, -3).trim()];
      if (code === 0) return output;
      throw new Error(message || `git ended with code ${code}`);
    } finally {
      clearTimeout(limit);
    }
  });

async function readUntil(end: string, stream: Readable): Promise<string> {
  let text = '';
  for await (const more of stream.iterator({ destroyOnReturn: false })) {
    text += more;
    if (text.endsWith(end)) return text.slice(0, -end.length);
  }
  throw new Error('git was stopped because it took too long');
}
