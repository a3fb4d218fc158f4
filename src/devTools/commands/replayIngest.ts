import { resolveAsrModel } from '../../agent/asr/services/asrSettings.ts';
import { openDatabase } from '../../data/memory/database.ts';
import { asMeetingId, asUserId } from '../../shared/ids.ts';
import { openDump } from '../recordings/captureDumpReader.ts';
import { assertKnownMeeting, assertSameTime, findMemory } from '../sources/memoryTarget.ts';
import { readCount, runCommand } from '../toolkit/commandLine.ts';
import { openPaidReplies } from '../toolkit/paidReplies.ts';
import { googleKey } from '../toolkit/toolKeys.ts';
import { countSpeakers } from '../windowReplay/fusedReport.ts';
import { ingestReplay } from '../windowReplay/ingestReplay.ts';
import { replayDump, type ReplayedDump } from '../windowReplay/replayDump.ts';
import { googleReplay } from '../windowReplay/replayWindow.ts';
import { isNamed } from '../windowReplay/speakerLabels.ts';

const RULE = '='.repeat(72);
/** With fewer named lines, the new names would be no better than the old ones. */
const MIN_NAMED_PERCENT = 80;

await runCommand({
  path: import.meta.filename,
  about: `Rebuilds a meeting whose speakers are badly named: transcribes its recording again, replaces the
stored transcript, and writes the meeting up again. Close Kelvo first. Needs a Google key in
GOOGLE_API_KEY.`,
  argument: 'DUMP',
  flags: {
    meeting: { value: 'ID', help: 'the meeting’s id in the engineer’s memory; required' },
    user: { value: 'ID', help: 'whose memory it is' },
    db: { value: 'FILE', help: 'that memory’s store.db (where Kelvo keeps the user’s)' },
    'dry-run': { help: 'only show what would be stored' },
    limit: { value: 'NUMBER', isNumber: true, help: 'number of windows (all)' },
    model: { value: 'ID', help: 'the speech model (KELVO_ASR_MODEL, or the default)' },
    force: { help: 'store it even if windows or names are missing, or if its time differs' },
  },
  failure: '[replay-ingest] failed:',
  async run({ user, db: dbPath, force, 'dry-run': isDry, ...more }, path) {
    const key = googleKey();
    const meeting = asMeetingId(more.meeting);
    if (!path || !key || !meeting) {
      throw new Error(
        'usage: GOOGLE_API_KEY=… replayIngest <dump.jsonl> --meeting <id> (--user <id> | --db <store.db>) [--dry-run] [--limit N] [--model ID] [--force]',
      );
    }
    const target = isDry ? undefined : findMemory(dbPath, asUserId(user));
    if (target) assertKnownMeeting(target, meeting);
    const model = more.model || resolveAsrModel(process.env);
    const limit = readCount(more.limit, '--limit', 0) || Infinity;

    const dump = openDump(path);
    console.log(`(deduped ${dump.lines} raw/final rows → ${dump.windows.length} windows)`);
    if (dump.windows.length === 0) throw new Error(`${path} has no windows`);
    if (!isDry && !force && limit < dump.windows.length) {
      throw new Error(
        `--limit ${limit} would leave ${dump.windows.length - limit} windows out of the stored transcript: add --dry-run, or --force`,
      );
    }
    if (target && !force) {
      const starts = dump.windows.map(({ startMs }) => startMs);
      assertSameTime(target, meeting, starts);
    }
    console.log(
      `\nReplay-ingest (${model}) — meeting ${meeting} — ${target ? `LIVE → ${target.db}` : 'DRY RUN (no writes)'}\n${RULE}`,
    );
    const paid = await openPaidReplies(`${path}.replies`);
    const replayed = await replayDump(dump, meeting, googleReplay(key, model, { paid }), {
      limit,
      // Without `force`, a transcript with a gap isn't stored, so nobody should pay for what comes
      // after the gap.
      skipsFailures: isDry || force,
    });
    const named = printStats(replayed);
    const { utterances, windows, erroredWindows } = replayed;
    if (windows > 0 && erroredWindows === windows) throw new Error('no window was answered');
    if (!target) {
      console.log('\nDRY RUN — nothing written.');
      console.log(`(The replies are kept in ${path}.replies, so that the real run is free.)`);
      return;
    }
    if (erroredWindows > 0 && !force) {
      throw new Error(
        'ABORT: a window failed, so nothing was changed. Run this again to continue from there, or add --force to leave out such windows.',
      );
    }
    if (utterances.length === 0) {
      throw new Error('ABORT: replay produced 0 utterances — refusing to wipe the transcript.');
    }
    if (named < MIN_NAMED_PERCENT && !force) {
      throw new Error(
        `ABORT: only ${named.toFixed(0)}% of utterances have real speaker names (<${MIN_NAMED_PERCENT}%). Re-run with --force to ingest anyway.`,
      );
    }
    const db = openDatabase(target.db);
    try {
      await ingestReplay(replayed, {
        db,
        userId: target.userId,
        meetingId: meeting,
        apiKey: key,
      });
    } finally {
      db.close();
    }
    await paid.forget();
    console.log('\nDONE.');
  },
});

/** Prints the figures, and returns the percentage of lines with a name. */
function printStats({ utterances, windows, erroredWindows, costUsd }: ReplayedDump): number {
  const named = utterances.filter(({ speaker }) => isNamed(speaker)).length;
  const percent = utterances.length > 0 ? (named / utterances.length) * 100 : 0;
  const speakers = Object.entries(countSpeakers(utterances));
  console.log(
    [
      `\n${RULE}`,
      'REPLAY STATS',
      `  windows: ${windows} (${erroredWindows} errored)`,
      `  utterances: ${utterances.length}   named-speaker: ${named} (${percent.toFixed(0)}%)`,
      `  speakers: ${speakers.map(([label, count]) => `${label}=${count}`).join('  ')}`,
      `  ASR cost: $${costUsd.toFixed(4)}`,
    ].join('\n'),
  );
  return percent;
}
