import type { UserId } from '../../../shared/ids.ts';
import type { UnknownRecord } from '../../../shared/input.ts';
import type { CodingSessionRecord } from '../codingSession.ts';
import type { CodingRelay } from '../relay.ts';
import type { DesktopEventType } from '../relayContract.ts';
import type { CodingConfirmView } from './views.ts';

/**
 * Tells the phone about sessions, in order, and without making anybody at the desk wait. Each method
 * resolves to the id of the row, or to null if it couldn't be sent.
 */
export interface PhoneRows {
  send(
    session: CodingSessionRecord,
    type: Exclude<DesktopEventType, 'confirm'>,
    data?: object,
  ): Promise<string | null>;
  confirm(userId: UserId | null, card: CodingConfirmView): Promise<string | null>;
}

export function createPhoneRows(relay: Pick<CodingRelay, 'post'>): PhoneRows {
  const last = new Map<string, Promise<unknown>>();

  function post(
    userId: UserId | null | undefined,
    ref: string,
    type: DesktopEventType,
    data: UnknownRecord,
  ): Promise<string | null> {
    const row = (last.get(ref) ?? Promise.resolve()).then(() =>
      relay.post(userId, ref, { type, data }),
    );
    last.set(ref, row);
    void row.then(() => last.get(ref) === row && last.delete(ref));
    return row;
  }

  return {
    send({ userId, ref, ticketKey, title }, type, data) {
      return post(userId, ref, type, { ...data, ...(ticketKey && { ticketKey }), title });
    },
    confirm: (userId, { ref, ...card }) => post(userId, ref, 'confirm', card),
  };
}
