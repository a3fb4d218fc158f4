/*
 * Replays each reference row, flattens the results into records, and derives the printed report
 * and the JSON file from them. The policy statistics use only the scorable records, while changes
 * and coverage are counted over all of them. The baseline totals act as a gate: unless they match
 * the reference, the run ends before the comparison is printed or written.
 */
import { join } from 'node:path';

import { roundTo } from '../../shared/figures.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { shortId } from '../voices/corpusFacts.ts';
import { wholeSpan } from '../voices/goldJoin.ts';
import { mapInPieces } from '../voices/mapInPieces.ts';
import { POLICIES, replayRow } from '../voices/policies.ts';
import { printPolicyReport } from '../voices/policyReport.ts';
import {
  countFired,
  isBaselineReproduced,
  openReference,
  printAudio,
  REPLAY_FLAGS,
} from '../voices/referenceReplay.ts';
import { printHeading } from '../voices/reportText.ts';
import { countChanges, countCoverage, scoreLine } from '../voices/scoredLines.ts';
import type { Span } from '../voices/spans.ts';
import { judgeBy } from '../voices/verdicts.ts';
import {
  createPolicyStatistics,
  LAMBDAS,
  lambdaStar,
  resampleWindows,
  utilityOf,
} from '../voices/windowBootstrap.ts';

await runCommand({
  path: import.meta.filename,
  about: `Compares three ways to treat a name that a known voice contradicts: keep it, withhold it, or replace
it with the voice's name. Replays the reference recording and writes policy3.json.`,
  flags: REPLAY_FLAGS,
  mayLackValues: true,
  failure: '[policyReplay]',
  async run(options) {
    const reference = await openReference(options);
    const { facts, out, recording, rows, canon, opinionOf, goldOf } = reference;
    const tag = shortId(facts.referenceBundle);
    // The reps are sorted as text, so 1, 2 and 10 would be printed as "1,10,2". This only affects
    // the label.
    const reps = [...new Set(rows.map(({ rep }) => String(rep)))].toSorted().join(',');
    printAudio(recording);
    console.log(`${tag} model rows: ${rows.length} cells (A_asRun / frame / reps ${reps})`);
    const judge = judgeBy(canon);
    // Gold is looked up for wholeSpan(span), while opinionOf is handed to replayRow unchanged.
    const goldIn = (span: Span) => goldOf(wholeSpan(span));
    const replayed = await mapInPieces(rows, 'rows', (row) =>
      replayRow(row, { opinionOf, goldOf: goldIn, judge }),
    );
    // One flat record per replayed line, used by the counts, the report and the file. A span from
    // a = 1200 to b = 3700 gives a durMs of 2500. priorCos is 0 if nothing fired, so a 0 there
    // isn't necessarily a measured similarity.
    const recs = replayed.map((line) => ({
      k: line.row.k,
      rep: line.row.rep,
      ...line.span,
      durMs: line.span.b - line.span.a,
      claim: line.claim,
      isSelfLabelled: line.isSelfLabelled,
      ...scoreLine(line),
      priorCos: line.fired ? roundTo(line.opinion?.cos ?? 0, 3) : 0,
    }));

    // The records marked inD form the denominator D.
    const scorable = recs.filter(({ inD }) => inD);
    // Several records can share a window, so the k values are made unique. The comparison is
    // numeric because the default sort would put 10 before 2.
    const windows = [...new Set(scorable.map(({ k }) => k))].toSorted((a, b) => a - b);
    const statistics = createPolicyStatistics(windows, resampleWindows(windows.length), scorable);
    const { totals } = statistics;
    const { correct, wrong, hedged } = totals.BASELINE;
    console.log(
      `\nBASELINE (un-hedged): correct ${correct}  wrong ${wrong}  hedge-labelled ${hedged}`,
    );
    // Returning here leaves a policy3.json from an earlier run as it was.
    if (!isBaselineReproduced(facts, totals.BASELINE)) return;

    // Counts every replayed line, scorable or not, so fired and silent together can exceed D.
    const { fired, silent } = countFired(replayed.map(({ opinion }) => opinion));
    printHeading(
      96,
      `THREE-POLICY BENCHMARK — ${tag} real model output, prints from the OTHER ${reference.otherMeetings} meetings`,
      `prior fired / silent: ${fired} / ${silent}   ·   scorable denominator D = ${scorable.length} utterances over ${windows.length} windows x ${new Set(rows.map(({ rep }) => rep)).size} reps`,
    );
    const changes = countChanges(recs);
    const coverage = countCoverage(recs);
    printPolicyReport(statistics, recs, changes, coverage, canon);

    const { caught, cost, w2c, w2w, c2w, c2c, unverified, verified } = changes;
    const report = join(out, 'policy3.json');
    // Utility is stored by policy and then by lambda. Object keys are text, so whoever reads the
    // file has to turn the lambdas back into numbers. The unscorable count is a difference: 50
    // named lines, 42 of them scorable, give 8.
    await writeJsonFile(report, {
      windows: windows.length,
      D: scorable.length,
      baseline: totals.BASELINE,
      hedge: { catch: caught, cost },
      rename: { w2c, w2w, c2w, c2c, unverified, verified },
      renameSelfGuarded: {
        w2c: changes.sgW2C,
        c2w: changes.sgC2W,
        unverified: changes.sgUnverified,
        firedOnSelf: changes.firedOnSelf,
      },
      utility: Object.fromEntries(
        POLICIES.map((policy) => [
          policy,
          Object.fromEntries(LAMBDAS.map((lambda) => [lambda, utilityOf(totals[policy], lambda)])),
        ]),
      ),
      crossoverLambda: {
        RENAME: lambdaStar(totals, 'RENAME'),
        RENAME_SG: lambdaStar(totals, 'RENAME_SG'),
      },
      coverage: { ...coverage, unscorable: coverage.named - coverage.scorable },
      recs,
    });
    console.log(`\nwrote ${report}`);
  },
});
