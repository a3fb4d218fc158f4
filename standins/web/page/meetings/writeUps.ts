/*
 * Turns the analysis of each listed meeting into searchable text and keeps it in a browser
 * database for the account. A read first loads what was kept, then asks the bridge for the
 * meetings that are new or have changed, and stores those. Lookups by id answer at once from
 * memory, so they find nothing that a read hasn't brought in. Reads queue up behind one another
 * and share the same map.
 */
import { readAnalysis } from '../../../../src/core/meetings/archivedAnalysis.ts';
import { meetingDoc } from '../../../../src/core/meetings/meetingDoc.ts';
import type { MeetingListRow } from '../../../../src/data/memory/analysisStore.ts';
import type { MeetingId } from '../../../../src/shared/ids.ts';
import { asRecord } from '../../../../src/shared/input.ts';
import { call } from '../bridge.ts';
import { openDatabase, resultOf } from '../database.ts';
import type { Session } from '../session.ts';
import { note } from '../ui.ts';
import { vocabulary } from '../words.ts';

/** What the program's own search reads in a meeting's write-up: its summary, decisions and so on. */
export interface WriteUp {
  readonly meetingId: MeetingId;
  /**
   * Copied from the meeting's row in the list. A row with another value makes the write-up be read
   * again.
   */
  readonly createdAt: string;
  readonly lines: readonly string[];
  readonly words: string;
}

/** The maximum number in one request, so that a live meeting never waits long. */
const READ_AT_ONCE = 100;

const WRITE_UPS = 'writeUps';

export interface WriteUps {
  /** The program returns one at a time, so each is requested once and then kept. */
  read(rows: readonly MeetingListRow[]): Promise<void>;
  of(meetingId: MeetingId): WriteUp | undefined;
}

export function createWriteUps({ bridge, account }: Session): WriteUps {
  const database = openDatabase(`kelvo.writeUps.${account.id}`, WRITE_UPS);
  const known = new Map<MeetingId, WriteUp>();
  const readKept = async (): Promise<void> => {
    const store = (await database()).transaction(WRITE_UPS).objectStore(WRITE_UPS);
    const kept = (await resultOf(store.getAll())) as WriteUp[];
    for (const writeUp of kept) known.set(writeUp.meetingId, writeUp);
  };
  // The puts follow the opening of the transaction without an await between them, because
  // IndexedDB closes a transaction that is left idle.
  const keep = async (writeUps: readonly WriteUp[]): Promise<void> => {
    const store = (await database()).transaction(WRITE_UPS, 'readwrite').objectStore(WRITE_UPS);
    for (const writeUp of writeUps) store.put(writeUp, writeUp.meetingId);
  };
  const readOne = async ({ meetingId, createdAt }: MeetingListRow): Promise<WriteUp> => {
    const { analysis: stored } = await call(bridge.meetings.getAnalysis(account.id, meetingId));
    const analysis = readAnalysis(asRecord(stored?.analysis));
    // The title is left empty here, and the search adds the entry's own title to these words.
    const doc = meetingDoc({ meetingId, title: '', date: '', analysis, analysisSeq: 0 }, []);
    const writeUp = { meetingId, createdAt, lines: doc.split('\n'), words: vocabulary([doc]) };
    known.set(meetingId, writeUp);
    return writeUp;
  };
  // The end of the queue: the newest read, which the next one waits for.
  let reading: Promise<void> | undefined;
  return {
    read(rows) {
      const readNew = async (): Promise<void> => {
        // A meeting that isn't known gives undefined here, which differs from its date, so it is
        // wanted too.
        const wanted = rows.filter(
          ({ meetingId, createdAt }) => known.get(meetingId)?.createdAt !== createdAt,
        );
        // Each round takes up to 100 rows off the front, so 250 rows go as 100, 100 and 50.
        // Storing isn't awaited and doesn't hold up the next round.
        while (wanted.length > 0) {
          keep(await Promise.all(wanted.splice(0, READ_AT_ONCE).map(readOne))).catch(note);
        }
      };
      // What was kept is loaded on the first call alone. The catch comes before the new read, so
      // an earlier failure is noted and doesn't stop this one.
      return (reading = (reading ?? readKept()).catch(note).then(readNew));
    },
    of: (meetingId) => known.get(meetingId),
  };
}
