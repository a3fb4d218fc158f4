import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import type { PreparedAnswer } from '../../../standins/models/answers.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { makeTestWorld } from '../../../standins/testWorld/makeTestWorld.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool } from '../toolkit/testTool.ts';

/** Says for whom it answers, and whether it finds its earlier note. */
const answers: PreparedAnswer = ({ system, userTexts, toolResults }) => {
  // A question takes two turns: the first writes a note to the memory, and the second, which sees
  // the tool's result, answers.
  if (toolResults.length === 0) {
    const note = { section: 'team', content: 'Nora asks for dates.', kind: 'project_fact' };
    return { calls: [{ name: 'record_context_note', args: note }], usage: { input: 1000 } };
  }
  // From "answering a delivery lead's " this takes "a delivery lead's". Without a match the list
  // is empty and `asker` becomes an empty string, so the expected answers below would fail.
  const [, asker = ''] = /answering (an? [^.]*?'s) /.exec(system) ?? [];
  // ", again" appears only if the note is already in the user's texts. The exact answers expected
  // below leave it out, which proves that the arms don't share a memory.
  const spokenAnswer = `For ${asker}${userTexts.join().includes('asks for dates') ? ', again' : ''}.`;
  const args = { spokenAnswer, answerMarkdown: spokenAnswer, freshnessNote: 'now' };
  return { calls: [{ name: 'emit_mobile_answer', args }], usage: { input: 1000 } };
};

let models: ModelStandins;
beforeAll(async () => {
  models = await startModelStandins({ prepared: [answers] });
});
afterAll(() => models.close());

test('a colleague’s question is asked both as an engineer’s and as their own', async () => {
  const folder = newTestFolder();
  const { userData } = await makeTestWorld(folder);
  const out = join(folder, 'out');
  const env = {
    ROLE_STORE_COPY: join(userData, 'memory', 'test-world', 'store.db'),
    ROLE_OUT_DIR: out,
    ROLE_ONLY: 'N1',
    GOOGLE_API_KEY: 'key-of-the-test',
    GOOGLE_GEMINI_BASE_URL: models.google.url,
  };
  expect(await runTool('roleReplay', [], env)).toMatchObject({ code: 0, stderr: '' });
  const lines = readFileSync(join(out, 'results.jsonl'), 'utf8').trim().split('\n');
  expect(lines.map((line) => JSON.parse(line) as object)).toMatchObject([
    { arm: 'engineer', answer: { spokenAnswer: "For a senior software engineer's." } },
    { arm: 'role', asker: 'Nora Lund', answer: { spokenAnswer: "For a delivery lead's." } },
  ]);

  models.google.reset();
  // A spent budget is a normal end, with code 0, and not a failure.
  const spent = await runTool('roleReplay', [], { ...env, ROLE_BUDGET_USD: '0' });
  expect(spent).toMatchObject({ code: 0, stdout: expect.stringContaining('BUDGET STOP at $0') });
  expect(models.google.requests).toEqual([]);
});
