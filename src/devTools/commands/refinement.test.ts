import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { geminiFailures } from '../../../standins/models/gemini.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import { HANG, type ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { makeTestWorld } from '../../../standins/testWorld/makeTestWorld.ts';
import { refinementAnswers } from '../../../standins/testWorld/refinementAnswers.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { runTool, startTool } from '../toolkit/testTool.ts';

const STANDINS = join(import.meta.dirname, '../../../standins');

let models: ModelStandins;
let services: ScriptedServer;
beforeAll(async () => {
  models = await startModelStandins({ prepared: [refinementAnswers] });
  services = await startServiceStandins();
});
afterAll(() => Promise.all([models.close(), services.close()]));
beforeEach(() => {
  models.google.reset();
  services.reset();
});

/**
 * Both tools get one environment: each reads the variables with its own prefix, RF_ or RR_. The
 * creds argument selects the tracker that the tool believes it is working with.
 */
async function prepare(creds = 'sandboxTools.json') {
  const folder = newTestFolder();
  const { repo } = await makeTestWorld(folder);
  const out = join(folder, 'out');
  const env = {
    RF_OUT_DIR: out,
    RF_REPO: repo,
    RR_OUT_DIR: out,
    RR_REPO: repo,
    RR_REPS: '1',
    GOOGLE_API_KEY: 'key-of-the-test',
    GOOGLE_GEMINI_BASE_URL: models.google.url,
    KELVO_AB_CREDS_FILE: join(STANDINS, 'testWorld', creds),
    [SERVICES_VARIABLE]: services.url,
  };
  // A function, because the results file doesn't exist until the tool has run.
  const lines = () =>
    readFileSync(join(out, 'results.jsonl'), 'utf8')
      .trim()
      .split('\n')
      .map((line) => JSON.parse(line) as Record<string, unknown>);
  return { env, lines };
}

/**
 * Reduces each PUT to the state it leaves the ticket in. A body without "not tappable" counts as
 * the corrected story, whatever else it contains.
 */
const edits = () =>
  services.requests
    .filter(({ method }) => method === 'PUT')
    .map(({ body }) => (body.includes('not tappable') ? 'before' : 'after'));

test('the phone’s brief is checked for what is wrong with the story', async () => {
  const { env, lines } = await prepare();
  const done = await runTool('refinementScenario', [], { ...env, RF_REPS: '1', RF_ONLY: 'Q2,Q3' });
  expect(done).toMatchObject({ code: 0, stderr: '' });
  // toMatchObject ignores extra properties but not extra array items: there must be exactly two
  // results, and exactly three calls for Q2. The empty object accepts any third call.
  expect(lines()).toMatchObject([
    {
      id: 'Q2',
      checks: { meetingAware: true, g1Sibling: true, g3ThirdParty: false, question: true },
      calls: [{ tool: 'get_jira_ticket' }, { tool: 'get_jira_ticket' }, {}],
    },
    { id: 'Q3', answer: { spokenAnswer: 'The product API isn’t called yet: these are made up.' } },
  ]);
});

test('a contradiction is raised while the story is read, and retracted once it is resolved', async () => {
  const { env, lines } = await prepare();
  const done = await runTool('refinementReplay', [], env);
  expect(done).toMatchObject({ code: 0, stderr: '' });
  expect(lines()).toMatchObject([
    { gapDuringReading: true, staleAfterEdit: false, retracted: true, cards: 5, g3: false },
  ]);
  // The set-up, the correction during the meeting, and the restoration at the end.
  expect(edits()).toEqual(['before', 'after', 'before']);
});

test('the ticket is restored if the replay fails or is interrupted, and no other tracker is touched', async () => {
  const { env, lines } = await prepare();
  // Enough refusals are queued for all five steps to fail.
  models.google.script(...Array.from({ length: 60 }, geminiFailures.invalidKey));
  const failed = await runTool('refinementReplay', [], env);
  expect(failed).toMatchObject({ code: 1, stderr: expect.stringContaining('every run failed') });
  expect(lines()[0]).toMatchObject({ failedSteps: [1, 2, 3, 4, 5] });
  // A failed replay must leave the finding out; a false would read as a measured result.
  expect(lines()[0]).not.toHaveProperty('gapDuringReading');
  expect(edits().at(-1)).toBe('before');

  services.reset();
  models.google.reset();
  models.google.script(HANG);
  const child = await startTool('refinementReplay', [], env);
  // By the first model request the ticket has already been edited, so the interrupt arrives when
  // there is something to restore.
  await vi.waitFor(() => expect(models.google.requests).toHaveLength(1));
  child.kill('SIGINT');
  // 130 is 128 plus 2, the number of SIGINT. The null shows that the process exited by itself
  // after cleaning up, and wasn't ended by the signal.
  expect(await once(child, 'exit')).toEqual([130, null]);
  // The replay hung before the correction, which leaves only the set-up and the restoration.
  expect(edits()).toEqual(['before', 'before']);

  services.reset();
  models.google.reset();
  const unread = await startTool('refinementReplay', [], env);
  // Like `| head`, this makes the next line that the tool prints fail.
  unread.stdout.once('data', () => unread.stdout.destroy());
  // A closed output ends the tool with the same code as an interrupt, and the ticket must be
  // restored then too.
  expect(await once(unread, 'exit')).toEqual([130, null]);
  expect(edits().at(-1)).toBe('before');

  services.reset();
  const other = await prepare('workTools.json');
  const refused = await runTool('refinementReplay', [], other.env);
  expect(refused.stderr).toContain('refusing: not the sandbox Jira');
  // The refusal has to come before any request, so that a work tracker isn't even read.
  expect(services.requests).toEqual([]);
});

test('there is no verdict if the tracker answers with a sign-in page, or if the money runs out', async () => {
  const { env, lines } = await prepare();
  // The status says success although nothing was saved, so the tool can't rely on the status
  // alone.
  services.script({ status: 200, body: '<!doctype html><title>Sign in</title>' });
  const unchanged = await runTool('refinementReplay', [], env);
  expect(unchanged).toMatchObject({ code: 1, stderr: '[rr] failed: PUT WEB-41 -> 200\n' });
  // The first edit precedes the first model request, so a failed edit costs nothing.
  expect(models.google.requests).toEqual([]);

  services.reset();
  const cut = await runTool('refinementReplay', [], {
    ...env,
    KELVO_SURFACE_DETECT_MODEL: 'gemini-3.1-flash-lite',
    KELVO_SURFACE_GATHER_MODEL: 'gemini-3-flash-preview',
    RR_BUDGET_USD: '0.01',
  });
  expect(cut).toMatchObject({ code: 1, stdout: expect.stringContaining('FAILED BUDGET_SPENT') });
  // The money lasts for two steps, each with a card; the remaining three fail.
  expect(lines()).toMatchObject([{ failedSteps: [3, 4, 5], cards: 2 }]);
  // The correction was never made, but the ticket is restored all the same.
  expect(edits()).toEqual(['before', 'before']);
});
