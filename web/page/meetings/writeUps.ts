/*
 * Keeps the searchable text of each meeting's analysis in memory and in a database per account, so
 * that a later search needn't request it again. `read` first loads what was kept, then requests
 * what is new or outdated. `of` answers from memory alone, so it finds nothing until `read` has
 * come that far.
 */
import { readAnalysis } from '../../../src/core/meetings/archivedAnalysis.ts';
import { DOC_FORMAT, meetingDoc } from '../../../src/core/meetings/meetingDoc.ts';
import type { MeetingListRow } from '../../../src/data/memory/analysisStore.ts';
import type { MeetingId } from '../../../src/shared/ids.ts';
import { asRecord } from '../../../src/shared/input.ts';
import { createQueue } from '../../../src/shared/queue.ts';
import { note } from '../../../src/ui/messages.ts';
import { call } from '../bridge.ts';
import { openDatabase, resultOf } from '../database.ts';
import type { Session } from '../session.ts';
import { vocabulary, VOCABULARY_FORMAT } from '../words.ts';

/** What a meeting's write-up says: its summary, decisions and so on. */
interface WriteUp {
  readonly meetingId: MeetingId;
  /** If this changes, the write-up is read again. */
  readonly madeFrom: string;
  /**
   * Quoted in search results, whereas `words` is made from the same lines for matching.
   */
  readonly lines: readonly string[];
  readonly words: string;
}

/** How many are requested at the same time, so that a live meeting never waits long. */
const READ_AT_ONCE = 100;

const WRITE_UPS = 'writeUps';

interface WriteUps {
  /** The program returns one at a time, so each is requested once and then kept. */
  read(rows: readonly MeetingListRow[]): Promise<void>;
  of(meetingId: MeetingId): WriteUp | undefined;
}

/**
 * A change to either format or to the row's `createdAt` gives another string, which makes the kept
 * write-up outdated.
 */
const madeFromOf = ({ createdAt }: MeetingListRow): string =>
  `${DOC_FORMAT} ${VOCABULARY_FORMAT} ${createdAt}`;

export function createWriteUps({ bridge, account }: Session): WriteUps {
  const database = openDatabase(`kelvo.writeUps.${account.id}`, WRITE_UPS);
  const known = new Map<MeetingId, WriteUp>();
  const readKept = async (): Promise<void> => {
    const store = (await database()).transaction(WRITE_UPS).objectStore(WRITE_UPS);
    const kept = (await resultOf(store.getAll())) as WriteUp[];
    for (const writeUp of kept) known.set(writeUp.meetingId, writeUp);
  };
  const keep = async (writeUps: readonly WriteUp[]): Promise<void> => {
    const store = (await database()).transaction(WRITE_UPS, 'readwrite').objectStore(WRITE_UPS);
    for (const writeUp of writeUps) store.put(writeUp, writeUp.meetingId);
  };
  const readOne = async (row: MeetingListRow): Promise<WriteUp> => {
    const { meetingId } = row;
    const { analysis: stored } = await call(bridge.meetings.getAnalysis(account.id, meetingId));
    const analysis = readAnalysis(asRecord(stored?.analysis));
    const doc = meetingDoc({ meetingId, title: '', date: '', analysis, analysisSeq: 0 }, []);
    const lines = [
      ...doc.split('\n'),
      // The program's own search leaves these out.
      ...analysis.decisions.map(({ participants }) => participants.join(', ')),
      ...analysis.actions.map(({ deadline }) => deadline),
      ...(stored?.analysis.nextSteps ?? []).map(({ text }) => text),
    ];
    const writeUp = { meetingId, madeFrom: madeFromOf(row), lines, words: vocabulary(lines) };
    // Set before the rest of the batch has answered, so if another request fails, the next `read`
    // doesn't repeat this one.
    known.set(meetingId, writeUp);
    return writeUp;
  };
  const inOrder = createQueue();
  let loading: Promise<void> | undefined;
  return {
    read: (rows) =>
      inOrder(async () => {
        await (loading ??= readKept().catch(note));
        // Compared only after the kept write-ups are loaded, or all rows would look new and be
        // requested again.
        const wanted = rows.filter((row) => known.get(row.meetingId)?.madeFrom !== madeFromOf(row));
        while (wanted.length > 0) {
          // `splice` shortens `wanted`, which ends the loop: 250 rows are requested as 100, 100
          // and 50. Storing isn't awaited, and its failure is only noted because memory already
          // has the batch. A failed request rejects `read` and leaves the remaining batches for
          // the next call.
          keep(await Promise.all(wanted.splice(0, READ_AT_ONCE).map(readOne))).catch(note);
        }
      }),
    of: (meetingId) => known.get(meetingId),
  };
}
