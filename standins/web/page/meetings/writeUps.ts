import { readAnalysis } from '../../../../src/core/meetings/archivedAnalysis.ts';
import { meetingDoc } from '../../../../src/core/meetings/meetingDoc.ts';
import type { MeetingListRow } from '../../../../src/data/memory/analysisStore.ts';
import type { MeetingId } from '../../../../src/shared/ids.ts';
import { asRecord } from '../../../../src/shared/input.ts';
import { call } from '../bridge.ts';
import type { Session } from '../session.ts';
import { vocabulary } from '../words.ts';

/** What the program's own search reads of a meeting's write-up: its summary, decisions and so on. */
export interface WriteUp {
  readonly createdAt: string;
  readonly lines: readonly string[];
  readonly words: string;
}

/** A live meeting waits for a few of them at most. */
const READ_AT_ONCE = 20;

export interface WriteUps {
  /** The program gives one at a time, so each is asked for once. */
  read(rows: readonly MeetingListRow[]): Promise<void>;
  of(meetingId: MeetingId): WriteUp | undefined;
}

export function createWriteUps({ bridge, account }: Session): WriteUps {
  const known = new Map<MeetingId, WriteUp>();
  const readOne = async ({ meetingId, createdAt }: MeetingListRow): Promise<void> => {
    const { analysis: stored } = await call(bridge.meetings.getAnalysis(account.id, meetingId));
    const analysis = readAnalysis(asRecord(stored?.analysis));
    const doc = meetingDoc({ meetingId, title: '', date: '', analysis, analysisSeq: 0 }, []);
    known.set(meetingId, { createdAt, lines: doc.split('\n'), words: vocabulary([doc]) });
  };
  let reading: Promise<void> = Promise.resolve();
  return {
    read(rows) {
      const readNew = async (): Promise<void> => {
        const wanted = rows.filter(
          ({ meetingId, createdAt }) => known.get(meetingId)?.createdAt !== createdAt,
        );
        while (wanted.length > 0) await Promise.all(wanted.splice(0, READ_AT_ONCE).map(readOne));
      };
      return (reading = reading.catch(() => undefined).then(readNew));
    },
    of: (meetingId) => known.get(meetingId),
  };
}
