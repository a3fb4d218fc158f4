/*
 * Checks which variables the agent's child receives, and that neither it nor its folder outlives
 * the program that started it. The first test builds the environment and ends without spawning
 * anything. The second needs a real program to die, so it runs PROGRAM in a separate Node process,
 * reads the child's id and folder from its one line of output, and then stops it.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { createInterface } from 'node:readline';

import { expect, test, vi } from 'vitest';

import { isRunning } from '../../shared/testProcess.ts';
import { prepareAgentProcess } from './agentProcess.ts';

test('the child gets the network’s settings, but nothing personal', async () => {
  const { env, end } = await prepareAgentProcess('the-key', {
    PATH: '/bin',
    HOME: '/home/anna',
    https_proxy: 'http://proxy',
    ANTHROPIC_AUTH_TOKEN: 'of-the-shell',
    GITHUB_TOKEN: 'secret',
  });
  await end();
  expect(env).toMatchObject({
    PATH: '/bin',
    https_proxy: 'http://proxy',
    ANTHROPIC_API_KEY: 'the-key',
  });
  // Searches the whole serialised environment, so a personal value would be caught under any name.
  // HOME is still set, but to the new folder.
  expect(JSON.stringify(env)).not.toMatch(/anna|of-the-shell|secret/);
});

/** Starts a child that would run for a minute, and prints its process id. */
const PROGRAM = `
  import { prepareAgentProcess } from ${JSON.stringify(join(import.meta.dirname, 'agentProcess.ts'))};
  const agent = await prepareAgentProcess('k');
  const child = agent.spawn({ command: 'sleep', args: ['60'], env: agent.env, signal: undefined });
  console.log(child.pid + ' ' + agent.folder);
  process.stdin.on('data', () => process.exit());
`;

test.each([
  ['is killed', (program: ReturnType<typeof spawn>) => void program.kill('SIGKILL')],
  ['ends', (program: ReturnType<typeof spawn>) => void program.stdin?.write('end')],
])('a child and its folder are gone after the program %s', async (_name, stop) => {
  const args = ['--import', 'tsx', '--input-type=module', '-e', PROGRAM];
  const program = spawn(process.execPath, args, { stdio: ['pipe', 'pipe', 'inherit'] });
  const [line] = (await once(createInterface(program.stdout), 'line')) as [string];
  const [pid = '', folder = ''] = line.split(' ');
  const isLeft = () => [isRunning(Number(pid)), existsSync(folder)];
  expect(isLeft()).toEqual([true, true]);
  stop(program);
  await once(program, 'exit');
  // SIGKILL lets no exit handler run in the program, so the clean-up then comes from outside it
  // and may finish after its exit.
  await vi.waitFor(() => expect(isLeft()).toEqual([false, false]));
});
