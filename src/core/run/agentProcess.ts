import { spawn } from 'node:child_process';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { SpawnOptions } from '@anthropic-ai/claude-agent-sdk';

import { childEnvironment } from '../../shared/childEnvironment.ts';
import { endWithThisProgram } from '../../shared/endWithThisProgram.ts';
import type { Env } from '../../shared/env.ts';

/** How the person's network is reached, and the vendor when it isn't at its usual address. */
const CONNECTION =
  /^(?:(?:HTTPS?|ALL|NO)_PROXY|NODE_EXTRA_CA_CERTS|SSL_CERT_(?:FILE|DIR)|ANTHROPIC_BASE_URL)$/i;

/** Children that run now: they would go on without this process and call the model. */
const running = new Set<{ kill(signal: NodeJS.Signals): boolean }>();
process.once('exit', () => running.forEach((child) => child.kill('SIGKILL')));

/** One child of the agent SDK, with a folder of its own that goes with it. */
export interface AgentProcess {
  readonly folder: string;
  /** The child's whole environment: it sees nothing else of this machine's. */
  readonly env: Record<string, string>;
  spawn(options: SpawnOptions): ReturnType<typeof startChild>;
  /** Ends the child at once: told to stop, it would call the model for some seconds more. */
  end(): Promise<void>;
}

export async function prepareAgentProcess(
  apiKey: string,
  own: Env = process.env,
): Promise<AgentProcess> {
  // For each child anew: several would write one settings file, and what they keep holds meetings.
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
      // Else it may sign in with the person's own account, whose token the system's key ring holds.
      CLAUDE_CODE_SIMPLE: '1',
      CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: '1',
      CLAUDE_CODE_DISABLE_ENVIRONMENT_INFO: '1',
      CLAUDE_CODE_DISABLE_ATTACHMENTS: '1',
      CLAUDE_CODE_DISABLE_CURRENT_DATE: '1',
      // Enough for a broken connection; a refused key is repeated too, and each time takes longer.
      CLAUDE_CODE_MAX_RETRIES: '1',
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
      // What stays is the system's to tidy up, like everything among its temporary files.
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
  const watcher = child.pid === undefined ? undefined : endWithThisProgram(child.pid, folder);
  child.once('exit', () => {
    running.delete(child);
    watcher?.kill('SIGKILL');
  });
  return child;
}
