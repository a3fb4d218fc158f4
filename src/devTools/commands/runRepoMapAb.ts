/*
 * Measures how a map of the repository in the prompt changes the way a model gathers context for
 * recorded cases. The flags, the key and the cases are read first. The map then comes from a saved
 * file or is built with a model, and runRepoMapAb gathers the cases with it. The results so far
 * are written after each case together with the map they belong to, and a summary is printed at
 * the end.
 */
import { existsSync } from 'node:fs';
import { basename, dirname, join, resolve } from 'node:path';

import { composeArchitectureHead } from '../../core/context/architectureHead.ts';
import { buildRepoDigest } from '../../core/context/repoDigest.ts';
import { createEnrichmentLlm } from '../../core/run/enrichmentLlm.ts';
import type { RepoServices } from '../../core/tools/localRepoServices.ts';
import { emptyProjectMemorySections } from '../../data/memory/projectMemory.ts';
import { textField } from '../../shared/input.ts';
import { readJsonFile, writeJsonFile } from '../../shared/jsonFile.ts';
import { assertVerdict, readCasesToRun } from '../gather/gatherCases.ts';
import { runRepoMapAb } from '../gather/repoMapAb.ts';
import { renderRepoMapAb } from '../gather/repoMapAbText.ts';
import { createAbRepoServices } from '../sources/liveSources.ts';
import { readCount, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { newReportFile } from '../toolkit/reportFile.ts';
import { googleKey } from '../toolkit/toolKeys.ts';

/**
 * Fills in for a missing --model, and also builds the map whatever --model says, so runs that
 * compare gather models don't differ in who wrote the map.
 */
const DEFAULT_MODEL = 'gemini-3.5-flash';

await runCommand({
  path: import.meta.filename,
  about: `Does a map of the code in the prompt save lookups in the code? Gathers each recorded case with and
without a map. Needs a Google key in GOOGLE_API_KEY.`,
  flags: {
    cases: { value: 'FILE', help: 'the recorded cases; required' },
    repo: { value: 'FOLDER', help: 'the cases’ repository (the current folder)' },
    model: { value: 'MODEL', help: `the gather model (${DEFAULT_MODEL})` },
    maxTurns: { value: 'NUMBER', isNumber: true, help: 'maximum turns per run' },
    repeats: {
      value: 'NUMBER',
      isNumber: true,
      help: 'runs per case, each with and without the map (1)',
    },
    head: { value: 'FILE', help: 'saves the map, and reuses it in later runs' },
    out: { value: 'FOLDER', help: 'folder for the report (bakeoff-runs/repo-map-ab)' },
  },
  failure: '[repo-map-ab] failed:',
  async run({ cases: file, repo = '.', model = DEFAULT_MODEL, head: headFile, out, ...more }) {
    if (!file) throw new Error('missing --cases <repoMapCases.json>');
    const apiKey = googleKey();
    if (!apiKey) throw new Error('GOOGLE_API_KEY required (Gemini)');
    const maxTurns = readCount(more.maxTurns, '--maxTurns');
    // A missing --repeats means one run per case. A missing --maxTurns gets no default here, so
    // runRepoMapAb receives what readCount returned for it.
    const repeats = readCount(more.repeats, '--repeats') ?? 1;
    const cases = await readCasesToRun(file);
    // The path is resolved before its last part is taken, because the default '.' would otherwise
    // give '.' as the repository's name. For '.' inside /work/shop the name is shop.
    const repoServices = await createAbRepoServices(repo, {
      repoId: 'repo-under-test',
      name: basename(resolve(repo)),
    });
    // Model and repeats are part of the name: the defaults give report-gemini-3.5-flash-x1.
    const reportFile = newReportFile(
      out ?? join('bakeoff-runs', 'repo-map-ab'),
      `report-${model}-x${repeats}`,
    );
    const { head, repoMap, archDigest } = await loadOrBuildHead(
      headFile,
      repo,
      repoServices,
      apiKey,
    );
    // Without an orientation, both prompts would be the same.
    if (!head) throw new Error('the map has no orientation: there is nothing to compare');
    console.log(`[repo-map-ab] head ready (${head.length} chars). archDigest:\n${archDigest}\n`);

    const report = await runRepoMapAb(cases, {
      googleApiKey: apiKey,
      model,
      repoServices,
      architectureMap: head,
      compactRepoMap: repoMap,
      repeats,
      maxTurns,
      // Runs after each case with the report as it stands, so a run that breaks off still leaves
      // the finished cases. The map is stored with them, since the results can't be compared with
      // another run's without it.
      async onCase(known) {
        await reportFile.write({ ...known, head, archDigest });
        console.log(`  ${known.cases.length}/${cases.length} ${known.cases.at(-1)?.caseId}`);
      },
    });
    console.log(renderRepoMapAb(report, head.length));
    console.log(`\n  artifact: ${reportFile.path}`);
    // Comes last, so the summary and the report's path are already printed if this ends the run
    // with an error.
    assertVerdict(cases, report.totals.compared);
  },
});

/**
 * The three texts that are saved and reused together. The comparison uses head and repoMap, while
 * archDigest is only printed and kept in the report.
 */
interface Head {
  readonly head: string;
  readonly repoMap: string;
  readonly archDigest: string;
}

/**
 * Returns the saved map, or builds a new one. Each new map is slightly different, so a saved one makes
 * runs comparable.
 */
async function loadOrBuildHead(
  file: string | undefined,
  repo: string,
  repoServices: RepoServices,
  apiKey: string,
): Promise<Head> {
  // A named file that doesn't exist yet is no error: the map is built and saved there, and the
  // next run with the same --head finds it.
  if (file && existsSync(file)) {
    const kept = await readJsonFile(file);
    // A file without a head is refused instead of being rebuilt, so a wrong path never overwrites
    // some other JSON file. The other two texts may be missing and then become empty.
    if (textField(kept, 'head') === undefined) throw new Error(`${file} has no saved head`);
    const text = (name: keyof Head) => textField(kept, name) ?? '';
    const known = { head: text('head'), repoMap: text('repoMap'), archDigest: text('archDigest') };
    console.log(`[repo-map-ab] reusing saved head from ${file} (${known.head.length} chars)`);
    return known;
  }
  // Checked before the model is called, so that a map isn't built and then lost because it can't
  // be saved.
  if (file) assertWritableFolder(dirname(file));
  console.log(`[repo-map-ab] building tier-1 head for ${repo} …`);
  const llm = createEnrichmentLlm('google', apiKey, DEFAULT_MODEL);
  const repoDigest = await buildRepoDigest(repoServices, llm);
  if (!repoDigest) throw new Error('buildRepoDigest returned null — could not distill the repo');
  // The project memory is left empty, so the head depends on the repository's digest alone and not
  // on what some user has stored.
  const projectMemory = { sections: emptyProjectMemorySections() };
  const built = { head: composeArchitectureHead({ repoDigest, projectMemory }), ...repoDigest };
  // A saved map without an orientation would end every later run.
  if (file && built.head) {
    await writeJsonFile(file, built);
    console.log(`[repo-map-ab] saved head to ${file}`);
  }
  return built;
}
