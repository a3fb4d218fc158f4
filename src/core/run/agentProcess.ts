import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk';

import { childEnvironment } from '../../shared/childEnvironment.ts';
import { endWithThisProgram } from '../../shared/endWithThisProgram.ts';
import type { Env } from '../../shared/env.ts';

/** How to reach the user's network, and the vendor if it isn't at its usual address. */
const CONNECTION =
  /^(?:(?:HTTPS?|ALL|NO)_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(?:FILE|DIR)|ANTHROPIC_BASE_URL)$/i;

/** Running children. Without this process they would carry on and keep calling the model. */
const running = new Set<{ kill(signal: NodeJS.Signals): boolean }>();
process.once('exit', () => running.forEach((child) => child.kill('SIGKILL')));

/** A child of the agent SDK with its own folder, which is deleted with it. */
export interface AgentProcess {
  readonly folder: string;
  /** The child's whole environment. It gets nothing else from this machine's. */
  readonly env: Record<string, string>;
  spawn(options: SpawnOptions): ReturnType<typeof startChild>;
  /** Kills the child. If it were asked to stop, it would keep calling the model for a few seconds. */
  end(): Promise<void>;
}

export async function prepareAgentProcess(
  apiKey: string,
  own: Env = process.env,
): Promise<AgentProcess> {
  // Each child gets a new folder. Several would write to the same settings file, and what they store
  // includes meetings.
  const folder = await mkdtemp(join(tmpdir(), 'kelvo-agent-'));
  const connection = Object.entries(own).flatMap(([name, value]) =>
    value !== undefined && CONNECTION.test(name) ? [[name, value] as const] : [],
  );
  let child: ReturnType<typeof startChild> | undefined;
  let isOver = false;
  return {
    folder,
    env: childEnvironment(own, {
      ...Object.fromEntries(connection),
      ANTHROPIC_API_KEY: apiKey,
      HOME: folder,
      TMPDIR: folder,
      CLAUDE_CONFIG_DIR: folder,
      // Otherwise it might sign in with the user's own account, whose token is in the system's key
      // ring.
      CLAUDE_CODE_SIMPLE: '1',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      CLAUDE_CODE_DISABLE_ENVIRONMENT_INFO: '1',
      CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
      CLAUDE_CODE_DISABLE_CURRENT_DATE: '1',
      ENABLE_TOOL_SEARCH: 'false',
    }),
    spawn(options) {
      if (isOver) throw new Error('The run is over.');
      child = startChild(options, folder);
      return child;
    },
    async end() {
      isOver = true;
      if (child && child.exitCode === null && child.signalCode === null && child.pid) {
        const exited = new Promise((resolve) => child?.once('exit', resolve));
        child.kill('SIGKILL');
        await exited;
      }
      // The system cleans up the rest, as with all temporary files.
      await rm(folder, { recursive: true, force: true, maxRetries: 3 }).catch(() => undefined);
    },
  };
}

function startChild({ command, args, cwd, env }: SpawnOptions, folder: string) {
  const child = spawn(command, args, {
    cwd,
    env,
    stdio: ['pipe', 'pipe', 'ignore'],
    windowsHide: true,
  });
  running.add(child);
  const release = child.pid === undefined ? undefined : endWithThisProgram(child.pid, folder);
  child.once('exit', () => {
    running.delete(child);
    release?.();
  });
  return child;
}
