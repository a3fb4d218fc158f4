import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { mkdir, readdir, readFile } from 'node:fs/promises';
import { join, parse } from 'node:path';

import { inject, onTestFinished, vi } from 'vitest';

import { buildScripts } from '../../../scripts/bundles/program.ts';
import { PLAIN_WASM } from '../../../scripts/nodeSwitches.ts';
import { LISTENER_VARIABLE } from '../../../standins/sampleMeeting/playInStep.ts';
import { SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { childEnvironment } from '../../shared/childEnvironment.ts';
import { errorText } from '../../shared/errors.ts';
import { runProgram } from '../../shared/runProgram.ts';
import { replaceFile } from '../../shared/settingsFile.ts';

const COMMANDS = join(import.meta.dirname, '../commands');
const STANDINS = join(import.meta.dirname, '../../../standins');

/** Scripts that are preloaded into a tool if its environment contains the variable. */
const PRELOADS = {
  [SERVICES_VARIABLE]: join(STANDINS, 'services/redirectSampleRequests.ts'),
  [LISTENER_VARIABLE]: join(STANDINS, 'sampleMeeting/playInStep.ts'),
};

/** Only a tool that hangs gets this far. The limit is shorter than that of its test. */
const TIME_LIMIT_MS = 500_000;

/** The folder with all tools. Built, they start several times faster. */
let built: Promise<string> | undefined;

type Variables = Readonly<Record<string, string>>;

/**
 * For tests: runs a developers' tool to its end. `tool` is the name of its file in `commands/`.
 * Arguments may be a single string, separated by spaces.
 */
export async function runTool(
  tool: string,
  args: string | readonly string[],
  env: Variables,
  cwd?: string,
) {
  const words = typeof args === 'string' ? args.split(' ').filter((arg) => arg !== '') : args;
  const { code, stdout, stderr } = await runProgram(
    process.execPath,
    [...(await scriptOf(tool, env)), ...words],
    { cwd, timeoutMs: TIME_LIMIT_MS, env: childEnvironment(process.env, env) },
  );
  return { code, stdout, stderr };
}

/** For tests: starts a tool, which ends with the test at the latest. */
export async function startTool(
  tool: string,
  args: readonly string[],
  env: Variables,
): Promise<ChildProcessWithoutNullStreams> {
  const child = spawn(process.execPath, [...(await scriptOf(tool, env)), ...args], {
    env: childEnvironment(process.env, env),
  });
  onTestFinished(() => void child.kill('SIGKILL'));
  return child;
}

/** Returns the arguments with which Node starts the tool. */
async function scriptOf(tool: string, env: Variables): Promise<string[]> {
  const folder = await (built ??= buildTools());
  const preloads = Object.keys(PRELOADS).filter((variable) => Object.hasOwn(env, variable));
  return [
    PLAIN_WASM,
    ...preloads.flatMap((variable) => ['--import', join(folder, `${variable}.js`)]),
    join(folder, `${tool}.js`),
  ];
}

/** Builds all tools, or waits for the worker that does: one is enough for the whole run. */
async function buildTools(): Promise<string> {
  const folder = join(inject('buildFolder'), 'tools');
  const outcome = join(folder, 'outcome.txt');
  const isFirst = await mkdir(folder).then(
    () => true,
    () => false,
  );
  if (isFirst) {
    const names = (await readdir(COMMANDS)).filter((name) => /(?<!\.test)\.ts$/.test(name));
    const failure = await buildScripts(folder, {
      ...Object.fromEntries(names.map((name) => [parse(name).name, join(COMMANDS, name)])),
      ...PRELOADS,
    }).then(() => '', errorText);
    await replaceFile(outcome, failure);
  }
  const failure = await vi.waitFor(() => readFile(outcome, 'utf8'));
  if (failure) throw new Error(failure);
  return folder;
}
