import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { expect, test } from 'vitest';

import { startModelStandins } from '../../../standins/models/modelStandins.ts';
import { connectSampleRepository } from '../../../standins/repository/sampleRepository.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool } from '../toolkit/testTool.ts';

test('the local model’s answers are measured on the connected repositories', async () => {
  const seen: string[] = [];
  const models = await startModelStandins({
    prepared: [
      ({ userTexts, tools, toolResults }) => {
        const prompt = userTexts.join('\n');
        // Later rounds of a question carry tool results, so this keeps one prompt for each
        // question.
        if (toolResults.length === 0) seen.push(prompt);
        if (prompt.includes('colour selector') && toolResults.length === 0) {
          // Matched by its ending because the tool may be offered under a longer name with a
          // prefix.
          const search = tools.find((name) => name.endsWith('search_jira')) ?? '';
          return { calls: [{ name: search, args: { query: 'colour selector' } }] };
        }
        // The ticket is named only if it came back from the search, so finding it in the results
        // file proves that the tool's output reached the model.
        const words = toolResults[0]?.includes('SHOP-10412') ? 'SHOP-10412 is under way.' : 'Yes.';
        const args = { spokenAnswer: words, answerMarkdown: words, freshnessNote: '' };
        return { calls: [{ name: 'emit_mobile_answer', args }] };
      },
    ],
  });
  const folder = newTestFolder();
  await connectSampleRepository(folder);
  const file = join(folder, 'results', 'BENCH_RESULTS.md');
  const run = (env: Record<string, string>) =>
    runTool('mobileAnswerBench', [], {
      KELVO_USER_DATA: folder,
      KELVO_LOCAL_BASE_URL: `${models.local.url}/v1`,
      BENCH_RESULTS: file,
      BENCH_RUNS: '1',
      ...env,
    });
  const done = await run({ BENCH_MODE: 'treatment', BENCH_ONLY: 'D,E,G' });
  expect(done).toMatchObject({ code: 0, stderr: '' });
  const results = readFileSync(file, 'utf8');
  expect(results).toMatch(/\| E \| ✓ \| \d+ \| 2 \| 0 \| YES \| no \| 0 \|/);
  expect(results).toContain('- spoken: SHOP-10412 is under way.');
  // The conversation continues from one question to the next, except for those that stand alone.
  expect(seen.map((prompt) => prompt.includes('scans a barcode'))).toEqual([true, true, false]);
  expect(seen[0]).toContain('order-service');

  // "grep" isn't a full tool name, so the tool has to refuse it.
  expect(await run({ BENCH_EXCLUDE_TOOLS: 'grep' })).toMatchObject({ code: 1 });
  await models.close();
  const other = join(folder, 'other.md');
  expect(await run({ BENCH_ONLY: 'G', BENCH_RESULTS: other })).toMatchObject({ code: 1 });
  expect(existsSync(other)).toBe(false);
});
