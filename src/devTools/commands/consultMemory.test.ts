import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';

import type { PreparedAnswer } from '../../../standins/models/answers.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { createLocalStore } from '../../data/memory/localStore.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool } from '../toolkit/testTool.ts';

/** Only knows who owns what if its prompt includes earlier questions. */
const answers: PreparedAnswer = ({ userTexts, toolResults }) => {
  const prompt = userTexts.join('\n');
  // Undefined means that the prompt isn't for this function, which leaves it to the other prepared
  // answer.
  if (!/owns the search reindex now/.test(prompt)) return undefined;
  // Each run notes something, and no run may find another one's note.
  if (toolResults.length === 0) {
    // The first turn saves a note and the second one answers. The run's own note is an argument of
    // a tool call, not a user text, so if its wording shows up in the prompt, it came from another
    // run.
    const note = { section: 'team', content: 'Asked for the reindex.', kind: 'project_fact' };
    return { calls: [{ name: 'record_context_note', args: note }], usage: { input: 1000 } };
  }
  const knows = prompt.includes('Tomas owns') && !prompt.includes('Asked for the reindex');
  // The wording has to suit the scenario's checks: the good answer names the new owner and ends
  // with an offer, the other does neither.
  const spokenAnswer = knows ? 'Ines does. Want me to tell her?' : 'I can’t tell.';
  const args = { spokenAnswer, answerMarkdown: spokenAnswer, freshnessNote: 'now' };
  return { calls: [{ name: 'emit_mobile_answer', args }], usage: { input: 1000 } };
};

/** Writes up that the release moves, or answers with something unreadable. */
let canWriteUp = true;
const writeUp: PreparedAnswer = ({ schema, userTexts }) => {
  // The two kinds of write-up request are told apart by the fields that their schema asks for.
  const fields = Object.keys(schema?.['properties'] ?? {});
  if (fields.includes('decisions')) {
    return { text: '{"summary":"The release target moves."}' };
  }
  if (!fields.includes('entries')) return undefined;
  // A decision can be replaced only if the model is shown it, so the old one must be in the
  // prompt.
  expect(userTexts.join()).toContain('Release target is 7.5');
  if (!canWriteUp) return { text: 'Nothing to note.' };
  const moved = { section: 'decisions', content: 'Release target is 7.6', reason: 'said' };
  // The field supersedes repeats the old content word for word, to say which entry the new one
  // replaces.
  return { text: JSON.stringify({ entries: [{ ...moved, supersedes: 'Release target is 7.5' }] }) };
};

let models: ModelStandins;
beforeAll(async () => {
  models = await startModelStandins({ prepared: [answers, writeUp] });
});
afterAll(() => models.close());
beforeEach(() => models.google.reset());

const run = (tool: string, env: Record<string, string>) =>
  runTool(tool, [], {
    GOOGLE_GENERATIVE_AI_API_KEY: 'key-of-the-test',
    GOOGLE_GEMINI_BASE_URL: models.google.url,
    ...env,
  });
/**
 * Parses results.jsonl, one object per line. Without trim, the final line break would leave an
 * empty last piece that JSON.parse rejects.
 */
const linesOf = (folder: string) =>
  readFileSync(join(folder, 'results.jsonl'), 'utf8')
    .trim()
    .split('\n')
    .map((line) => JSON.parse(line) as Record<string, unknown>);

test('the same question is asked with and without the earlier ones', async () => {
  const out = newTestFolder();
  // One question, two arms and two repetitions make four lines, with both "off" runs first.
  const env = { CM_OUT_DIR: out, CM_ONLY: 'R2', CM_REPS: '2' };
  const done = await run('consultMemoryScenario', env);
  expect(done).toMatchObject({ code: 0, stderr: '', stdout: expect.stringContaining('DONE') });
  expect(linesOf(out)).toMatchObject([
    { arm: 'off', rep: 1, checks: { saysNewOwner: false, offer: false } },
    { arm: 'off', rep: 2, checks: { saysNewOwner: false } },
    { arm: 'on', rep: 1, checks: { saysNewOwner: true, offer: true } },
    { arm: 'on', rep: 2, checks: { saysNewOwner: true } },
  ]);
});

test('the lesson is only in the longest head, and a dry run costs nothing', async () => {
  // No output folder is given: the dry run returns before the bench that needs one is opened.
  const env = { CM_RECALL: '1', CM_DRY: '1', CM_HEADS: '2k,all', CM_ONLY: 'D1' };
  const { stdout } = await run('consultMemoryScenario', env);
  expect(stdout).toMatch(/D1\/2k headChars=\d+ hasLesson=false\n.*D1\/all .*hasLesson=true/);
  expect(models.google.requests).toEqual([]);
});

test('nothing starts that can’t be held to a budget, and failures count towards it', async () => {
  const out = newTestFolder();
  // Neither an unreadable limit nor an unknown model lets the cost be kept within a budget, so
  // both must be refused before the first request and before a results file exists.
  for (const wrong of [{ CM_BUDGET_USD: 'ten' }, { KELVO_CONVERSATION_MODEL: 'gemini-x' }]) {
    const refused = await run('consultMemoryScenario', { CM_OUT_DIR: out, ...wrong });
    expect(refused).toMatchObject({ code: 1 });
  }
  expect(models.google.requests).toEqual([]);
  expect(existsSync(join(out, 'results.jsonl'))).toBe(false);

  // One question, two arms and 50 repetitions would be 100 runs, and the 200 scripted failures
  // outlast the fewer than 20 requests allowed below. Stopping that early is possible only if
  // failed requests are charged to the budget.
  models.google.script(...Array.from({ length: 200 }, () => ({ status: 400, body: {} })));
  const env = { CM_OUT_DIR: out, CM_BUDGET_USD: '0.003', CM_REPS: '50', CM_ONLY: 'U3' };
  const stopped = await run('consultMemoryScenario', env);
  expect(stopped).toMatchObject({ code: 1, stdout: expect.stringContaining('BUDGET STOP') });
  expect(models.google.requests.length).toBeLessThan(20);
});

test('a real memory is only asked through copies', async () => {
  const folder = newTestFolder();
  const file = join(folder, 'store.db');
  // Stays open while the tool runs, so the test also covers a memory that is in use.
  const store = createLocalStore(openDatabase(file));
  store.append({ recordType: 'note', userId: 'mira' });
  const env = { CM_STORE_COPY: file, CM_OUT_DIR: join(folder, 'out'), CM_ONLY: 'Q3' };
  expect(await run('consultMemoryReplay', { ...env, CM_USER_ID: 'mria' })).toMatchObject({
    code: 1,
    stderr: expect.stringContaining('no data of user "mria"'),
  });
  const done = await run('consultMemoryReplay', { ...env, CM_USER_ID: 'mira' });
  expect(done).toMatchObject({ code: 0, stderr: '' });
  expect(linesOf(join(folder, 'out'))).toHaveLength(2);
  // Still the one note from above: the two runs, one per arm, have added nothing to the original.
  expect(store.count().total).toBe(1);
  store.db.close();
});

test('last week’s decision is replaced, and a failed write-up doesn’t look as if the decision had been kept', async () => {
  const out = newTestFolder();
  const env = { CM_OUT_DIR: out, CM_REPS: '1' };
  expect(await run('memoryCurationScenario', env)).toMatchObject({ code: 0, stderr: '' });
  canWriteUp = false;
  const failed = await run('memoryCurationScenario', { ...env, CM_CASE: 'nochange' });
  expect(failed).toMatchObject({
    code: 1,
    stdout: expect.stringContaining('FAILED at enrichment'),
  });
  canWriteUp = true;
  // Both runs add to the same file, so the first line is the success and the second the failure.
  const [changed, unknown] = linesOf(out);
  expect(changed).toMatchObject({
    case: 'change',
    memory: { has76: true, stale75Visible: false, deciderNoteKept: true },
  });
  expect(unknown).not.toHaveProperty('memory');
});
