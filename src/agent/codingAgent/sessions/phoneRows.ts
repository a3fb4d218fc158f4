import { randomUUID } from 'node:crypto';

import type { UserId } from '../../../shared/ids.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import type { CodingSessionRecord } from '../record/codingSession.ts';
import { type DesktopEventType, HAS_RUN } from '../record/relayContract.ts';
import type { CodingRelay } from './relay.ts';
import { saved } from './sessionUpdates.ts';
import type { CodingAgentStore, UnsentRow } from './store.ts';
import type { CodingConfirmView } from './views.ts';

/**
 * Tells the phone about sessions, in order, and without making anybody at the desk wait. `send` and
 * `confirm` resolve to the id of the row, or to null if the relay hasn't accepted it.
 */
export interface PhoneRows {
  /** `clientId` is the row's own id, for a row that may be sent again. */
  send(
    session: CodingSessionRecord,
    type: Exclude<DesktopEventType, 'confirm'>,
    data?: object,
    clientId?: string,
  ): Promise<string | null>;
  confirm(userId: UserId | null, card: CodingConfirmView): Promise<string | null>;
  /** Sends what the relay hasn't accepted yet. */
  sendAgain(): void;
  /** The session has gone on since, so how it ended before is no news any more. */
  forgetEnd(ref: string): void;
  /** Resolves once the relay has answered everything. What it hasn't accepted waits for the next start. */
  settled(): Promise<void>;
}

export function createPhoneRows(
  relay: Pick<CodingRelay, 'post'>,
  store: Pick<CodingAgentStore, 'unsentRows' | 'putUnsentRow' | 'deleteUnsentRows'>,
): PhoneRows {
  const last = new Map<string, Promise<unknown>>();

  /** Does the task after everything else that the phone is told about the session. */
  function inOrder<Result>(ref: string, task: () => Promise<Result>): Promise<Result> {
    const done = (last.get(ref) ?? Promise.resolve()).then(task);
    last.set(ref, done);
    void done.then(() => last.get(ref) === done && last.delete(ref));
    return done;
  }

  async function post({ userId, ...row }: UnsentRow): Promise<string | null> {
    const id = await relay.post(userId, row);
    if (id !== null) await saved(store.deleteUnsentRows([row.clientId]));
    return id;
  }

  function forgetEnd(ref: string): void {
    const old = store
      .unsentRows()
      .filter(({ sessionRef, type }) => sessionRef === ref && type !== 'permission-cleared');
    void saved(store.deleteUnsentRows(old.map(({ clientId }) => clientId)));
  }

  async function add(
    userId: UserId | null | undefined,
    sessionRef: string,
    type: DesktopEventType,
    data: UnknownRecord,
    clientId: string = randomUUID(),
  ): Promise<string | null> {
    if (!userId) return null;
    const row = { userId, clientId, sessionRef, type, data };
    // What a run does only matters while it happens. If it still waits for an answer, it asks again.
    if (!HAS_RUN[type]) {
      // The phone would get the older news last.
      if (type !== 'permission-cleared') forgetEnd(sessionRef);
      void saved(store.putUnsentRow(row));
    }
    return await inOrder(sessionRef, () => post(row));
  }

  return {
    send({ userId, ref, ticketKey, title }, type, data, clientId) {
      const labelled = { ...data, ...(ticketKey && { ticketKey }), title };
      return add(userId, ref, type, labelled, clientId);
    },
    confirm: (userId, { ref, ...card }) => add(userId, ref, 'confirm', card),
    sendAgain() {
      for (const row of store.unsentRows()) {
        void inOrder(row.sessionRef, async () => {
          // It may have been accepted, or forgotten, since.
          const isDue = store.unsentRows().some(({ clientId }) => clientId === row.clientId);
          if (isDue) await post(row);
        });
      }
    },
    forgetEnd,
    async settled() {
      await Promise.all(last.values());
    },
  };
}
