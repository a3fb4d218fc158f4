import { resolve } from 'node:path';

import { childEnvironment } from '../../shared/childEnvironment.ts';
import { runProgram } from '../../shared/runProgram.ts';

/**
 * `NODE_OPTIONS` that redirect a tool's requests with sample keys to the stand-ins. They are URLs
 * because a path may contain spaces.
 */
export const REDIRECT_TO_STANDINS = `--import ${import.meta.resolve('tsx')} --import ${import.meta.resolve('../../../standins/services/leadSampleRequests.ts')}`;

/** Only a tool that hangs gets this far. The limit is shorter than that of its test. */
const TIME_LIMIT_MS = 500_000;

/**
 * For tests: runs a developers' tool as its users do. `tool` is its path from `commands/`, without the
 * extension. Arguments may be a single string, separated by spaces.
 */
export async function runTool(
  tool: string,
  args: string | readonly string[],
  env: Readonly<Record<string, string>>,
  cwd?: string,
) {
  const { code, stdout, stderr } = await runProgram(
    process.execPath,
    [
      '--import',
      import.meta.resolve('tsx'),
      resolve(import.meta.dirname, '../commands', `${tool}.ts`),
      ...(typeof args === 'string' ? args.split(' ').filter((arg) => arg !== '') : args),
    ],
    { cwd, timeoutMs: TIME_LIMIT_MS, env: childEnvironment(process.env, env) },
  );
  return { code, stdout, stderr };
}
