import { call } from './bridge.ts';
import type { Session } from './session.ts';
import type { Meeting } from './transcripts.ts';

/** Has the program draw the decisions, actions and topics from a meeting that is over. */
export async function summarise(
  { bridge, account }: Session,
  meeting: Pick<Meeting, 'id' | 'startedAt'>,
): Promise<void> {
  const startedAt = new Date(meeting.startedAt).toISOString();
  await call(bridge.memory.enrichMeeting(account.id, meeting.id, account.name, { startedAt }));
}
