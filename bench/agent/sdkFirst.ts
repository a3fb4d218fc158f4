/*
 * Times two minimal runs until a local scripted server gets their first request: one through
 * `runTools`, the other through a bare `query` of the SDK. The difference of the two medians is
 * reported, so costs that both share, such as starting the SDK's process, cancel out.
 */
import { query } from '@anthropic-ai/claude-agent-sdk';

import { prepareAgentProcess } from '../../src/core/run/agentProcess.ts';
import { runTools } from '../../src/core/run/runTools.ts';
import { percentile } from '../../src/shared/figures.ts';
import { anthropicAnswer, anthropicStream } from '../../standins/models/anthropic.ts';
import { startScriptedServer } from '../../standins/models/scriptedServer.ts';
import type { Report } from '../report.ts';

const ROUNDS = 9;

/** What the program adds to the agent SDK before a run's first request. */
export async function benchSdkFirst(report: Report): Promise<void> {
  let askedAt = 0;
  const server = await startScriptedServer({
    usually() {
      // Keeps the time of the run's first request: once `askedAt` isn't 0, later requests leave it
      // alone.
      askedAt ||= performance.now();
      return anthropicStream(anthropicAnswer({ text: 'Done.' }));
    },
  });
  process.env['ANTHROPIC_BASE_URL'] = server.url;

  const untilFirstRequest = async (run: () => Promise<unknown>): Promise<number> => {
    const startedAt = performance.now();
    // Without this reset, `||=` would keep the time of the previous run, and the result would be
    // negative.
    askedAt = 0;
    await run();
    return askedAt - startedAt;
  };
  const engine = { provider: 'anthropic', model: 'm', fallbackModel: 'm', apiKey: 'k' } as const;
  const own = (): Promise<unknown> =>
    runTools({
      engine,
      role: 'chat',
      runId: 'run',
      systemPrompt: 'x',
      userPrompt: 'x',
      tools: [],
      maxTurns: 1,
      gate: () => Promise.resolve({ behavior: 'deny', message: '' }),
    });
  const bare = async (): Promise<void> => {
    // Also isolated from other hosts and from the user's files, which alone takes about 100 ms.
    const { env, folder, end } = await prepareAgentProcess('k');
    const options = { model: 'm', systemPrompt: 'x', tools: [], settingSources: [] };
    // The messages are dropped, but reading them to the end lets the query finish before `end` is
    // called.
    for await (const _message of query({ prompt: 'x', options: { ...options, env, cwd: folder } }));
    await end();
  };
  // One run of each kind goes uncounted, so that costs of a first run don't distort either side.
  await bare();
  await own();
  const ownMs: number[] = [];
  const bareMs: number[] = [];
  // Alternating, so that both run under the same load.
  for (let round = 0; round < ROUNDS; round += 1) {
    ownMs.push(await untilFirstRequest(own));
    bareMs.push(await untilFirstRequest(bare));
  }
  report('sdk.first', percentile(ownMs, 0.5) - percentile(bareMs, 0.5), 'ms');
  await server.close();
}
