/*
 * Replays the reference recording and compares three ways to cut a line's audio: SHIPPED, CLIPPED
 * and SPLIT. Names are audited first, because every score depends on them. Two gates follow: the
 * baseline must match its expected figures, and no verdict may differ between geometries. Only
 * then are the reports computed, printed and written to spanGeometry.json, so that file comes only
 * from a run that passed both.
 */
import { join } from 'node:path';

import { writeJsonFile } from '../../shared/jsonFile.ts';
import { runCommand } from '../toolkit/commandLine.ts';
import { reportClip, reportPriorEffect } from '../voices/geometryEffects.ts';
import { printSideBySide, reportGeometry, WIDTH } from '../voices/geometryReport.ts';
import { matchNames } from '../voices/nameMatches.ts';
import {
  isBaselineReproduced,
  openReference,
  printAudio,
  REPLAY_FLAGS,
  type ReferenceReplay,
} from '../voices/referenceReplay.ts';
import { printHeading } from '../voices/reportText.ts';
import { REPLAY_USER } from '../voices/scratchStore.ts';
import {
  type GeometryRecord,
  linesUnder,
  replayGeometries,
  rostersByWindow,
} from '../voices/spanGeometry.ts';
import { resampleWindows } from '../voices/windowBootstrap.ts';

/**
 * Limits only what is printed. The file of flips gets all of them.
 */
const FLIPS_SHOWN = 40;

await runCommand({
  path: import.meta.filename,
  about: `Shows what changes if a line is heard and scored by the far end's speech alone, instead of by
everything between it and the next line. Replays the reference recording and writes
spanGeometry.json.`,
  flags: {
    ...REPLAY_FLAGS,
    rosterMode: {
      value: 'meeting|causal',
      help: 'whether each window knows all names of the meeting, or only the earlier ones (meeting)',
    },
  },
  mayLackValues: true,
  failure: '[spanGeometryReplay]',
  async run(options) {
    const reference = await openReference(options);
    const { facts, out, recording, rows, canon } = reference;
    printAudio(recording);
    console.log(`model rows: ${rows.length} cells`);
    const rosters = rostersOf(reference, options.rosterMode || 'meeting');
    const { recs, prior } = await replayGeometries(reference, rosters);
    // The audit uses the roster of the highest window number. Without any windows Math.max gives
    // -Infinity, the lookup finds nothing and the roster is empty.
    auditNames(reference, recs, rosters.get(Math.max(...rosters.keys())) ?? []);

    const base = { correct: 0, wrong: 0, hedged: 0 };
    // Counts only the lines that can be scored under SHIPPED. The outcome is itself the name of
    // the counter, so a new kind of outcome needs a counter here.
    for (const { inD, outcome } of linesUnder(recs, 'SHIPPED')) {
      if (inD) base[outcome.BASELINE] += 1;
    }
    const { correct, wrong } = facts.expectedBaseline;
    console.log(
      `\nbaseline: correct ${base.correct} (expected ${correct})  wrong ${base.wrong} (expected ${wrong})`,
    );
    const complaint = 'the shipped-geometry gold join drifted; every number is void.';
    // The order of the two gates matters: comparing geometries means nothing while the starting
    // figures are off.
    if (!isBaselineReproduced(facts, base, complaint)) return;
    if (!(await isVerdictKept(recs, out))) return;

    // The comparison function is needed because the default sort compares as text and would put
    // window 10 before window 2.
    const windows = [...new Set(recs.map(({ k }) => k))].toSorted((a, b) => a - b);
    // Drawn once and shared by all the reports, so that differences between geometries don't come
    // from different random samples.
    const resamples = resampleWindows(windows.length);
    const report = { recs, windows, resamples, canon };
    const summary = {
      SHIPPED: reportGeometry('SHIPPED', prior.SHIPPED, report),
      CLIPPED: reportGeometry('CLIPPED', prior.CLIPPED, report),
      SPLIT: reportGeometry('SPLIT', prior.SPLIT, report),
    };
    printSideBySide(summary, windows.length);
    const clip = reportClip(recs);
    const effect = reportPriorEffect(recs, windows, resamples);
    const path = join(out, 'spanGeometry.json');
    await writeJsonFile(path, { summary, clip, prior: effect, recs });
    console.log(`\nwrote ${path}`);
  },
});

/**
 * Returns the names known in each window. In meeting mode every window gets the full roster, and
 * in causal mode a window keeps its own.
 */
function rostersOf({ rows }: ReferenceReplay, mode: string): Map<number, readonly string[]> {
  const causal = rostersByWindow(rows);
  // Takes the last entry as the full roster, which relies on the windows being in order and the
  // rosters growing from one to the next.
  const full = [...causal.values()].at(-1) ?? [];
  console.log(`rosterMode=${mode}  ·  full roster (${full.length}): ${full.join(' | ')}`);
  if (mode === 'meeting') return new Map([...causal.keys()].map((k) => [k, full]));
  if (mode === 'causal') {
    // Finds the first window whose roster is complete. With 2, 4, 5 and 5 names in windows 0 to 3,
    // that is window 2.
    const [k] = [...causal].find(([, roster]) => roster.length === full.length) ?? [];
    console.log(`  causal: the roster only reaches its full ${full.length} names at k=${k}`);
  }
  return causal;
}

/** Compares every known person with every spelling. A single wrong match spoils all later figures. */
function auditNames(
  { store, facts }: ReferenceReplay,
  recs: readonly GeometryRecord[],
  roster: readonly string[],
): void {
  const people = store.listPeople(REPLAY_USER).map(({ name }) => name);
  const rows = matchNames(people, recs, facts.engineer, roster);
  printHeading(
    WIDTH,
    `⭐ NAME-MATCH AUDIT — ${people.length} enrolled prints x ${rows.length} model spellings`,
  );
  const sign = (isMatch: boolean) => (isMatch ? 'Y' : '.');
  // Collected while the table is printed and listed after it, so the changes aren't lost among
  // many rows.
  const changed: string[] = [];
  for (const { claim, lines, people: matches } of rows) {
    const cells = matches.map(({ person, before, after }) => {
      // An unchanged pair shows one sign, such as Y. A match that the roster took away shows Y→.
      // and goes on the list.
      if (before === after) return `${person}:${sign(before)}`;
      changed.push(`${person} x "${claim}" (${lines} utterances): ${before} → ${after}`);
      return `${person}:${sign(before)}→${sign(after)}`;
    });
    console.log(`  ${String(lines).padStart(4)}x ${`"${claim}"`.padEnd(22)} ${cells.join(' ')}`);
  }
  console.log(`\n  MATCH VERDICTS CHANGED BY THE ROSTER FIX: ${changed.length}`);
  for (const change of changed) console.log(`    ${change}`);
  if (changed.length === 0) console.log('    (none — the fix is inert on this corpus)');
}

/**
 * Returns whether all verdicts stay the same. Another geometry may make more lines scorable, but must
 * never change a verdict. If it does, the process ends with status 3.
 */
async function isVerdictKept(recs: readonly GeometryRecord[], out: string): Promise<boolean> {
  printHeading(
    WIDTH,
    '⭐ IDENTICAL-VERDICT GUARD (pre-registered, AMENDMENT 1; re-run for SPLIT under AMENDMENT 2)',
  );
  console.log(`  scorable under SHIPPED : ${recs.filter(({ g }) => g.SHIPPED.inD).length}`);
  // Each geometry is compared with SHIPPED, not with the other. The first one with a flip ends the
  // check, so SPLIT isn't examined if CLIPPED has failed.
  for (const geometry of ['CLIPPED', 'SPLIT'] as const) {
    const scorable = recs.filter(({ g }) => g[geometry].inD);
    const both = scorable.filter(({ g }) => g.SHIPPED.inD);
    // Only lines that can be scored under both geometries can flip. If 120 lines are scorable
    // under CLIPPED and 100 of them also under SHIPPED, the other 20 are new and can't count as
    // changed.
    const flips = both.filter(({ g }) => g.SHIPPED.base !== g[geometry].base);
    const [ofAll, ofBoth] = [scorable, both].map(({ length }) => String(length).padStart(4));
    console.log(
      `  ${geometry.padEnd(8)} scorable ${ofAll}   scorable under BOTH ${ofBoth}   verdict FLIPS ${flips.length}`,
    );
    if (flips.length === 0) continue;
    for (const { k, rep, a, b, spanMs, clipMs, claim, g } of flips.slice(0, FLIPS_SHOWN)) {
      const [was, is] = [g.SHIPPED, g[geometry]];
      console.log(
        `    k=${k} rep=${rep} [${a},${b}) span ${spanMs}ms clip ${clipMs}ms  claim="${claim}"  SHIPPED ${was.base}(gold ${was.goldName}) → ${geometry} ${is.base}(gold ${is.goldName})`,
      );
    }
    console.error(
      `\n⛔ ABORT — ${flips.length} verdict(s) flipped under ${geometry}. The geometry change is doing something other than declaring more things scorable. The run is VOID until this is explained.`,
    );
    // Saved under the geometry's name with every flip, because the caller stops after this and
    // writes no spanGeometry.json.
    await writeJsonFile(join(out, `spanGeometry_FLIPS_${geometry}.json`), flips);
    // Sets the status without ending the process at once, so pending output is still written and
    // the caller can return normally.
    process.exitCode = 3;
    return false;
  }
  console.log(
    '  ✓ every utterance scorable under both geometries received the IDENTICAL verdict, for BOTH arms',
  );
  return true;
}
