import { resolve } from 'node:path';

import { childEnvironment } from '../../shared/childEnvironment.ts';
import { runProgram } from '../../shared/runProgram.ts';

/** `NODE_OPTIONS` that lead a tool's sample keys to the stand-ins. They are addresses: a path may have blanks. */
export const LEAD_TO_STANDINS = `--import ${import.meta.resolve('tsx')} --import ${import.meta.resolve('../../../standins/services/leadSampleRequests.ts')}`;

/** Only a tool that hangs gets there, and it ends before its test does. */
const TIME_LIMIT_MS = 500_000;

/**
 * For tests: a developers' tool as its users start it, by its path unless it lies in `commands/`.
 * Arguments may be one text, parted by blanks.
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
