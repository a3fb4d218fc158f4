/*
 * Keeps an ordered list of coding-session rows for each user, which the phone and the program both
 * add to and fetch from. A phone's row is pending for the program at once, while the program's own
 * row becomes pending only when a phone has responded to it. Both events ring the user, and the
 * program then marks what it has handled as consumed. Consumed rows stay in the list, so the phone
 * still sees them. The map belongs to the caller, and changes are made directly in it.
 */
import { randomUUID } from 'node:crypto';

import type { CodingAgentEvent } from '../../../src/agent/codingAgent/record/relayContract.ts';
import {
  PHONE_EVENT_TYPES,
  RESPONDABLE_TYPES,
} from '../../../src/agent/codingAgent/record/relayContract.ts';
import { asRecord, isRecord, textField, textsOf } from '../../../src/shared/input.ts';
import { type ApiReply, badRequest } from '../api.ts';

export interface CodingRow extends CodingAgentEvent {
  /** The program has handled it, or the phone's answer to it. */
  isConsumed: boolean;
  /** The writer's own id for the row. */
  readonly clientId?: string | undefined;
}

/** The rows through which phones and programs communicate about coding sessions. */
export interface CodingRows {
  rowsOf(userId: string): readonly CodingAgentEvent[];
  /** Handles the program's routes. Returns undefined for any other. */
  answerProgram(userId: string, route: string, body: unknown): ApiReply | undefined;
  /** Handles the phone's routes. Returns undefined for any other. */
  answerPhone(userId: string, route: string, body: unknown): ApiReply | undefined;
}

const PROGRAM = '/api/desktop/coding-agent';
const PHONE = '/api/phone/coding';

/** Stores rows and passes them on, without reading their contents. */
export function createCodingRows(
  rows: Map<string, CodingRow[]>,
  ring: (userId: string) => void,
): CodingRows {
  const rowsOf = (userId: string): CodingRow[] => rows.get(userId) ?? [];

  // `from` depends on the route that was called, never on the body, so a sender can't pose as the
  // other side.
  function write(userId: string, from: 'phone' | 'desktop', body: unknown): ApiReply {
    const { data } = asRecord(body);
    const sessionRef = textField(body, 'sessionRef');
    const type = textField(body, 'type');
    if (!sessionRef || !type || !isRecord(data)) return badRequest('No event');
    // Optional: without it no earlier row matches, and sending the same event twice adds two rows.
    const clientId = textField(body, 'clientId');
    // Sent again by a program that never got the reply.
    const known = rowsOf(userId).find((row) => clientId && row.clientId === clientId);
    if (known) return { status: 200, json: { event: { id: known.id } } };
    const row = { id: randomUUID(), clientId, from, sessionRef, type, data, isConsumed: false };
    // The list must be set again, because `rowsOf` returns an array that isn't in the map when the
    // user has no rows yet.
    rows.set(userId, [...rowsOf(userId), row]);
    if (from === 'phone') ring(userId);
    return { status: 200, json: { event: { id: row.id } } };
  }

  /** The first response counts. */
  function respond(userId: string, body: unknown): ApiReply {
    const { id, response } = asRecord(body);
    const list = rowsOf(userId);
    // If nothing matches, the index is -1 and `row` is undefined, which the check below rejects.
    const index = list.findIndex((row) => row.id === id && row.from === 'desktop');
    const row = list[index];
    if (!row || !isRecord(response)) return badRequest('Nothing to respond to');
    if (!(RESPONDABLE_TYPES as readonly string[]).includes(row.type)) {
      return badRequest('This takes no response');
    }
    // A repeated response also gets status 200, but it changes nothing and doesn't ring.
    if (!row.response) {
      // `list` is the array in the map here, since a row was found in it, so this replaces the
      // stored row.
      list[index] = { ...row, response };
      ring(userId);
    }
    return { status: 200, json: {} };
  }

  return {
    rowsOf,
    answerProgram(userId, route, body) {
      switch (route) {
        case `POST ${PROGRAM}/events`:
          return write(userId, 'desktop', body);
        case `GET ${PROGRAM}/pending`: {
          const events = rowsOf(userId).filter(
            ({ from, response, isConsumed }) => !isConsumed && (from === 'phone' || response),
          );
          return { status: 200, json: { events } };
        }
        case `POST ${PROGRAM}/consume`: {
          const ids = textsOf(asRecord(body)['ids']);
          // Ids that this user doesn't have are ignored, and a consumed row never becomes pending
          // again.
          for (const row of rowsOf(userId)) row.isConsumed ||= ids.includes(row.id);
          return { status: 200, json: {} };
        }
        default:
          return undefined;
      }
    },
    answerPhone(userId, route, body) {
      switch (route) {
        case `GET ${PHONE}`:
          return { status: 200, json: { events: rowsOf(userId) } };
        case `POST ${PHONE}`:
          // Checked here because `write` accepts any type.
          return (PHONE_EVENT_TYPES as readonly string[]).includes(textField(body, 'type') ?? '')
            ? write(userId, 'phone', body)
            : badRequest('Not for a phone');
        case `POST ${PHONE}/respond`:
          return respond(userId, body);
        default:
          return undefined;
      }
    },
  };
}
