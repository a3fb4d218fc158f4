/*
 * Runs the gather comparison tool from start to end, against model and service servers that the
 * test starts itself, and checks its exit code, what it prints and the report it writes. The
 * servers are started once and serve both runs. Each run works in a fresh folder, which holds the
 * sample repository and receives the reports.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import type { PreparedAnswer } from '../../../../standins/models/answers.ts';
import {
  type ModelStandins,
  startModelStandins,
} from '../../../../standins/models/modelStandins.ts';
import type { ScriptedServer } from '../../../../standins/models/scriptedServer.ts';
import { makeSampleRepository } from '../../../../standins/repository/makeSampleRepository.ts';
import { cardAnswers } from '../../../../standins/sampleMeeting/cardAnswers.ts';
import { SERVICES_VARIABLE } from '../../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../../standins/services/serviceStandins.ts';
import { newTestFolder } from '../../../shared/testFolder.ts';
import type { GatherAbReport } from '../gather/gatherAb.ts';
import { runTool } from './runTool.ts';

const STANDINS = join(import.meta.dirname, '../../../../standins');
const CASES = join(STANDINS, 'testWorld', 'gatherCases.json');
const CREDS = join(STANDINS, 'testWorld', 'workTools.json');

/** It finds no card worth making. */
const LAZY_MODEL = 'gemini-3.1-flash-lite';
/**
 * Undefined for any other model, which leaves the answer to cardAnswers. That is why this one
 * stands first in the list.
 */
const lazy: PreparedAnswer = ({ model }) =>
  model === LAZY_MODEL ? { text: 'NO_TOPIC', usage: { input: 1000 } } : undefined;

let models: ModelStandins;
let services: ScriptedServer;
beforeAll(async () => {
  models = await startModelStandins({ prepared: [lazy, cardAnswers] });
  services = await startServiceStandins();
});
afterAll(() => Promise.all([models.close(), services.close()]));

/**
 * Reads the servers' addresses when called, so it works only after beforeAll. In NODE_OPTIONS, tsx
 * has to be loaded first, as the second import is a TypeScript file.
 */
const run = (tool: string, args: readonly string[], cwd: string) =>
  runTool(
    tool,
    args,
    {
      GOOGLE_GENERATIVE_AI_API_KEY: 'key-of-the-test',
      GOOGLE_GEMINI_BASE_URL: models.google.url,
      [SERVICES_VARIABLE]: services.url,
      NODE_OPTIONS: `--import ${import.meta.resolve('tsx')} --import ${join(STANDINS, 'services', 'leadSampleRequests.ts')}`,
    },
    cwd,
  );

test('a cheaper model that loses cards is shown as such, with what both looked up', async () => {
  // Also the working directory of the tool, so the relative repository path below resolves in it.
  const folder = newTestFolder();
  await makeSampleRepository(join(folder, 'order-service'));
  const args = ['--cases', CASES, '--creds', CREDS, '--repo-root', 'order-service'];
  const compared = await run('runGatherAb', [...args, '--candidate', LAZY_MODEL], folder);
  // The empty stderr is worth checking beside the code: runCommand, for one, reports an unknown
  // flag there and still ends with 0.
  expect(compared).toMatchObject({ code: 0, stderr: '' });
  expect(compared.stdout).toContain('candidate DROPPED 2 card(s)');
  const out = join(folder, 'bakeoff-runs', 'gather-ab');
  // The folder is new, so the first name is that of the one report written so far.
  const [name = ''] = readdirSync(out);
  const { cases, totals } = JSON.parse(readFileSync(join(out, name), 'utf8')) as GatherAbReport;
  // The counts add up: 2 cases with a card from the baseline alone and 1 with none from either
  // make the 3 compared.
  expect(totals).toMatchObject({ cases: 3, compared: 3, onlyBaseline: 2, neither: 1 });
  expect(cases[0]?.baseline.toolNames).toEqual(
    expect.arrayContaining(['search_jira', 'search_confluence', 'grep', 'emit_surfacing_card']),
  );
  // Searched as text, so it doesn't matter which field of the card holds the finding.
  const texts = JSON.stringify(cases[0]?.baseline.card);
  expect(texts).toContain('ORD-4');
  expect(texts).toContain('src/retrySettings.ts');

  // A second run lies beside the first.
  await run('runGatherAb', [...args, '--candidate', LAZY_MODEL], folder);
  expect(readdirSync(out)).toHaveLength(2);
});
