/*
 * Replays the model's rows from a reference recording through a rule that withholds some names,
 * and weighs the wrong names this removes against the correct ones it loses. The opened reference
 * supplies the rows, the voice opinions and the manual labels, and replayRow turns the rows into
 * judged lines. The un-hedged counts come first, and the run goes no further unless they match the
 * known facts. The withheld lines then feed the printed tally, hedge.json and the audio page, so
 * all three describe the same set.
 */
import { join } from 'node:path';

import { roundTo } from '../../shared/figures.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { shortId } from '../voices/corpusFacts.ts';
import { largestFirst, wholeSpan } from '../voices/goldJoin.ts';
import { type Withheld, writeHedgeAudit } from '../voices/hedgeAudit.ts';
import { mapInPieces } from '../voices/mapInPieces.ts';
import { replayRow } from '../voices/policies.ts';
import {
  countFired,
  isBaselineReproduced,
  openReference,
  REPLAY_FLAGS,
} from '../voices/referenceReplay.ts';
import { printHeading, share } from '../voices/reportText.ts';
import type { Span } from '../voices/spans.ts';
import { judgeBy, outcomeOf } from '../voices/verdicts.ts';

await runCommand({
  path: import.meta.filename,
  about: `Shows what it would have gained and cost to withhold names that a known voice contradicts, on the
real model output of the reference recording. Writes hedge.json and a page for checking by ear.`,
  flags: REPLAY_FLAGS,
  mayLackValues: true,
  failure: '[hedgeReplay]',
  async run(options) {
    const reference = await openReference(options);
    const { facts, out, recording, rows, canon, opinionOf, goldOf } = reference;
    const tag = shortId(facts.referenceBundle);
    const reps = [...new Set(rows.map(({ rep }) => rep))].join(',');
    console.log(`${tag} model rows: ${rows.length} cells (A_asRun / frame / reps ${reps})`);
    const judge = judgeBy(canon);
    // A span is widened by wholeSpan before its label is looked up, so the replay asks for gold by
    // that form and not by the bare span.
    const goldIn = (span: Span) => goldOf(wholeSpan(span));
    const lines = await mapInPieces(rows, 'rows', (row) =>
      replayRow(row, { opinionOf, goldOf: goldIn, judge }),
    );
    // Counts over all lines, withheld or not, by the verdict on the name as the model gave it.
    // These are the totals that the catch and the cost are later set against.
    const count = (verdict: string) =>
      lines.filter(({ verdict: { BASELINE } }) => BASELINE === verdict).length;
    const base = { correct: count('correct'), wrong: count('wrong') };
    console.log(`\nbaseline (un-hedged): correct ${base.correct}  wrong ${base.wrong}`);
    // Gains and costs mean nothing against a baseline that differs from the recorded one, so the
    // run ends here and writes neither the JSON nor the page.
    if (!isBaselineReproduced(facts, base)) return;

    const withheld = lines
      .filter(({ fired }) => fired)
      .map(({ row, claim, opinion, verdict, span }): Withheld => {
        // The verdict is that of the name before it was withheld. An outcome of "hedged" at this
        // point is reported as "unscorable", which keeps it out of both catch and cost.
        const outcome = outcomeOf(verdict.BASELINE);
        return {
          k: row.k,
          rep: row.rep,
          claim,
          said: opinion?.name ?? '',
          cos: roundTo(opinion?.cos ?? 0, 3),
          verdict: outcome === 'hedged' ? 'unscorable' : outcome,
          ...span,
        };
      });
    const held = (verdict: string) => withheld.filter((line) => line.verdict === verdict).length;
    const [caught, cost, unscorable] = [held('wrong'), held('correct'), held('unscorable')];
    // Counts the opinions of all lines, whereas the number of names withheld covers just the lines
    // whose own fired flag is set, so the two figures can differ.
    const { fired, silent } = countFired(lines.map(({ opinion }) => opinion));
    printHeading(
      78,
      `SHIPPED HEDGE on ${tag} real model output, prints from the OTHER ${reference.otherMeetings} meetings`,
    );
    console.log(`  prior fired / silent      : ${fired} / ${silent}
  names withheld            : ${withheld.length}
    CATCH (was wrong)       : ${caught}   of ${base.wrong} wrong names in the stream
    COST  (was correct)     : ${cost}   of ${base.correct} correct names
    unscorable (no gold)    : ${unscorable}
  catch/cost                : ${share(caught, cost, 2)}
  wrong names left standing : ${base.wrong - caught}

  what got withheld, by claim → prior:`);
    const changes = new Map<string, number>();
    for (const { claim, said, verdict } of withheld) {
      // The verdict is part of the key, so the same claim and prior name take two rows if they
      // were wrong in one place and correct in another.
      const key = `${claim} → prior said ${said} [${verdict}]`;
      changes.set(key, (changes.get(key) ?? 0) + 1);
    }
    for (const [key, times] of largestFirst(changes)) {
      console.log(`    ${String(times).padStart(3)}x  ${key}`);
    }

    const report = join(out, 'hedge.json');
    const result = { base, catch: caught, cost, unscorableHeld: unscorable, withheld };
    await writeJsonFile(report, result);
    const clips = await writeHedgeAudit(out, tag, recording, withheld);
    console.log(`\nwrote ${report} and audit.html (${clips} clips)`);
  },
});
