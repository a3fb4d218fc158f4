/*
 * Compares gathering with and without an explicit context cache on recorded cases, and writes a
 * report that grows with each case. Options, key and cases are read first, so a mistake in them
 * ends the run before a cache is opened. The cache warmer is shared by all cases and is finished
 * once, after the comparison.
 */
import { join } from 'node:path';

import { DEFAULT_CACHE_AB_MODEL, renderCacheAb, runCacheAb } from '../gather/cacheAb.ts';
import { createGeminiCacheWarmer, openContextCaches } from '../gather/contextCaches.ts';
import { assertVerdict, readCasesToRun } from '../gather/gatherCases.ts';
import { readCount, runCommand, withCleanUp } from '../toolkit/commandLine.ts';
import { newReportFile } from '../toolkit/reportFile.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

await runCommand({
  path: import.meta.filename,
  about: `Does Gemini cache the part of a meeting's prompts that stays the same? Gathers each recorded case
with and without a cache. stampHead adds such a part to the cases. Needs a Google key in
GOOGLE_API_KEY.`,
  flags: {
    cases: { value: 'FILE', help: 'the recorded cases; required' },
    model: { value: 'MODEL', help: `the model to try (${DEFAULT_CACHE_AB_MODEL})` },
    maxTurns: { value: 'NUMBER', isNumber: true, help: 'maximum turns per run' },
    ttl: { value: 'SECONDS', isNumber: true, help: 'lifetime of a cache (600)' },
    out: { value: 'FOLDER', help: 'folder for the report (bakeoff-runs/cache-ab)' },
  },
  failure: '[cache-ab] failed:',
  async run({ cases: file, model = DEFAULT_CACHE_AB_MODEL, out, ...more }) {
    if (!file) throw new Error('missing --cases <gatherCases.json>');
    const googleApiKey = googleKey();
    if (!googleApiKey)
      throw new Error('GOOGLE_API_KEY required (gather + cache create are Gemini)');
    const maxTurns = readCount(more.maxTurns, '--maxTurns');
    const ttlSeconds = readCount(more.ttl, '--ttl');
    const cases = await readCasesToRun(file);
    console.log(`[cache-ab] ${cases.length} cases · ${model} · baseline vs explicit-cache`);
    const reportFile = newReportFile(out ?? join('bakeoff-runs', 'cache-ab'), `report-${model}`);
    const caches = await openContextCaches(googleApiKey);
    const cacheWarmer = createGeminiCacheWarmer(caches, ttlSeconds);
    // Wrapped in a function so that `withCleanUp` starts it and can pair it with `finish`. That
    // method is handed over without its object, so it must not rely on `this`.
    const run = () =>
      runCacheAb(cases, {
        googleApiKey,
        model,
        cacheWarmer,
        maxTurns,
        // `known` holds the cases done so far, and its last one has just finished. Writing it each
        // time means that a run cut off after 2 of 5 cases leaves those 2 in the report.
        async onCase(known) {
          await reportFile.write(known);
          console.log(`  ${known.cases.length}/${cases.length} ${known.cases.at(-1)?.caseId}`);
        },
      });
    const report = await withCleanUp(run, cacheWarmer.finish);
    console.log(renderCacheAb(report));
    console.log(`\n  artifact (full diff): ${reportFile.path}`);
    // Comes last, so that the table and the report's path are already on the screen if the verdict
    // fails the run.
    assertVerdict(cases, report.totals.compared);
  },
});
