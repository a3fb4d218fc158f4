/*
 * Feeds the recordings one by one through rawRecordsOf, each with the store kept under its own
 * name, and gathers the raw records, enrolled names and meeting rosters into one JSON file. The
 * work has two passes: the first loop finds the stores, checks the recordings and reads the model
 * rows, and the second opens each store and makes the records. One people table serves the whole
 * run, and its unmapped spellings are read only after the last lookup made here. The audits
 * printed along the way are for the reader of the console; of them, only the unmapped spellings
 * and the line per recording also reach the file.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';

import {
  MIN_PRIOR_SPAN_SECONDS,
  VOICEPRINT_ACCEPT_COS,
} from '../../agent/asr/perception/nameHedge.ts';
import { corpusRoot } from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { readList, runCommand } from '../toolkit/commandLine.ts';
import { assertWritableFolder } from '../toolkit/outputFolder.ts';
import { readCorpusFacts, replayFolder } from '../voices/corpusFacts.ts';
import { COVER_FRAC, COVER_MS, largestFirst } from '../voices/goldJoin.ts';
import { readCorpusRows, readReferenceRows } from '../voices/modelRows.ts';
import { matchNames } from '../voices/nameMatches.ts';
import { createPeopleTable, type PeopleTable } from '../voices/peopleTable.ts';
import { rawRecordsOf } from '../voices/rawRecords.ts';
import { isComplete, readRecording, readStart } from '../voices/recording.ts';
import { printHeading } from '../voices/reportText.ts';
import { openTaughtStore, storeFileIn, warnIfTaughtBy } from '../voices/scratchStore.ts';
import { isScorable } from '../voices/verdicts.ts';
import { requireEmbedder } from '../voices/voiceOpinions.ts';

const WIDTH = 100;
const DEFAULT_STORES = './bakeoff-runs/corpus-lomo';
const DEFAULT_OUT = './bakeoff-runs/corpus-policy';

await runCommand({
  path: import.meta.filename,
  about: `Replays the naming policies over all labelled recordings, each with the voices learnt from the
others. Writes everything that a scorer needs to corpusRaw.json, but scores nothing itself.`,
  flags: {
    root: { value: 'FOLDER', help: 'folder with the recordings' },
    run: { value: 'FOLDER', help: 'the recorded model output' },
    stores: {
      value: 'FOLDER',
      help: `folder with one store per recording, from enrolmentReplay --hold-out (${DEFAULT_STORES})`,
    },
    out: { value: 'FOLDER', help: `folder for the records (${DEFAULT_OUT})` },
    bundles: { value: 'IDS', help: 'only these recordings, separated by commas' },
  },
  mayLackValues: true,
  failure: '[corpusPolicyReplay]',
  async run(options) {
    const facts = await readCorpusFacts();
    const table = createPeopleTable(facts.people);
    // The fallbacks here use || rather than ??, so that a flag with an empty value also gets its
    // default.
    const root = options.root || corpusRoot();
    const wanted = readList(options.bundles);
    // Without --bundles the list is empty, and all recordings in the corpus facts are replayed.
    const bundles = wanted.length > 0 ? wanted : facts.bundles;
    const unknownBundles = bundles.filter((bundle) => !facts.bundles.includes(bundle));
    if (unknownBundles.length > 0)
      throw new Error(`corpus.json has no ${unknownBundles.join(', ')}`);

    // Everything is checked before the long work begins.
    const inputs = [];
    for (const bundle of bundles) {
      // Each recording has a folder of its own below the stores folder. Its store must have been
      // taught without that recording, or the voices would be tested on the speech they were
      // learnt from.
      const storePath = storeFileIn(join(options.stores || DEFAULT_STORES, bundle));
      if (!existsSync(storePath)) {
        throw new Error(`⛔ no leave-one-out store for ${bundle} at ${storePath}`);
      }
      if (!isComplete(bundle, root))
        throw new Error(`${bundle} has no audio or no labelled speakers`);
      const startMs = await readStart(bundle, root);
      const run = options.run || replayFolder('run');
      // The reference recording has its own reader, which takes no recording name. Both readers
      // get the start time, and their rows go through the same steps from here on.
      const isReference = bundle === facts.referenceBundle;
      const rows = isReference
        ? await readReferenceRows(run, startMs)
        : await readCorpusRows(run, bundle, startMs);
      // Only the path of the store is kept, so that no store is open yet when a later recording
      // fails its check.
      inputs.push({ bundle, storePath, rows });
    }
    const out = options.out || DEFAULT_OUT;
    // The result is written at the very end, so a folder that can't be used has to be refused
    // before the replay, not after it.
    assertWritableFolder(out);
    const embedder = requireEmbedder();
    printHeading(
      WIDTH,
      '⭐ THE VARIANT → PERSON TABLE (AMENDMENT 3: no corpus number is believed until this is read)',
    );
    for (const [person, spellings] of Object.entries(facts.people)) {
      console.log(`  ${person.padEnd(20)} ← ${spellings.join(' | ')}`);
    }

    // The type is taken from what rawRecordsOf returns, so a change to its records carries over
    // without an edit here.
    const recs: Awaited<ReturnType<typeof rawRecordsOf>>['recs'] = [];
    const perBundle: string[] = [];
    // These lists of pairs keep the replay order and become objects in the result, once with the
    // names as found and once with the people they stand for.
    const enrolled: [bundle: string, names: string[]][] = [];
    const rosters: [bundle: string, roster: readonly string[]][] = [];
    // How many lines match a known person only with the help of the meeting's names.
    const pairs = new Map<string, number>();
    for (const { bundle, storePath, rows } of inputs) {
      const store = openTaughtStore(storePath);
      warnIfTaughtBy(store, bundle);
      const recording = await readRecording(bundle, root);
      const replayed = await rawRecordsOf({ recording, rows, store, embedder, table });
      // The records have been awaited by now, so nothing here needs the store any more. Closing it
      // in each round means that a normal run holds one open at a time.
      store.close();
      const { names, meetingRoster } = replayed;
      for (const { claim, lines, people } of matchNames(
        names,
        replayed.recs,
        facts.engineer,
        meetingRoster,
      )) {
        for (const { person, before, after } of people) {
          const key = `${person} × "${claim}"`;
          // A pair whose verdict stays the same adds 0 rather than being skipped, so that it still
          // counts in pairs.size. If a pair changes over 12 lines in one recording and 5 in
          // another, it ends at 17.
          pairs.set(key, (pairs.get(key) ?? 0) + (before === after ? 0 : lines));
        }
      }
      // This count is only for the progress line. All records are kept below, including those
      // without a vSplit or with a baseline that can't be scored.
      const scorable = replayed.recs.filter(({ vSplit }) => vSplit && isScorable(vSplit.BASELINE));
      const line = `${bundle}  rows ${rows.length}  utt ${replayed.recs.length}  scorable(SPLIT) ${scorable.length}  enrolled[${names.join(',')}]`;
      console.log(line);
      perBundle.push(line);
      recs.push(...replayed.recs);
      enrolled.push([bundle, names]);
      rosters.push([bundle, meetingRoster]);
    }
    printMatchAudit(pairs);

    // The thresholds are stored beside the records, so that a scorer can see which values were in
    // force when they were made.
    const result = {
      generated: new Date().toISOString(),
      bundles: facts.bundles,
      people: facts.people,
      gate: VOICEPRINT_ACCEPT_COS,
      minSpan: MIN_PRIOR_SPAN_SECONDS,
      coverFrac: COVER_FRAC,
      coverMs: COVER_MS,
      perBundle,
      enrolledByBundle: Object.fromEntries(enrolled),
      meetingRosterByBundle: Object.fromEntries(rosters),
      meetingRosterCanonByBundle: Object.fromEntries(
        rosters.map(([bundle, roster]) => [bundle, table.peopleIn(roster)]),
      ),
      enrolledCanonByBundle: Object.fromEntries(
        enrolled.map(([bundle, names]) => [bundle, names.map((name) => table.personOf(name))]),
      ),
    };
    // This has to follow the result above, which still looks names up in the table.
    printAbstentions(table);
    const path = join(out, 'corpusRaw.json');
    // A Map would be written to JSON as an empty object, so it is turned into a plain one first.
    const unmapped = Object.fromEntries(table.unmapped);
    await writeJsonFile(path, { ...result, unmapped, recs }, 1);
    console.log(`\nwrote ${path} — ${recs.length} raw utterance records, UNSCORED`);
  },
});

/** A single name that is mistaken for another person's spoils every figure that is based on it. */
function printMatchAudit(pairs: ReadonlyMap<string, number>): void {
  // Pairs that never changed are in the map with 0 lines. They are dropped from the list but stay
  // in the total that is printed next to it.
  const changed = largestFirst(pairs).filter(([, lines]) => lines > 0);
  printHeading(
    WIDTH,
    '⭐ NAME-MATCH AUDIT — enrolled print × model spelling, plain namesMatch vs namesMatchOnRoster',
  );
  console.log(
    `  pairs whose verdict the roster fix CHANGES: ${changed.length}  (over ${pairs.size} enrolled×spelling pairs)`,
  );
  for (const [key, lines] of changed) {
    console.log(`    ${key}  — ${lines} utterances  (no-match → MATCH)`);
  }
  if (changed.length === 0) console.log('    (none)');
}

/**
 * Takes the map of unknown spellings out of the table and prints how often each came up. With an
 * empty map it says so in words, so that an empty section can't be taken for a missing one.
 */
function printAbstentions({ unmapped }: PeopleTable): void {
  printHeading(WIDTH, 'CANONICALISER ABSTAINS (a spelling the table does not know)');
  for (const [key, times] of largestFirst(unmapped)) {
    console.log(`${String(times).padStart(6)}×  "${key}"`);
  }
  if (unmapped.size === 0) {
    console.log(
      '  none — every gold label, model claim and print name resolved to exactly one person',
    );
  }
}
