import { randomUUID } from 'node:crypto';

import { asRecord, textField, textsOf, type UnknownRecord } from '../../../src/shared/input.ts';
import { type ApiReply, badRequest } from '../api.ts';

/** What a phone has sent to the program, and what happened to it. */
export interface MailboxRow {
  readonly id: string;
  readonly kind: string;
  readonly payload: UnknownRecord;
  state: 'queued' | 'running' | 'settled';
  /** Why the program fetched it. */
  trigger?: string;
  /** When the program last reported that it is working on this, in epoch milliseconds. */
  heardAt?: number;
  statusNote?: string;
  answer?: UnknownRecord;
  trace?: unknown;
  /** The phone has stopped waiting. */
  isCancelled: boolean;
}

export interface Mailbox {
  rowsOf(userId: string): readonly MailboxRow[];
  /** Adding the same thing twice creates only one row. */
  put(userId: string, kind: string, payload: UnknownRecord): MailboxRow;
  /** Handles the program's routes. Returns undefined for any other. */
  answer(userId: string, route: string, body: unknown): ApiReply | undefined;
}

const MAX_ITEMS = 100;

/** Stores questions and answers and passes them on, without reading their contents. */
export function createMailbox(
  rows: Map<string, MailboxRow[]>,
  onPut: (userId: string) => void,
): Mailbox {
  const rowsOf = (userId: string): MailboxRow[] => rows.get(userId) ?? [];

  const pending = (userId: string): ApiReply => {
    const items = rowsOf(userId)
      .filter(({ state }) => state !== 'settled')
      .slice(0, MAX_ITEMS)
      .map(({ id, kind, payload }) => ({ id, kind, payload }));
    return { status: 200, json: { items } };
  };

  const status = (row: MailboxRow, body: unknown): ApiReply => {
    if (row.state !== 'settled') {
      row.state = 'running';
      row.heardAt = Date.now();
      row.trigger ??= textField(body, 'trigger') ?? '';
      row.statusNote = textField(body, 'statusNote') ?? row.statusNote ?? '';
    }
    return { status: 200, json: { ok: true, cancelled: row.isCancelled } };
  };

  /** The first answer counts, because the phone may already have read it aloud. */
  const respond = (row: MailboxRow, body: unknown): ApiReply => {
    if (row.state !== 'settled') {
      row.state = 'settled';
      row.answer = asRecord(asRecord(body)['answer']);
      row.trace = asRecord(body)['trace'];
    }
    return { status: 200, json: { ok: true } };
  };

  const acknowledge = (userId: string, body: unknown): ApiReply => {
    const ids = textsOf(asRecord(body)['ids']);
    if (ids.length === 0 || ids.length > MAX_ITEMS) return badRequest('1 to 100 ids are expected');
    const open = rowsOf(userId).filter(({ id, state }) => ids.includes(id) && state !== 'settled');
    for (const row of open) row.state = 'settled';
    return { status: 200, json: { acked: open.length } };
  };

  return {
    rowsOf,
    put(userId, kind, payload) {
      const known = rowsOf(userId).find(
        (row) => row.kind === kind && row.payload['id'] === payload['id'],
      );
      if (known) return known;
      const row: MailboxRow = {
        id: randomUUID(),
        kind,
        payload,
        state: 'queued',
        isCancelled: false,
      };
      rows.set(userId, [...rowsOf(userId), row]);
      onPut(userId);
      return row;
    },
    answer(userId, route, body) {
      if (route === 'GET /api/mobile/dispatch') return pending(userId);
      if (route === 'POST /api/mobile/dispatch/ack') return acknowledge(userId, body);
      const act = {
        'POST /api/mobile/dispatch/status': status,
        'POST /api/mobile/dispatch/respond': respond,
      }[route];
      if (!act) return undefined;
      const row = rowsOf(userId).find(({ id }) => id === textField(body, 'id'));
      return row ? act(row, body) : { status: 404, json: { error: 'No such question' } };
    },
  };
}
