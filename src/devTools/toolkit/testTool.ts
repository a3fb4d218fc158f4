import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { onTestFinished } from 'vitest';

import { buildScripts } from '../../../scripts/build.ts';
import { LISTENER_VARIABLE } from '../../../standins/sampleMeeting/playInStep.ts';
import { SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { childEnvironment } from '../../shared/childEnvironment.ts';
import { runProgram } from '../../shared/runProgram.ts';

const PROJECT = join(import.meta.dirname, '../../..');

/** Scripts that are preloaded into a tool if its environment contains the variable. */
const PRELOADS = {
  [SERVICES_VARIABLE]: 'standins/services/leadSampleRequests.ts',
  [LISTENER_VARIABLE]: 'standins/sampleMeeting/playInStep.ts',
};

/** Only a tool that hangs gets this far. The limit is shorter than that of its test. */
const TIME_LIMIT_MS = 500_000;

type Variables = Readonly<Record<string, string>>;

/**
 * For tests: runs a developers' tool to its end. `tool` is its path from `commands/`, without the
 * extension. Arguments may be a single string, separated by spaces.
 */
export async function runTool(
  tool: string,
  args: string | readonly string[],
  env: Variables,
  cwd?: string,
) {
  const { script, remove } = await buildTool(tool, env);
  const words = typeof args === 'string' ? args.split(' ').filter((arg) => arg !== '') : args;
  const { code, stdout, stderr } = await runProgram(process.execPath, [...script, ...words], {
    cwd,
    timeoutMs: TIME_LIMIT_MS,
    env: childEnvironment(process.env, env),
  });
  await remove();
  return { code, stdout, stderr };
}

/** For tests: starts a tool, which ends with the test at the latest. */
export async function startTool(
  tool: string,
  args: readonly string[],
  env: Variables,
): Promise<ChildProcessWithoutNullStreams> {
  const { script, remove } = await buildTool(tool, env);
  const child = spawn(process.execPath, [...script, ...args], {
    env: childEnvironment(process.env, env),
  });
  onTestFinished(async () => {
    child.kill('SIGKILL');
    await remove();
  });
  return child;
}

/** Returns the arguments with which Node starts the tool, and a function that deletes what was built. */
async function buildTool(tool: string, env: Variables) {
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-tool-'));
  const preloads = Object.entries(PRELOADS).filter(([variable]) => Object.hasOwn(env, variable));
  await buildScripts(folder, {
    tool: join(PROJECT, 'src/devTools/commands', `${tool}.ts`),
    ...Object.fromEntries(preloads.map(([name, source]) => [name, join(PROJECT, source)])),
  });
  const script = [
    ...preloads.flatMap(([name]) => ['--import', join(folder, `${name}.js`)]),
    join(folder, 'tool.js'),
  ];
  return { script, remove: () => rm(folder, { recursive: true, force: true }) };
}
