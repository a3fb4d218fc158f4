/** What a run with tools adds to the vendor's client alone, and how many requests failures cost. */
import { GoogleGenAI } from '@google/genai';
import * as z from 'zod';

import { createGoogleClient } from '../src/core/providers/google/client.ts';
import { runGoogleToolLoop } from '../src/core/providers/google/toolLoop.ts';
import type { KelvoTool } from '../src/core/tools/toolTypes.ts';
import { percentile } from '../src/shared/figures.ts';
import { classifyLlmError } from '../src/shared/llmErrors.ts';
import { maskSecrets } from '../src/shared/maskSecrets.ts';
import { geminiAnswer, geminiFailures } from '../standins/models/gemini.ts';
import { DROP, type Reply, startScriptedServer } from '../standins/models/scriptedServer.ts';
import type { Report } from './report.ts';

const TURNS = 40;
const MODEL = 'gemini-3-flash-preview';

export default async (report: Report): Promise<void> => {
  const server = await startScriptedServer();
  const client = createGoogleClient({ apiKey: 'key-of-the-bench', baseUrl: server.url });
  // Sends 16,000 characters of prompts with a single tool. `maxTurns` decides how many model
  // requests the loop may make.
  const run = (tool: KelvoTool, maxTurns: number) =>
    runGoogleToolLoop(
      {
        systemPrompt: 'x'.repeat(8000),
        userPrompt: 'x'.repeat(8000),
        tools: [tool],
        model: MODEL,
        maxTurns,
        gate: (_name, updatedInput) => Promise.resolve({ behavior: 'allow', updatedInput }),
      },
      client,
    );
  // An answer with a call keeps the loop going for another turn, and `end` finishes it.
  const call = geminiAnswer({ calls: [{ name: 'search', args: { query: 'x' } }] });
  const end = geminiAnswer({ text: 'Done.' });

  const bare = new GoogleGenAI({
    apiKey: 'key-of-the-bench',
    httpOptions: { baseUrl: server.url },
  });
  const loopMs: number[] = [];
  const bareMs: number[] = [];
  // Alternating, so that both run under the same load and with equally warm code.
  for (let round = 0; round < 9; round += 1) {
    // Also forgets the requests of the round before, which would otherwise be replayed again
    // through `sent`.
    server.reset();
    // 39 calls and a closing text make 40 answers, exactly what a loop of 40 turns uses up.
    server.script(...Array.from({ length: TURNS - 1 }, () => call), end);
    loopMs.push(await timed(() => run(searchThatTakes(0), TURNS)));
    // The bare client repeats the contents and tools that the loop has just sent, turn by turn.
    // `map` makes a new array, so the replay doesn't grow the list it is walking through.
    const sent = server.requests.map(({ json }) => json);
    server.script(...sent.map(() => call));
    bareMs.push(
      await timed(async () => {
        for (const { contents, tools } of sent) {
          await bare.models.generateContent({ model: MODEL, contents, config: { tools } });
        }
      }),
    );
  }
  // The difference of the medians, spread over the turns: 60 ms against 40 ms would give 20 / 40 =
  // 0.5 ms a turn.
  report('loop.overhead', (percentile(loopMs, 0.5) - percentile(bareMs, 0.5)) / TURNS, 'ms');

  server.script(
    geminiAnswer({ calls: Array.from({ length: 5 }, () => ({ name: 'search' })) }),
    end,
  );
  // Five calls of 200 ms in one answer take about 200 ms side by side, but about 1000 ms one after
  // the other. The second turn fetches the closing text.
  report('loop.parallel', await timed(() => run(searchThatTakes(200), 2)), 'ms');

  // The failures below are deliberate, and what they log would mix with the figures.
  const silent = console.error;
  console.error = () => undefined;
  const failures: [string, Reply][] = [
    ['503', geminiFailures.overloaded()],
    ['429', geminiFailures.rateLimited()],
    ['dead', DROP],
  ];
  for (const [name, failure] of failures) {
    server.reset();
    // Ten equal failures in a row, so that a retry meets the same failure as the first request.
    server.script(...Array.from({ length: 10 }, () => failure));
    // With a single turn, the requests counted afterwards are what one model call cost, retries
    // included. That the run rejects is expected.
    await run(searchThatTakes(0), 1).catch(() => undefined);
    report(`requests.${name}`, server.requests.length);
  }
  console.error = silent;

  // Texts on which a careless regular expression starts over at every character.
  const longFailure = new Error('insufficient model not rate '.repeat(36_000));
  report('classify.1mb', await median(() => classifyLlmError(longFailure)), 'ms');
  // 480,000 characters that resemble the start of a token again and again, then a `Bearer`
  // followed by half a million spaces and no token.
  const manySecrets = `${'-eyJabcdefgh'.repeat(40_000)} Bearer${' '.repeat(500_000)}`;
  report('mask.1mb', await median(() => maskSecrets(manySecrets)), 'ms');
  await server.close();
};

function searchThatTakes(ms: number): KelvoTool {
  return {
    name: 'search',
    description: 'Searches.',
    inputSchema: z.object({ query: z.string().optional() }),
    gated: false,
    async execute() {
      // Zero skips the timer altogether, because even `setTimeout` with 0 waits about a
      // millisecond, which would count as the loop's overhead in each turn.
      if (ms > 0) await new Promise((resolve) => setTimeout(resolve, ms));
      return { content: [{ type: 'text', text: 'found' }] };
    },
  };
}

/**
 * Takes nine samples one after the other, so a single slow run hardly moves the result.
 */
async function median(work: () => unknown): Promise<number> {
  const samples: number[] = [];
  for (let n = 0; n < 9; n += 1) samples.push(await timed(work));
  return percentile(samples, 0.5);
}

async function timed(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  // `await` takes plain values as well as promises, so the same helper times synchronous and
  // asynchronous work.
  await work();
  return performance.now() - startedAt;
}
