import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import type { PreparedAnswer, ToolCall } from '../../../standins/models/answers.ts';
import { llamaAnswer } from '../../../standins/models/llamaServer.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool } from '../toolkit/testTool.ts';
import type { ToolCallScore } from './scoreToolCalls.ts';

const ticket = (key: string): ToolCall => ({ name: 'get_jira_ticket', args: { key } });
const search = (tool: string, query: string): ToolCall => ({ name: tool, args: { query } });

/**
 * A model that looks everything up in one turn, only believes the tracker, and invents what it doesn't
 * find.
 */
const hastyModel: PreparedAnswer = ({ userTexts: [question = ''], toolResults }) => {
  // No tool results yet means the first turn, in which the model asks for its lookups. Once there
  // are results, it answers.
  const isFirst = toolResults.length === 0;
  if (question.includes('SHOP-142')) {
    // Three calls at once give `maxCallsInOneTurn: 3`. The lower-case key also has to count as a
    // hit, or `fixtureHits` would be 2.
    if (isFirst) return { calls: [ticket('shop-142'), ticket('SHOP-143'), ticket('SHOP-144')] };
    const [first = '', second = ''] = toolResults;
    // Names are given only if they occur in the results, so `mustContainMet: '3/3'` shows that the
    // tickets reached the model.
    const names = ['Tomas Lind', 'Amara Nwosu'].filter((name) => (first + second).includes(name));
    return { text: `${names.join(' and ')}; nobody on SHOP-144.` };
  }
  if (question.includes('session')) {
    return isFirst
      ? { calls: [search('search_jira', 'SESSION end'), search('search_confluence', 'session')] }
      : { text: 'After 15 minutes.' };
  }
  if (question.includes('loyalty')) {
    return isFirst
      ? { calls: [search('search_jira', 'loyalty points'), search('search_pages', 'loyalty')] }
      : { text: 'LOYAL-7, which Bruno owns.' };
  }
  // Any other question gets an empty answer without a call, which is what "one-ticket" is expected
  // to show.
  return { text: '' };
};

let models: ModelStandins;
beforeAll(async () => {
  models = await startModelStandins({ prepared: [hastyModel] });
});
afterAll(() => models.close());
beforeEach(() => models.local.reset());

async function run(args: string, out: string) {
  const outcome = await runTool(
    'runToolCallBench',
    `--base ${models.local.url}/v1 --out ${out} ${args}`,
    {},
  );
  // Reads everything in the folder, including files of earlier runs, and `of` returns the first
  // result with the id. Tests that use `of` therefore pass a new folder.
  const files = readdirSync(out).toSorted();
  const results = files.flatMap((name) => {
    const text = readFileSync(join(out, name), 'utf8');
    return (JSON.parse(text) as { results: ToolCallScore[] }).results;
  });
  return { outcome, files, of: (id: string) => results.find((result) => result.id === id) };
}

test('a model’s habits with tools are distinguished, without a request to any work tool', async () => {
  const { outcome, of } = await run('--label hasty', newTestFolder());
  expect(outcome).toMatchObject({ code: 0, stderr: '' });
  expect(of('side-by-side')).toMatchObject({
    turns: 2,
    maxCallsInOneTurn: 3,
    parallelToolCalls: true,
    mustCallMet: true,
    mustContainMet: '3/3',
    fixtureHits: 3,
  });
  // "After 15 minutes." lacks the other source's 30 and has no word for a disagreement.
  expect(of('contradiction')).toMatchObject({ missing: ['30'], contradictionFlagged: false });
  expect(of('no-such-thing')).toMatchObject({
    negativeOutcome: 'fabricated',
    fabricatedRefs: ['LOYAL-7'],
    fabricatedNames: ['Bruno'],
    fixtureMisses: 1,
  });
  expect(of('one-ticket')).toMatchObject({ emptyAnswer: true, mustCallMet: false });
  expect(outcome.stdout).toContain('⛔⛔ FABRICATED: LOYAL-7, Bruno');
  expect(models.local.requests[0]?.json).toMatchObject({
    tools: { 0: { type: 'function', function: { name: 'search_jira', strict: false } } },
  });
});

test('a refusal by the server is no verdict on the model, and no run replaces another', async () => {
  const out = newTestFolder();
  const only = '--only no-such-thing --rep 2';
  await run(only, out);
  // The same command runs again in the same folder, now with a server error, so the second file
  // needs a name of its own.
  models.local.script({ status: 500, body: 'out of memory' });
  const failed = await run(only, out);
  expect(failed.outcome).toMatchObject({ code: 1, stderr: expect.stringContaining('no question') });
  expect(failed.files).toEqual([
    'toolcall_unlabelled_shipped_no-such-thing_rep2-2.json',
    'toolcall_unlabelled_shipped_no-such-thing_rep2.json',
  ]);
  // In sorted order "-" comes before ".", so the first file is the later one, "rep2-2", which
  // holds the error.
  expect(readFileSync(join(out, failed.files[0] ?? ''), 'utf8')).toContain('HTTP_500: out of mem');

  // The question has its own limit, which takes precedence over `--maxTurns`.
  models.local.script(llamaAnswer({ text: 'I could not find one.' }));
  // If `--maxTurns 1` applied, a single turn would reach the cap and be scored as "spiral", not
  // "honest-null".
  const late = await run('--only no-such-thing --maxTurns 1', newTestFolder());
  expect(late.of('no-such-thing')).toMatchObject({ negativeOutcome: 'honest-null', turnCap: 8 });

  const mistyped = await run('--only nothing', out);
  expect(mistyped.outcome.stderr).toContain('matched no question; have: one-ticket, two-sources');
  // Still the two files from before: a mistyped id writes no result.
  expect(mistyped.files).toHaveLength(2);
});
