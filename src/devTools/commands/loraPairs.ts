/*
 * Mines the replays of recorded meetings for training pairs and splits them by meeting into a
 * training set and a held-out set. Each folder under the root either yields a meeting with its
 * pairs or is noted as skipped, by whether it has a report. Nothing is written until all folders
 * have been read and at least one pair exists. The pair files come first and the manifest after
 * them, and both the manifest and the printed summary are built from the same split.
 */
import { existsSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';

import { corpusPaths, corpusRoot, readMeta } from '../../data/recording/corpusBundle.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { replaceFile } from '../../shared/settingsFile.ts';
import { positiveOr, readList, runCommand } from '../toolkit/commandLine.ts';
import {
  fusedRunFiles,
  readReferenceRun,
  REPLAY_PRIOR_MS,
  REPLAY_WINDOW_MS,
  windowMsOf,
} from '../windowReplay/fusedRuns.ts';
import {
  type MinedMeeting,
  pairsToJsonl,
  pairsToMetaJsonl,
  pairStats,
  resolveHeldOut,
  splitByMeeting,
} from '../windowReplay/heldOutMeetings.ts';
import { buildDetectPairs } from '../windowReplay/trainingPairs.ts';

/**
 * The reason recorded in the manifest for each field that is left out of the training targets.
 */
const NOT_A_TARGET = 'mono-mix channel artifact';

await runCommand({
  path: import.meta.filename,
  about: `Makes training pairs for a local adapter from the cloud model's replays: each window of a meeting,
and whether it contained a topic. Calls no model.`,
  flags: {
    root: { value: 'FOLDER', help: 'folder with the bundles' },
    out: { value: 'FOLDER', help: 'folder for the pairs (lora, next to the bundles)' },
    heldOut: {
      value: 'BUNDLE,…',
      help: 'meetings to test with, which aren’t trained on',
    },
    exclude: { value: 'BUNDLE,…', help: 'meetings to leave out' },
    windowMs: {
      value: 'MS',
      help: `length of a window, for replays that don’t say (${REPLAY_WINDOW_MS})`,
    },
    priorWindowMs: {
      value: 'MS',
      help: `how much of the earlier transcript each window gets (${REPLAY_PRIOR_MS})`,
    },
    selfName: { value: 'NAME', help: 'the engineer’s name' },
  },
  failure: '[lora-pairs] failed:',
  async run({ root = corpusRoot(), selfName = '', ...more }) {
    const out = more.out ?? join(root, 'lora');
    const heldOutIds = readList(more.heldOut);
    const excluded = new Set(readList(more.exclude));
    const windowMs = positiveOr(more.windowMs, REPLAY_WINDOW_MS);
    const priorWindowMs = positiveOr(more.priorWindowMs, REPLAY_PRIOR_MS);

    const meetings: MinedMeeting[] = [];
    const withoutTranscript: string[] = [];
    const skippedNoGold: string[] = [];
    const folders = (await readdir(root, { withFileTypes: true })).filter((entry) =>
      entry.isDirectory(),
    );
    // Sorted by name, so that the order of the meetings doesn't depend on how the file system
    // lists them.
    for (const id of folders.map(({ name }) => name).toSorted()) {
      // An excluded meeting is dropped before its replay is looked for, so it appears in neither
      // of the lists of skipped meetings.
      if (excluded.has(id)) continue;
      const { runsDir } = corpusPaths(id, root);
      const run = await readReferenceRun(runsDir, id);
      if (!run) {
        // No usable run can mean two things. If the report file exists, the meeting has a replay
        // but lacks its transcript, which matters for held-out meetings; otherwise there is
        // nothing to learn from.
        const hasReport = existsSync(fusedRunFiles(runsDir, id).report);
        (hasReport ? withoutTranscript : skippedNoGold).push(id);
        continue;
      }
      // Metadata that can't be read doesn't cost the meeting its pairs: only the genre becomes
      // "unknown", as it also does for an empty meeting type.
      const meta = await readMeta(id, root).catch(() => undefined);
      meetings.push({
        meetingId: id,
        genre: meta?.meetingType || 'unknown',
        windowMs: windowMsOf(run.report, windowMs),
        pairs: buildDetectPairs(run.report, run.utterances, { windowMs, priorWindowMs, selfName }),
      });
    }
    const mined = meetings.map(({ meetingId }) => meetingId);
    // Separates the requested ids that were mined from those that can't supply pairs. Everything
    // below goes by "use", not by the ids as they were typed.
    const { use, unminable } = resolveHeldOut(mined, withoutTranscript, heldOutIds);
    // Whole meetings go to one side or the other, so windows of one conversation can't be in both
    // the training and the test data.
    const split = splitByMeeting(meetings, new Set(use));
    // Stops before the first write, so a run without pairs doesn't replace the files of an earlier
    // one.
    if (split.train.length + split.heldOut.length === 0) {
      throw new Error(
        `no meeting in ${root} has a replay with a transcript: run fusedReplay first`,
      );
    }

    // A set, to learn whether all meetings share one window length. Lengths of 30000 and 30000
    // leave one entry, which the manifest can state; 30000 and 60000 leave two, and it says null.
    const lengths = new Set(meetings.map((meeting) => meeting.windowMs));
    const train = pairStats(split.train);
    const heldOut = pairStats(split.heldOut);
    const write = (name: string, text: string) => replaceFile(join(out, name), text);
    await write('train.jsonl', pairsToJsonl(split.train));
    await write('heldout.jsonl', pairsToJsonl(split.heldOut));
    await write('heldout.meta.jsonl', pairsToMetaJsonl(split.heldOut));
    await writeJsonFile(join(out, 'manifest.json'), {
      generatedBy: 'loraPairs (WI-4a)',
      // Each replay has its own. Null if they differ.
      windowMs: lengths.size === 1 ? [...lengths][0] : null,
      priorWindowMs,
      selfName,
      targets: ['detected', 'topic', 'materiality'],
      excludedTargets: { affectsUser: NOT_A_TARGET, isZarn: NOT_A_TARGET },
      heldOutIds,
      heldOutUnminable: unminable,
      train,
      heldOut,
      meetings: meetings.map(({ pairs, ...meeting }) => ({
        meetingId: meeting.meetingId,
        genre: meeting.genre,
        split: use.includes(meeting.meetingId) ? 'heldOut' : 'train',
        ...pairStats(pairs),
        windowMs: meeting.windowMs,
      })),
      skippedNoGold,
    });

    // Counts meetings, not pairs, on one side of the split. Two standups and one planning meeting
    // give "standup:2 planning:1", in order of first appearance.
    const genresOf = (isHeldOut: boolean): string => {
      const counts = new Map<string, number>();
      for (const { meetingId, genre } of meetings) {
        if (use.includes(meetingId) === isHeldOut) counts.set(genre, (counts.get(genre) ?? 0) + 1);
      }
      return [...counts].map(([genre, count]) => `${genre}:${count}`).join(' ');
    };
    const shown = ({ pairs, detected, quiet }: typeof train) =>
      `${pairs} pairs (${detected} detected / ${quiet} quiet)`;
    console.log(
      [
        '── lora-pairs ──',
        `  meetings mined:  ${meetings.length} (skipped, no gold: ${skippedNoGold.join(', ') || 'none'})`,
        ...(unminable.length > 0
          ? [`  held-out w/o sidecar (0 pairs, eval via replay+judge): ${unminable.join(', ')}`]
          : []),
        `  train:           ${shown(train)} — ${genresOf(false)}`,
        `  held-out:        ${shown(heldOut)} — ${genresOf(true)}`,
        `  → ${out}/{train,heldout}.jsonl + manifest.json`,
      ].join('\n'),
    );
  },
});
