import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import type { ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { HAS_SANDBOX, newTestHome, TEST_SANDBOX } from '../../../standins/sandbox/testSandbox.ts';
import { SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { makeTestWorld } from '../../../standins/testWorld/makeTestWorld.ts';
import { storefrontAnswers } from '../../../standins/testWorld/storefrontAnswers.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import { testGit } from '../../shared/testGit.ts';
import type { TicketResult } from '../codingEval/codingAgentEval.ts';
import { runTool } from '../toolkit/testTool.ts';

const STANDINS = join(import.meta.dirname, '../../../standins');

let models: ModelStandins;
let services: ScriptedServer;
beforeAll(async () => {
  models = await startModelStandins({ prepared: [storefrontAnswers] });
  services = await startServiceStandins();
});
afterAll(() => Promise.all([models.close(), services.close()]));

async function prepare() {
  const folder = newTestFolder();
  const { repo, userData } = await makeTestWorld(folder);
  const env = {
    HOME: newTestHome(),
    KELVO_SANDBOX_EXEC: TEST_SANDBOX,
    KELVO_USER_DATA: userData,
    KELVO_AB_CREDS_FILE: join(STANDINS, 'testWorld', 'workTools.json'),
    GOOGLE_API_KEY: 'key-of-the-test',
    GOOGLE_GEMINI_BASE_URL: models.google.url,
    [SERVICES_VARIABLE]: services.url,
  };
  const out = join(folder, 'out');
  // `trim` removes the space that remains at the end when there are no further arguments.
  const run = (args: string, to = out) =>
    runTool('runCodingAgentEval', `--repo ${repo} --out ${to} ${args}`.trim(), env, folder);
  // The file is read at each call, so this works only once the run for that folder has finished.
  const results = (from = out) =>
    (JSON.parse(readFileSync(join(from, 'results.json'), 'utf8')) as { results: TicketResult[] })
      .results;
  return { folder, repo, out, run, results };
}

test.skipIf(!HAS_SANDBOX)(
  'an agent that looks things up and asks questions solves all four tickets',
  async () => {
    const { repo, out, run, results } = await prepare();
    const { code, stdout, stderr } = await run('');
    expect({ code, stderr }).toEqual({ code: 0, stderr: '' });
    const tickets = results();
    expect(tickets.map(({ key, factsPass, testsPass }) => [key, factsPass, testsPass])).toEqual([
      ['WEB-31', true, true],
      ['WEB-32', true, true],
      ['WEB-33', true, true],
      ['WEB-34', true, true],
    ]);
    // `length` alone is compared, so one question must have been asked, whatever it says.
    expect(tickets[3]).toMatchObject({ commits: 1, commands: 1, questions: { length: 1 } });
    // The `m` flag lets the pattern match one whole row of the table. Figures that may vary are
    // left open as digits, but the cost has to be shown in dollars.
    expect(stdout).toMatch(/^WEB-34 +pass +yes +1 +1 +\d +1 +\d +4 +\$0\.\d+ +ok$/m);
    expect(readFileSync(join(out, 'WEB-31.phone.txt'), 'utf8')).toContain('▶ npm test  (exit 0)');
    // The agent's work must be on branches of its own: an empty status means that the files
    // checked out in the user's repository are untouched.
    expect(await testGit(repo, ['status', '--porcelain'])).toBe('');
    expect(await testGit(repo, ['branch', '--list', 'kelvo/*'])).toMatch(/web-31-\d+T\d+/);
    // The next run needs a new folder.
    expect((await run('')).stderr).toContain('an earlier run would be overwritten');
  },
);

test.skipIf(!HAS_SANDBOX)(
  'two simultaneous runs on the same repository don’t disturb each other',
  async () => {
    const { folder, repo, run, results } = await prepare();
    const outs = ['one', 'other'].map((name) => join(folder, name));
    for (const done of await Promise.all(outs.map((out) => run('--tickets WEB-31', out)))) {
      expect(done).toMatchObject({ code: 0, stderr: '' });
    }
    // `flatMap` also passes an index and the array, but `results` takes only the folder, so it can
    // be handed over as it is.
    for (const { worktree, factsPass, testsPass, commits } of outs.flatMap(results)) {
      expect({ factsPass, testsPass, commits }).toEqual({
        factsPass: true,
        testsPass: true,
        commits: 1,
      });
      expect(await testGit(worktree, ['status', '--porcelain'])).toBe('');
    }
    // Git lists one line for each worktree, the repository's own included: 1 + 2 runs with one
    // ticket each = 3. A lost or shared worktree would change the number.
    expect(await testGit(repo, ['worktree', 'list'])).toMatch(/^(?:.+\n){3}$/);
  },
);

test.skipIf(!HAS_SANDBOX)('a cap, a fake model and a mistyped option cost nothing', async () => {
  const { folder, run, results } = await prepare();
  models.google.reset();
  // `--fak` matters most here: if the unknown option were merely ignored, someone who wanted the
  // free fake model would get a paid run.
  const wrong = [
    '--tickets web-31,web-31',
    '--tickets=',
    '--total-cap ten',
    '--max-turns 0',
    '--role cook',
    '--fak',
  ];
  for (const mistyped of await Promise.all(wrong.map((args) => run(args)))) {
    expect(mistyped).toMatchObject({ code: 1, stdout: '' });
  }
  const fake = join(folder, 'fake');
  // These run at the same time and need separate folders, since a folder with an earlier run is
  // refused. The first uses the default folder, so the mistyped runs can't have left results in
  // it.
  const [capped, faked] = await Promise.all([
    run('--tickets web-31 --per-ticket-cap 0'),
    run('--fake --tickets WEB-33', fake),
  ]);
  expect(capped.stdout).toMatch(/ NO .* cap:run$/m);
  // With a cap of 0 the model isn't called, and the tests pass because the repository's code is
  // unchanged.
  expect(results()[0]).toMatchObject({ capHit: 'run', modelCalls: 0, testsPass: true });
  expect(faked.stdout).toContain('FAKE model (no spend)');
  expect(results(fake)[0]).toMatchObject({ commands: 1, commits: 0, factsPass: false });
  expect(models.google.requests).toEqual([]);
});

test.skipIf(!HAS_SANDBOX)(
  'if the tests already fail, the run ends before anything is spent',
  async () => {
    const { repo, out, run } = await prepare();
    models.google.reset();
    // The error's message would be the key itself if the tests could see it in their environment.
    // The check on stderr below thus shows that the key doesn't get through to them or into the
    // output.
    writeFileSync(
      join(repo, 'tests', 'page.test.js'),
      'throw new Error(process.env.GOOGLE_API_KEY)',
    );
    // A worktree is checked out from a commit, so the broken test would not be in it if it were
    // only saved. `-a` includes the file because git already tracks it.
    await testGit(repo, ['commit', '-qam', 'Break the tests']);
    const refused = await run('');
    expect(refused).toMatchObject({
      code: 1,
      stderr: expect.stringContaining('nothing was spent'),
    });
    expect(refused.stderr).not.toContain('key-of-the-test');
    // The folder itself remains, but the worktree used for trying the tests must be gone even
    // though the run was refused.
    expect(readdirSync(join(out, 'worktrees'))).toEqual([]);
    expect(models.google.requests).toEqual([]);
  },
);
