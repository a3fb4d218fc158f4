/*
 * Runs the command-line experiments on gathering, caching, repository maps and drill-down against
 * local model and service servers, and checks their output, their reports and the requests they
 * sent. Prepared answers choose a behaviour by model name, so a test picks a behaviour by passing
 * a model. The servers are shared by all tests, and their recorded requests are reset wherever a
 * test counts them. Files go into a new folder per test, which is also the working directory of
 * the tools.
 */
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import type { PreparedAnswer } from '../../../standins/models/answers.ts';
import { geminiFailures } from '../../../standins/models/gemini.ts';
import { type ModelStandins, startModelStandins } from '../../../standins/models/modelStandins.ts';
import type { ScriptedServer } from '../../../standins/models/scriptedServer.ts';
import { makeSampleRepository } from '../../../standins/repository/makeSampleRepository.ts';
import { cardAnswers } from '../../../standins/sampleMeeting/cardAnswers.ts';
import { readRecording } from '../../../standins/sampleMeeting/recording.ts';
import { repoDigestAnswers } from '../../../standins/sampleMeeting/repoDigestAnswers.ts';
import { writeSampleDump } from '../../../standins/sampleMeeting/sampleDump.ts';
import { SERVICES_VARIABLE } from '../../../standins/services/sampleKeys.ts';
import { startServiceStandins } from '../../../standins/services/serviceStandins.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { partitionFolder } from '../../data/memory/partitionFolder.ts';
import { newTestFolder } from '../../shared/testFolder.ts';
import type { CacheAbReport } from '../gather/cacheAb.ts';
import type { GatherAbReport } from '../gather/gatherAb.ts';
import type { RepoMapAbReport } from '../gather/repoMapAb.ts';
import { runTool } from '../toolkit/testTool.ts';

const STANDINS = join(import.meta.dirname, '../../../standins');
const CASES = join(STANDINS, 'testWorld', 'gatherCases.json');
const CREDS = join(STANDINS, 'testWorld', 'workTools.json');

/** Finds no card worth making. */
const LAZY_MODEL = 'gemini-3.1-flash-lite';
/**
 * Returns undefined for other models, which leaves the request to the remaining prepared answers.
 * The same holds for the two answers below.
 */
const lazy: PreparedAnswer = ({ model }) =>
  model === LAZY_MODEL ? { text: 'NO_TOPIC', usage: { input: 1000 } } : undefined;

const CARD = { type: 'context', title: 'Retries', sections: [{ items: ['In the worker.'] }] };

/** Only looks into the code if its prompt doesn't say where things are. */
const MAP_READER = 'gemini-3.6-flash';
/**
 * Emits the card at once, but just when tools are offered and the first user text contains the
 * map. Without the map it steps aside, and another answer looks into the code, which is the
 * difference the repository map test measures.
 */
const readsMap: PreparedAnswer = ({ model, userTexts, tools }) =>
  model === MAP_READER && tools.length > 0 && userTexts[0]?.includes('Architecture map')
    ? {
        calls: [
          {
            name: 'emit_surfacing_card',
            args: CARD,
          },
        ],
      }
    : undefined;

/** Reads the first ticket that its search finds. */
const READS_ON = 'gemini-3.7-flash';
/**
 * Has no state of its own: the number of tool results in the request tells which turn it is. No
 * result leads to the search, one to reading a ticket, two to the card.
 */
const readsOn: PreparedAnswer = ({ model, toolResults }) => {
  if (model !== READS_ON) return undefined;
  const [found, read] = toolResults;
  if (!found) return { calls: [{ name: 'search_jira', args: { query: 'orders' } }] };
  // Takes the first thing that looks like a ticket key, such as ORD-4, from the text of the search
  // result. The key isn't fixed here, so the second call depends on what the search really
  // returned.
  const [key] = /[A-Z]+-\d+/.exec(found) ?? [];
  if (!read) return { calls: [{ name: 'get_jira_ticket', args: { key } }] };
  return { calls: [{ name: 'emit_surfacing_card', args: CARD }] };
};

let models: ModelStandins;
let services: ScriptedServer;
beforeAll(async () => {
  models = await startModelStandins({
    prepared: [lazy, readsMap, readsOn, repoDigestAnswers, cardAnswers],
  });
  services = await startServiceStandins();
});
afterAll(() => Promise.all([models.close(), services.close()]));

/**
 * The tools run in the test's folder, so relative arguments such as "order-service" or
 * "stamped.json" and the report folders are resolved there.
 */
const run = (tool: string, args: readonly string[], cwd: string) =>
  runTool(
    tool,
    args,
    {
      GOOGLE_GENERATIVE_AI_API_KEY: 'key-of-the-test',
      GOOGLE_GEMINI_BASE_URL: models.google.url,
      [SERVICES_VARIABLE]: services.url,
    },
    cwd,
  );

test('a cheaper model that loses cards is shown as such, with what both models looked up', async () => {
  const folder = newTestFolder();
  await makeSampleRepository(join(folder, 'order-service'));
  const args = ['--cases', CASES, '--creds', CREDS, '--repo-root', 'order-service'];
  const compared = await run('runGatherAb', [...args, '--candidate', LAZY_MODEL], folder);
  expect(compared).toMatchObject({ code: 0, stderr: '' });
  expect(compared.stdout).toContain('candidate DROPPED 2 card(s)');
  const out = join(folder, 'bakeoff-runs', 'gather-ab');
  // After the first run the folder holds a single report, so its name needn't be known. This has
  // to be read before the second run adds another.
  const [name = ''] = readdirSync(out);
  const { cases, totals } = JSON.parse(readFileSync(join(out, name), 'utf8')) as GatherAbReport;
  // Two cases with a card from the baseline alone and one with none from either add up to the
  // three compared, so the candidate made no card at all. The two are the dropped cards in the
  // message above.
  expect(totals).toMatchObject({ cases: 3, compared: 3, onlyBaseline: 2, neither: 1 });
  expect(cases[0]?.baseline.toolNames).toEqual(
    expect.arrayContaining(['search_jira', 'search_confluence', 'grep', 'emit_surfacing_card']),
  );
  // The card has to contain both a ticket and a source file, which shows that results from the
  // services and from the repository reached it.
  const texts = JSON.stringify(cases[0]?.baseline.card);
  expect(texts).toContain('ORD-4');
  expect(texts).toContain('src/retrySettings.ts');

  // A second run is saved next to the first. This one may search earlier meetings.
  const memories = join(folder, 'memories');
  // Opening and closing the database puts a store where the archive of this user is expected,
  // before the tool is told to search it.
  openDatabase(join(partitionFolder(memories, 'mira@work'), 'store.db')).close();
  const archive = ['--meetings-root', memories, '--meetings-user', 'mira@work'];
  const again = await run('runGatherAb', [...args, '--candidate', LAZY_MODEL, ...archive], folder);
  expect(again).toMatchObject({ code: 0, stdout: expect.stringContaining('archive: ') });
  expect(readdirSync(out)).toHaveLength(2);
});

test('the beginning of a prompt is cached for one case at a time, and read in each of its turns', async () => {
  // The first two commands can run side by side because one reads the original cases and the other
  // writes a new file. The cached run has to wait for that file.
  const folder = newTestFolder();
  const [bare, stamped] = await Promise.all([
    run('runCacheAb', ['--cases', CASES], folder),
    run('stampHead', ['--cases', CASES, '--out', 'stamped.json'], folder),
  ]);
  // Its head is empty, so no cache was requested.
  expect(bare).toMatchObject({
    code: 0,
    stdout: expect.stringContaining('cache created:         0/3'),
  });
  expect(stamped.stdout).toContain('repos 41 · jira 12 · spaces 8 · archMap 2268 chars');
  // Drops the requests of the two commands above, so that the list checked at the end belongs to
  // the cached run alone.
  models.google.reset();
  const cached = await run('runCacheAb', ['--cases', 'stamped.json', '--ttl', '120'], folder);
  expect(cached).toMatchObject({ code: 0, stderr: '' });
  const out = join(folder, 'bakeoff-runs', 'cache-ab');
  // The run without a head has already saved a report for this model in the same folder, hence the
  // 2 in the name.
  const report = readFileSync(join(out, 'report-gemini-3.5-flash-2.json'), 'utf8');
  const { cases, totals } = JSON.parse(report) as CacheAbReport;
  expect(totals).toMatchObject({ compared: 3, casesCacheCreated: 2, cachedEmitted: 2 });
  const [{ cached: first } = {}] = cases;
  // The whole prefix is read from the cache in each turn: a prefix of 500 tokens over 3 turns
  // would have to give 1,500. A turn that missed the cache would make the sum smaller.
  expect(first?.cacheReadTokens).toBe((first?.cachedPrefixTokens ?? 0) * (first?.numTurns ?? 0));
  const ofCaches = models.google.requests.filter(({ path }) => path.includes('cachedContents'));
  // The order matters as much as the number: the first cache is deleted before the second is
  // created, so two never exist at once. Two pairs match the two caches in the totals.
  expect(ofCaches.map(({ method }) => method)).toEqual(['POST', 'DELETE', 'POST', 'DELETE']);
  expect(ofCaches[0]?.json).toMatchObject({ ttl: '120s' });
});

test('a cache is deleted after the reads, even if they fail', async () => {
  models.google.reset();
  const probe = await run('runCacheDiscountProbe', ['--reads', '2'], newTestFolder());
  expect(probe).toMatchObject({ code: 0, stdout: expect.stringMatching(/reads: +2\n/) });
  const create = models.google.requests.find(({ method }) => method === 'POST');
  expect(JSON.stringify(create?.json)).not.toContain('"tools"');
  models.google.reset();
  // The first scripted reply lets the cache be created, the second makes the read after it fail.
  // The tool must report that error and still send the deletion as its last request.
  models.google.script(
    (request) => ({ status: 200, body: { name: 'cachedContents/one', model: request.path } }),
    geminiFailures.internal(),
  );
  const failed = await run('runCacheDiscountProbe', [], newTestFolder());
  expect(failed).toMatchObject({ code: 1, stderr: expect.stringContaining('An internal error') });
  expect(models.google.requests.at(-1)?.method).toBe('DELETE');
});

test('a map of the code in the prompt is compared with looking into the code', async () => {
  const folder = newTestFolder();
  await makeSampleRepository(join(folder, 'order-service'));
  const args = ['--cases', CASES, '--repo', 'order-service', '--model', MAP_READER];
  const kept = ['--head', 'head.json', '--repeats', '2'];
  const compared = await run('runRepoMapAb', [...args, ...kept], folder);
  expect(compared).toMatchObject({ code: 0, stderr: '' });
  const out = join(folder, 'bakeoff-runs', 'repo-map-ab', `report-${MAP_READER}-x2.json`);
  const { cases, totals } = JSON.parse(readFileSync(out, 'utf8')) as RepoMapAbReport;
  // With two repeats, the run without the map searches the code once per repeat, giving [1, 1] and
  // a grep total of 2. With the map it goes straight to the card both times, so the calls are [0,
  // 0] and two cards are emitted.
  expect(cases[0]).toMatchObject({
    off: { repoCallsPerRun: [1, 1], breakdownTotals: { grep: 2 } },
    on: { repoCallsPerRun: [0, 0], emittedCount: 2 },
  });
  expect(totals).toMatchObject({ compared: 3, onRepoCallsTotal: 0, failedRuns: 0 });

  // Without an orientation, both conditions would be the same. Nobody should pay for that.
  writeFileSync(join(folder, 'head.json'), '{"head":"","repoMap":"- src/"}');
  models.google.reset();
  expect(await run('runRepoMapAb', [...args, ...kept], folder)).toMatchObject({ code: 1 });
  // The exit code alone would also fit a failure halfway through. The empty list proves that the
  // tool stopped before asking a model.
  expect(models.google.requests).toEqual([]);
});

test('a model that reads on after a search is distinguished from one that doesn’t', async () => {
  const folder = newTestFolder();
  await writeSampleDump(join(folder, 'meeting.jsonl'), await readRecording());
  const probe = (model: string) =>
    run('probeDrillDownAdoption', ['meeting.jsonl', '--model', model], folder);
  // Both probes read the same dump and differ in the model alone, so they can run at the same
  // time.
  const [adopted, ignored] = await Promise.all([probe(READS_ON), probe('gemini-3.5-flash')]);
  expect(adopted).toMatchObject({ code: 0, stderr: '' });
  expect(adopted.stdout).toContain('search_jira → get_jira_ticket → emit_surfacing_card');
  // A dot doesn't match a line break, so ADOPTED has to open the line right after the count.
  // Searching for the bare word would also succeed on "NOT ADOPTED".
  expect(adopted.stdout).toMatch(/DRILL-DOWN CALLS: 1 .*\nADOPTED/);
  expect(ignored.stdout).toContain('NOT ADOPTED');
});
