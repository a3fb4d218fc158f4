/*
 * Rebuilds a recorded bundle's transcript file from the segments that a memory database holds for
 * a meeting. The rows are read in their stored order, mapped to entries using the bundle's capture
 * time and the engineer's name, and summarised on the console. Only then is the file written, so a
 * dry run goes through the same reading and mapping and stops just before the write.
 */
import Database from 'better-sqlite3';

import { findBundle, readMeta } from '../../data/recording/corpusBundle.ts';
import { errorText } from '../../shared/errors.ts';
import { asMeetingId, type MeetingId } from '../../shared/ids.ts';
import { writeJsonFile } from '../../shared/jsonFile.ts';
import { mapSegmentsToEntries, type SegmentRow } from '../recordings/segmentsToEntries.ts';
import { runCommand } from '../toolkit/commandLine.ts';

await runCommand({
  path: import.meta.filename,
  about: `Restores a bundle's transcript from Kelvo's memory of the same meeting. The memory isn't changed.`,
  flags: {
    corpus: { value: 'BUNDLE', help: 'the recorded meeting; required' },
    db: { value: 'FILE', help: 'the store.db of the engineer’s memory; required' },
    meeting: { value: 'ID', help: 'the meeting’s id in that memory; required' },
    self: { value: 'NAME', help: 'the engineer’s name; required' },
    root: { value: 'FOLDER', help: 'folder with the bundles' },
    dry: { help: 'only show what would be written' },
  },
  failure: '[backfill]',
  async run({ corpus, db, meeting, self, root, dry }) {
    // Without a name, every line would count as said by others.
    if (!corpus || !db || !meeting || !self?.trim()) {
      throw new Error(
        'usage: --corpus <id> --db <store.db> --meeting <cloudId> --self <name> [--root <dir>] [--dry]',
      );
    }
    const { transcriptJson } = findBundle(corpus, root);
    const { capturedAtIso } = await readMeta(corpus, root);
    const rows = readSegments(db, asMeetingId(meeting));
    const entries = mapSegmentsToEntries(rows, capturedAtIso, self);
    const [first] = entries;
    // Stops before the write, so that a wrong meeting id can't replace the bundle's transcript
    // with an empty list.
    if (!first) throw new Error(`${db} has no transcript of meeting "${meeting}"`);

    const own = entries.filter(({ channel }) => channel === 1).length;
    // An entry without a speaker name becomes an empty array, which flatMap drops, so only real
    // names are listed.
    const names = new Set(entries.flatMap(({ speakerName }) => speakerName ?? []));
    console.log(
      `[backfill] ${corpus}: ${rows.length} rows → ${entries.length} entries (${own} self / ${entries.length - own} other) · speakers ${JSON.stringify([...names])}`,
    );
    console.log(`[backfill] span ${first.tsMs}ms → ${entries.at(-1)?.tsMs}ms`);
    if (dry) {
      console.log('[backfill] --dry: not written');
      return;
    }
    await writeJsonFile(transcriptJson, entries);
    console.log(`[backfill] wrote ${transcriptJson}`);
  },
});

function readSegments(path: string, meetingId: MeetingId): SegmentRow[] {
  let db: Database.Database | undefined;
  try {
    // Opened inside the try so that a missing or foreign file gets the same error with its path.
    // In that case `db` is still undefined, hence the optional close below.
    db = new Database(path, { readonly: true });
    return db
      .prepare<[string], SegmentRow>(
        `SELECT text, speaker, timestamp, is_final, confidence FROM transcript_segments
         WHERE meeting_id = ? ORDER BY ord`,
      )
      .all(meetingId);
  } catch (error) {
    throw new Error(`${path} can't be read as a memory: ${errorText(error)}`, { cause: error });
  } finally {
    db?.close();
  }
}
